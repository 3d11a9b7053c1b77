// Who and where this process is.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

namespace platform {

uint32_t ProcessId();
uint32_t ThreadId();
uint32_t ProcessorCount();  // that the process may use

// The running executable.
std::filesystem::path ExecutablePath();

// By which the system knows a packaged application; empty for others.
std::u16string ApplicationUserModelId();

// Where the companion libraries of an installed driver lie when they are not beside it.
std::filesystem::path SystemDirectory();

// The operating system's major version.
uint8_t OsMajorVersion();

// Whether the process runs as the system account, which keeps no per-user files.
bool IsLocalSystem();

// An environment variable of the runtime's platform, in UTF-16 as file names are; empty when it is not set.
std::u16string EnvironmentVariable(const std::u16string& name);

}  // namespace platform
