// Regions of the cache file, sorted by how much they take, and handed out again: the least recently used first, or any.
#pragma once

#include "driver/shadercache/cache_format.h"

#include <array>
#include <cstdint>
#include <optional>
#include <random>
#include <set>
#include <unordered_map>
#include <vector>

namespace ShaderCache {

// Payloads are padded to their size class, so that regions fit the next one of a similar size.
constexpr uint32_t SizeClass(uint32_t size) {
    if (size < 1024) return 1023;
    if (size < 30720) return size / 1024 * 1024 + 1023;
    if (size < 102400) return size / 10240 * 10240 + 10239;
    return size;
}

inline constexpr size_t kBuckets = 40;

// All sizes of a class fall into one bucket, and only the last bucket holds several classes.
constexpr size_t BucketOf(uint32_t size) {
    if (size < 1024) return 0;
    if (size < 30720) return 1 + (size - 1024) / 1024;
    if (size < 102400) return 31 + (size - 30720) / 10240;
    return kBuckets - 1;
}
static_assert(BucketOf(1023) == 0 && BucketOf(30719) == 29 && BucketOf(30720) == 31 && BucketOf(102399) == 37);

struct EvictionEntry {
    FileRegion region;
    Key key;  // empty for a free region
    uint32_t lastUse = 0;
};

class LRUEvictionQueue {
public:
    void Insert(const EvictionEntry& entry);
    std::optional<EvictionEntry> TakeOldest(uint32_t room);
    std::optional<EvictionEntry> Remove(uint64_t offset);

private:
    struct NewerFirst {
        bool operator()(const EvictionEntry& a, const EvictionEntry& b) const { return a.lastUse > b.lastUse; }
    };
    using Entries = std::multiset<EvictionEntry, NewerFirst>;

    EvictionEntry Take(Entries::iterator entry);

    Entries entries_;
    std::unordered_map<uint64_t, Entries::iterator> byOffset_;
};

// Both bucketed queues: `Take` gives a region with that much room, `Remove` the one that was inserted for a region.
class LRUBucketedEvictionQueue {
public:
    void Insert(const EvictionEntry& entry) { buckets_[BucketOf(entry.region.Room())].Insert(entry); }
    std::optional<EvictionEntry> Take(uint32_t room);  // also from the buckets above
    std::optional<EvictionEntry> Remove(const FileRegion& region) {
        return buckets_[BucketOf(region.Room())].Remove(region.offset);
    }

private:
    std::array<LRUEvictionQueue, kBuckets> buckets_;
};

class RandomizedBucketedEvictionQueue {
public:
    void Insert(const EvictionEntry& entry) { buckets_[BucketOf(entry.region.Room())].push_back(entry); }
    std::optional<EvictionEntry> Take(uint32_t room);
    std::optional<EvictionEntry> Remove(const FileRegion& region);

private:
    std::array<std::vector<EvictionEntry>, kBuckets> buckets_;
    std::mt19937 random_{std::random_device{}()};
};

}  // namespace ShaderCache
