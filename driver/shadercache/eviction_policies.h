// Which regions of a cache file are in use and which are free, and whose place a new entry takes when the file is full.
#pragma once

#include "driver/shadercache/cache_format.h"
#include "driver/shadercache/eviction_queues.h"
#include "driver/shadercache/file_regions.h"
#include "driver/shadercache/shader_cache.h"

#include <cstdint>
#include <memory>
#include <optional>

namespace ShaderCache {

// A place found for an entry.
struct FoundSpace {
    FileRegion region;
    uint32_t lastUse;
    std::optional<Key> evicted;  // stood there until now
};

// The cache calls a policy under its own lock.
class IEvictionPolicy {
public:
    virtual ~IEvictionPolicy() = default;
    virtual bool CanEvict() const = 0;

    virtual void AddEntry(const Key& key, const FileRegion& region, uint32_t lastUse) = 0;
    virtual void AddFreeRegion(const FileRegion& region) = 0;
    virtual void Forget(const FileRegion& region) = 0;  // another process has changed it

    virtual void MarkForEviction(const FileRegion& region) = 0;
    virtual void Touch(const Key& key) = 0;  // counts once in a policy's life

    // Brings marks and uses into the entries' headers in the file.
    virtual bool HasPendingWork() const = 0;
    virtual void Flush(const EntryMap& entries, FileRegions& file) = 0;
    // Only for a shader that was evicted and is about to be written elsewhere: no reader may find the old one then.
    virtual void FlushEvictionOf(const Key& key, FileRegions& file) = 0;

    // A place inside the file for a payload; `size` becomes what the payload is to be padded to. Entries are evicted
    // only when the file can't grow by more than `budget`.
    virtual std::optional<FoundSpace> FindSpace(const Key& key, uint32_t& size, uint32_t budget) = 0;
};

std::unique_ptr<IEvictionPolicy> MakeEvictionPolicy(ShaderCacheSettings::Eviction kind);

}  // namespace ShaderCache
