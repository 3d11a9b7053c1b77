// The registry: hives of keys with typed values.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

enum class Hive : uint8_t { LocalMachine, CurrentUser };

// Their numbers are the platform's.
enum class ValueType : uint8_t { Text = 1, Binary = 3, Number = 4 };

struct RegistryValue {
    std::string name;
    ValueType type = ValueType::Binary;
    std::vector<std::byte> data{};

    // What a text says, without the zero at its end; nothing of other types.
    std::optional<std::string_view> Text() const;
};

struct RegistryNode;

// Key paths are separated by backslashes. Names keep their letter case, but are found whatever it is.
class RegistryKey {
public:
    static std::optional<RegistryKey> Open(Hive hive, std::string_view path);
    std::optional<RegistryKey> Open(std::string_view subkey) const;

    // Copies as much of the value as fits and returns its whole size; nothing when the key lacks the value.
    std::optional<size_t> Read(std::string_view valueName, std::span<std::byte> out) const;
    std::optional<RegistryValue> Find(std::string_view valueName) const;

    // The first of them, in the order of their names.
    std::vector<std::string> Subkeys(size_t atMost) const;
    std::vector<RegistryValue> Values(size_t atMost) const;

private:
    explicit RegistryKey(std::shared_ptr<const RegistryNode> node) : node_(std::move(node)) {}
    std::shared_ptr<const RegistryNode> node_;
};

}  // namespace platform
