// What the process has loaded, and from where.
#pragma once

#include <filesystem>
#include <string_view>

namespace platform {

// The file of the loaded module that holds this address: how a library finds its own directory.
std::filesystem::path ModulePathOf(const void* address);

// Whether the process has a module of this file name loaded, its own executable included; letter case is ignored.
bool IsModuleLoaded(std::string_view fileName);

}  // namespace platform
