#include "platform/registry.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <map>
#include <mutex>

namespace platform {
namespace {

using Values = std::map<std::string, std::vector<std::byte>, std::less<>>;

struct Registry {
    std::mutex mutex;
    std::map<std::string, Values> keys;
};

Registry& TheRegistry() {
    static Registry registry;
    return registry;
}

std::string Folded(std::string_view text) {
    std::string folded(text);
    std::ranges::transform(folded, folded.begin(), [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
    return folded;
}

// One flat map holds both hives; a key's name begins with its hive's letter.
std::string KeyName(Hive hive, std::string_view path) {
    return (hive == Hive::LocalMachine ? "m\\" : "u\\") + Folded(path);
}

}  // namespace

std::optional<RegistryKey> RegistryKey::Open(Hive hive, std::string_view path) {
    const std::scoped_lock lock(TheRegistry().mutex);
    RegistryKey key;
    key.path_ = KeyName(hive, path);
    if (!TheRegistry().keys.contains(key.path_)) return std::nullopt;
    return key;
}

std::optional<size_t> RegistryKey::Read(std::string_view valueName, std::span<std::byte> out) const {
    const std::scoped_lock lock(TheRegistry().mutex);
    const auto key = TheRegistry().keys.find(path_);
    if (key == TheRegistry().keys.end()) return std::nullopt;
    const auto value = key->second.find(Folded(valueName));
    if (value == key->second.end()) return std::nullopt;
    std::copy_n(value->second.begin(), std::min(value->second.size(), out.size()), out.begin());
    return value->second.size();
}

void SetRegistryValue(Hive hive, std::string_view path, std::string_view valueName, std::vector<std::byte> data) {
    const std::scoped_lock lock(TheRegistry().mutex);
    TheRegistry().keys[KeyName(hive, path)][Folded(valueName)] = std::move(data);
}

void SetRegistryValue(Hive hive, std::string_view path, std::string_view valueName, std::span<const uint32_t> words) {
    const auto bytes = std::as_bytes(words);
    SetRegistryValue(hive, path, valueName, std::vector(bytes.begin(), bytes.end()));
}

void CreateRegistryKey(Hive hive, std::string_view path) {
    const std::scoped_lock lock(TheRegistry().mutex);
    TheRegistry().keys.try_emplace(KeyName(hive, path));
}

void ClearRegistry() {
    const std::scoped_lock lock(TheRegistry().mutex);
    TheRegistry().keys.clear();
}

}  // namespace platform
