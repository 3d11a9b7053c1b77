// Who and where this process is. What tests must steer can be set; nothing else is pretended.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

namespace platform {

uint32_t ProcessId();
uint32_t ThreadId();
uint32_t ProcessorCount();

// The running executable. A test may set it to be another application for a while; an empty path ends that.
std::filesystem::path ExecutablePath();
void SetExecutablePath(std::filesystem::path path);

// By which the system knows a packaged application; empty for others. A test may set it, to nothing in the end.
std::u16string ApplicationUserModelId();
void SetApplicationUserModelId(std::u16string id);

// Where the companion libraries of an installed driver lie when they are not beside it.
std::filesystem::path SystemDirectory();
void SetSystemDirectory(std::filesystem::path path);

// The operating system's major version; 10 until a test sets another.
uint8_t OsMajorVersion();
void SetOsMajorVersion(uint8_t version);

// Whether the process runs as the system account, which keeps no per-user files.
bool IsLocalSystem();
void SetLocalSystem(bool value);

// An environment variable of the runtime's platform, in UTF-16 as file names are; empty when it is not set.
std::u16string EnvironmentVariable(const std::u16string& name);
void SetEnvironmentVariable(const std::u16string& name, const std::u16string& value);

}  // namespace platform
