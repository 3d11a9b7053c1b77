#include "driver/shadercache/eviction_queues.h"

#include <algorithm>
#include <iterator>

namespace ShaderCache {

void LRUEvictionQueue::Insert(const EvictionEntry& entry) {
    const auto place = entries_.insert(entry);  // behind those with the same stamp
    try {
        byOffset_[entry.region.offset] = place;
    } catch (...) {
        entries_.erase(place);
        throw;
    }
}

EvictionEntry LRUEvictionQueue::Take(Entries::iterator entry) {
    const EvictionEntry taken = *entry;
    entries_.erase(entry);
    byOffset_.erase(taken.region.offset);
    return taken;
}

std::optional<EvictionEntry> LRUEvictionQueue::TakeOldest(uint32_t room) {
    const auto fits = [room](const EvictionEntry& entry) { return entry.region.Room() >= room; };
    const auto found = std::find_if(entries_.rbegin(), entries_.rend(), fits);
    if (found == entries_.rend()) return std::nullopt;
    return Take(std::prev(found.base()));
}

std::optional<EvictionEntry> LRUEvictionQueue::Remove(uint64_t offset) {
    const auto found = byOffset_.find(offset);
    if (found == byOffset_.end()) return std::nullopt;
    return Take(found->second);
}

std::optional<EvictionEntry> LRUBucketedEvictionQueue::Take(uint32_t room) {
    for (size_t bucket = BucketOf(room); bucket < kBuckets; ++bucket) {
        if (auto entry = buckets_[bucket].TakeOldest(room)) return entry;
    }
    return std::nullopt;
}

std::optional<EvictionEntry> RandomizedBucketedEvictionQueue::Take(uint32_t room) {
    auto& bucket = buckets_[BucketOf(room)];
    // Those that fit come first; one of them is drawn.
    const auto tooSmall =
        std::ranges::partition(bucket, [room](const EvictionEntry& entry) { return entry.region.Room() >= room; });
    const auto fitting = static_cast<size_t>(tooSmall.begin() - bucket.begin());
    if (fitting == 0) return std::nullopt;
    const size_t drawn = std::uniform_int_distribution<size_t>(0, fitting - 1)(random_);
    return Remove(bucket[drawn].region);
}

std::optional<EvictionEntry> RandomizedBucketedEvictionQueue::Remove(const FileRegion& region) {
    auto& bucket = buckets_[BucketOf(region.Room())];
    const auto found = std::ranges::find(bucket, region, &EvictionEntry::region);
    if (found == bucket.end()) return std::nullopt;
    const EvictionEntry taken = *found;
    bucket.erase(found);
    return taken;
}

}  // namespace ShaderCache
