// Which regions of a cache file are in use and which are free, and whose place a new entry takes when the file is full.
#pragma once

#include "driver/shadercache/cache_format.h"
#include "driver/shadercache/eviction_queues.h"
#include "driver/shadercache/shader_cache.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace ShaderCache {

// A place found for an entry.
struct FoundSpace {
    FileRegion region;
    uint32_t lastUse;
    std::optional<Key> evicted;  // stood there until now
};

// What an entry's header in the file has yet to say: that it was used, or that its place is free.
struct HeaderChange {
    Key key;
    uint64_t offset;
    std::optional<uint32_t> lastUse;  // nothing: free
};

// The cache calls a policy under its own lock, under which nobody waits for a disk.
class IEvictionPolicy {
public:
    virtual ~IEvictionPolicy() = default;
    virtual bool CanEvict() const = 0;

    virtual void AddEntry(const Key& key, const FileRegion& region, uint32_t lastUse) = 0;
    virtual void AddFreeRegion(const FileRegion& region) = 0;
    virtual void Forget(const FileRegion& region) = 0;  // another process has changed it

    virtual void MarkForEviction(const FileRegion& region) = 0;
    virtual void Touch(const Key& key) = 0;  // counts once in a policy's life

    // Marks and uses that the file doesn't know of. They stay pending until all of them are written.
    virtual bool HasPendingWork() const = 0;
    virtual std::vector<HeaderChange> PendingChanges(const EntryMap& entries) = 0;
    virtual void Written(std::span<const HeaderChange> changes) = 0;

    // A place inside the file for a payload; `size` becomes what the payload is to be padded to. Entries are evicted
    // only when the file can't grow by more than `budget`.
    virtual std::optional<FoundSpace> FindSpace(const Key& key, uint32_t& size, uint32_t budget) = 0;
};

std::unique_ptr<IEvictionPolicy> MakeEvictionPolicy(ShaderCacheSettings::Eviction kind);

}  // namespace ShaderCache
