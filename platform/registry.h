// The registry: hives of keys with raw values. It starts empty; hosts and tests fill it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

enum class Hive : uint8_t { LocalMachine, CurrentUser };

// Key paths are separated by backslashes, and names ignore letter case.
class RegistryKey {
public:
    static std::optional<RegistryKey> Open(Hive hive, std::string_view path);

    // Copies as much of the value as fits and returns its whole size; nothing when the key lacks the value.
    std::optional<size_t> Read(std::string_view valueName, std::span<std::byte> out) const;

private:
    std::string path_;
};

// Creates the key where it is missing.
void SetRegistryValue(Hive hive, std::string_view path, std::string_view valueName, std::vector<std::byte> data);
void SetRegistryValue(Hive hive, std::string_view path, std::string_view valueName, std::span<const uint32_t> words);
void CreateRegistryKey(Hive hive, std::string_view path);
void ClearRegistry();

}  // namespace platform
