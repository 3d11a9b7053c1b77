/*
 * Keeps a registry in memory, as one tree of nodes for each hive, with the trees guarded by a
 * single mutex. Setters walk a path, create what is missing and raise a change count on the nodes
 * they pass, so a watch learns of changes anywhere below its key from one number. Keys and watches
 * share ownership of their nodes. After ClearRegistry they still hold the old tree, which paths
 * from the root no longer reach.
 */
#include "platform/played/registry.h"
#include "platform/registry_watch.h"
#include "platform/same_name.h"

#include <algorithm>
#include <array>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>

namespace platform {
namespace {

// The order ignores the case of ASCII letters, so "Size" and "SIZE" are one entry. It is
// transparent: find takes a string_view without making a string.
template <class Value>
using ByName = std::map<std::string, Value, NameOrder>;

}  // namespace

struct RegistryNode {
    ByName<RegistryValue> values;
    ByName<std::shared_ptr<RegistryNode>> subkeys;
    // Only grows, under the registry's mutex; a watch compares it with the count it saw last.
    uint64_t changes = 0;  // of its values and of those below
};

namespace {

struct Registry {
    std::mutex mutex;
    std::condition_variable change;
    // Indexed by the number of the Hive: LocalMachine is 0, CurrentUser 1.
    std::array<std::shared_ptr<RegistryNode>, 2> hives{std::make_shared<RegistryNode>(),
                                                       std::make_shared<RegistryNode>()};
    // What ClearRegistry runs to put the lasting values back.
    std::vector<std::function<void()>> setLasting;

    std::shared_ptr<RegistryNode>& Root(Hive hive) { return hives[static_cast<size_t>(hive)]; }
};

Registry& TheRegistry() {
    // Never destroyed: a program may end while its devices still watch.
    static Registry& registry = *new Registry;
    return registry;
}

// Follows the path with a function that leads from a node to its subkey of a name, or to null.
template <class Node, class Step>
Node Follow(Node node, std::string_view path, Step step) {
    // For "One\Two" the first round steps to One and drops 4 characters; the second finds no
    // backslash, so the end is the size, 3, and the path becomes empty. Empty parts, from doubled
    // or outer backslashes, are skipped, and an empty path leads to the starting node itself.
    while (node && !path.empty()) {
        const size_t end = std::min(path.find('\\'), path.size());
        if (end > 0) node = step(*node, path.substr(0, end));
        path.remove_prefix(std::min(end + 1, path.size()));
    }
    return node;
}

// Creates nothing: a missing subkey gives null, which ends the walk. The caller holds the mutex.
std::shared_ptr<const RegistryNode> NodeAt(std::shared_ptr<const RegistryNode> from, std::string_view path) {
    return Follow(std::move(from), path, [](const RegistryNode& node, std::string_view name) {
        const auto found = node.subkeys.find(name);
        return found == node.subkeys.end() ? nullptr : std::shared_ptr<const RegistryNode>(found->second);
    });
}

// For a change there.
RegistryNode& NodeMadeAt(Hive hive, std::string_view path) {
    return *Follow(TheRegistry().Root(hive), path, [](RegistryNode& node, std::string_view name) {
        ++node.changes;
        auto& subkey = node.subkeys[std::string(name)];
        if (!subkey) subkey = std::make_shared<RegistryNode>();
        return subkey;
    });
}

template <class Element, class Value, class Choose>
std::vector<Element> First(size_t atMost, const ByName<Value>& all, Choose choose) {
    std::vector<Element> first;
    for (const auto& entry : all) {
        if (first.size() == atMost) break;
        first.push_back(choose(entry));
    }
    return first;
}

}  // namespace

std::optional<std::string_view> RegistryValue::Text() const {
    if (type != ValueType::Text) return std::nullopt;
    std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    // Removes one zero at most. The view points into data, so it is good only while this value
    // lives unchanged.
    if (text.ends_with('\0')) text.remove_suffix(1);
    return text;
}

std::optional<RegistryKey> RegistryKey::Open(Hive hive, std::string_view path) {
    const std::scoped_lock lock(TheRegistry().mutex);
    auto node = NodeAt(TheRegistry().Root(hive), path);
    // The key holds the node and not a snapshot, so values set later show through it.
    return node ? std::optional(RegistryKey(std::move(node))) : std::nullopt;
}

std::optional<RegistryKey> RegistryKey::Open(std::string_view subkey) const {
    const std::scoped_lock lock(TheRegistry().mutex);
    auto node = NodeAt(node_, subkey);
    return node ? std::optional(RegistryKey(std::move(node))) : std::nullopt;
}

std::optional<size_t> RegistryKey::Read(std::string_view valueName, std::span<std::byte> out) const {
    const auto value = Find(valueName);
    if (!value) return std::nullopt;
    // Find returned a copy, so this runs without the lock. A value of 8 bytes read into 4 fills
    // those and returns 8; an empty span just asks for the size.
    std::copy_n(value->data.begin(), std::min(value->data.size(), out.size()), out.begin());
    return value->data.size();
}

std::optional<RegistryValue> RegistryKey::Find(std::string_view valueName) const {
    const std::scoped_lock lock(TheRegistry().mutex);
    const auto value = node_->values.find(valueName);
    return value == node_->values.end() ? std::nullopt : std::optional(value->second);
}

std::vector<std::string> RegistryKey::Subkeys(size_t atMost) const {
    const std::scoped_lock lock(TheRegistry().mutex);
    return First<std::string>(atMost, node_->subkeys, [](const auto& entry) { return entry.first; });
}

std::vector<RegistryValue> RegistryKey::Values(size_t atMost) const {
    const std::scoped_lock lock(TheRegistry().mutex);
    return First<RegistryValue>(atMost, node_->values, [](const auto& entry) { return entry.second; });
}

RegistryWatch::RegistryWatch(Hive hive, std::string_view path, std::function<void()> onChange) {
    const std::scoped_lock lock(TheRegistry().mutex);
    auto watched = NodeAt(TheRegistry().Root(hive), path);
    // Without the key there is no thread, and this watch stays silent even if the key is created
    // later.
    if (!watched) return;
    // Taken under the same lock as the node, so a change made before the thread first waits still
    // counts as new.
    const uint64_t changes = watched->changes;
    thread_ = std::thread([this, node = std::move(watched), seen = changes, call = std::move(onChange)]() mutable {
        Registry& registry = TheRegistry();
        std::unique_lock changing(registry.mutex);
        for (;;) {
            // All watches share this condition, so the count tells whether the change was below
            // this key. It is checked before sleeping, which catches changes made during the last
            // call.
            registry.change.wait(changing, [&] { return isOver_ || node->changes != seen; });
            if (isOver_) return;
            seen = node->changes;
            // The callback may use the registry itself, which takes this same mutex.
            changing.unlock();
            call();
            changing.lock();
        }
    });
}

RegistryWatch::~RegistryWatch() {
    {
        // Set under the mutex, or the thread could check the flag, miss the notification and then
        // sleep on.
        const std::scoped_lock lock(TheRegistry().mutex);
        isOver_ = true;
    }
    TheRegistry().change.notify_all();
    // The lock must be free by now, since the thread needs it to wake and return. The callback
    // must not destroy its own watch: a thread can't join itself.
    if (thread_.joinable()) thread_.join();
}

void SetRegistryValue(Hive hive, std::string_view path, RegistryValue value) {
    const std::scoped_lock lock(TheRegistry().mutex);
    RegistryNode& node = NodeMadeAt(hive, path);
    // The value is moved away with its name, so the map's key needs a copy. An entry that exists
    // keeps the letter case of its key, while the value brings the name as it is written now.
    const std::string name = value.name;
    node.values.insert_or_assign(name, std::move(value));
    // The walk counted only the nodes above this one.
    ++node.changes;
    TheRegistry().change.notify_all();
}

void SetRegistryValue(Hive hive, std::string_view path, std::string_view valueName, std::span<const uint32_t> words) {
    const auto bytes = std::as_bytes(words);
    SetRegistryValue(hive, path,
                     {std::string(valueName), words.size() == 1 ? ValueType::Number : ValueType::Binary,
                      std::vector(bytes.begin(), bytes.end())});
}

void SetRegistryValue(Hive hive, std::string_view path, std::string_view valueName, std::string_view text) {
    const auto bytes = std::as_bytes(std::span(text));
    RegistryValue value{std::string(valueName), ValueType::Text, std::vector(bytes.begin(), bytes.end())};
    // Stored with its zero, so "abc" has a size of 4 when read; Text takes the zero off again.
    value.data.push_back(std::byte{0});
    SetRegistryValue(hive, path, std::move(value));
}

void CreateRegistryKey(Hive hive, std::string_view path) {
    const std::scoped_lock lock(TheRegistry().mutex);
    NodeMadeAt(hive, path);
}

void ClearRegistry() {
    {
        // The lock ends with this block because the setters below take it themselves.
        const std::scoped_lock lock(TheRegistry().mutex);
        for (auto& root : TheRegistry().hives) root = std::make_shared<RegistryNode>();
    }
    for (const auto& set : TheRegistry().setLasting) set();
}

void SetLastingRegistryValue(Hive hive, std::string_view path, std::string_view valueName, uint32_t number) {
    // Keeps strings of its own, as the caller's views may be gone when the registry is cleared.
    TheRegistry().setLasting.push_back([=, path = std::string(path), name = std::string(valueName)] {
        SetRegistryValue(hive, path, name, std::array{number});
    });
    TheRegistry().setLasting.back()();
}

}  // namespace platform
