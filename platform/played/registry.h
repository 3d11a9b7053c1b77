// The registry of the system that is played. It starts empty.
#pragma once

#include "platform/registry.h"

namespace platform {

// Creates the key where it is missing, with all above it.
void SetRegistryValue(Hive hive, std::string_view path, RegistryValue value);
void SetRegistryValue(Hive hive, std::string_view path, std::string_view valueName, std::span<const uint32_t> words);
void SetRegistryValue(Hive hive, std::string_view path, std::string_view valueName, std::string_view text);
void CreateRegistryKey(Hive hive, std::string_view path);
void ClearRegistry();
// For the beginning of a process: a value that a registry has again that was cleared.
void SetLastingRegistryValue(Hive hive, std::string_view path, std::string_view valueName, uint32_t number);

}  // namespace platform
