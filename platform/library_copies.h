// Libraries that are loaded from memory of the process, which nobody can change, instead of from their files. For this
// folder alone.
#pragma once

#include <cstddef>
#include <filesystem>
#include <span>
#include <string>

namespace platform {

// The name by which the linker loads a copy of these contents. It stays theirs until the process ends: the linker knows
// libraries by their names, and would give the old one for a name that led to another. Equal contents of one file have
// one copy. Empty when there is no memory for it.
std::string NameOfCopy(const std::filesystem::path& file, std::span<const std::byte> contents);

// The file of a library that the linker knows by this name.
std::filesystem::path FileOfLibrary(const std::string& name);

}  // namespace platform
