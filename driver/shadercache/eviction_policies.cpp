/*
 * Decides which region of the file a new shader gets and which entry yields for it. The bucketed
 * policies keep regions in two queues, live and free, and change these at once, while the headers
 * in the file lag behind. PendingChanges lists the headers still to be written, and Written
 * strikes off those that were. The LRU variant adds new use stamps for entries that were touched.
 */
#include "driver/shadercache/eviction_policies.h"

#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace ShaderCache {
namespace {

class NoEvictionPolicy final : public IEvictionPolicy {
public:
    bool CanEvict() const override { return false; }
    void AddEntry(const Key&, const FileRegion&, uint32_t) override {}
    void AddFreeRegion(const FileRegion&) override {}
    void Forget(const FileRegion&) override {}
    void MarkForEviction(const FileRegion&) override {}
    void Touch(const Key&) override {}
    bool HasPendingWork() const override { return false; }
    std::vector<HeaderChange> PendingChanges(const EntryMap&) override { return {}; }
    void Written(std::span<const HeaderChange>) override {}
    // Offers no space, so a caller gets neither a free region nor one taken from another entry.
    std::optional<FoundSpace> FindSpace(const Key&, uint32_t&, uint32_t) override { return std::nullopt; }
};

// A region belongs in one of the queues, not both. `evicted_` names those freed in memory whose
// headers in the file still show an entry.
template <class Queue>
class BucketedEvictionPolicy : public IEvictionPolicy {
public:
    bool CanEvict() const override { return true; }

    void AddEntry(const Key& key, const FileRegion& region, uint32_t lastUse) override {
        // Keeps new stamps ahead of the loaded ones: a last use of 41 lifts a clock of 7 to 42,
        // and FindSpace then hands out 43.
        if (clock_ < lastUse && lastUse < kLatestUse) clock_ = lastUse + 1;
        live_.Insert({region, key, lastUse});
    }

    void AddFreeRegion(const FileRegion& region) override { free_.Insert({region, {}, 0}); }

    void Forget(const FileRegion& region) override {
        if (!live_.Remove(region)) free_.Remove(region);
        // A mark still pending must go too, or a header would later be written to a place that is
        // no longer known.
        evicted_.erase(region.offset);
    }

    void MarkForEviction(const FileRegion& region) override {
        const auto entry = live_.Remove(region);
        // A region that isn't live, such as one already freed, is left alone.
        if (!entry) return;
        free_.Insert({region, {}, 0});
        evicted_.emplace(region.offset, entry->key);
    }

    void Touch(const Key&) override {}

    bool HasPendingWork() const override { return !evicted_.empty(); }

    std::vector<HeaderChange> PendingChanges(const EntryMap&) override {
        // One step per batch, so that the stamps in it are later than those before.
        ++clock_;
        std::vector<HeaderChange> changes;
        // Nothing is struck off here: if the writing fails, the same changes are listed again next
        // time. An empty last use stands for a free mark.
        for (const auto& [offset, key] : evicted_) changes.push_back({key, offset, {}});
        return changes;
    }

    void Written(std::span<const HeaderChange> changes) override {
        for (const HeaderChange& change : changes)
            if (!change.lastUse) evicted_.erase(change.offset);
    }

    std::optional<FoundSpace> FindSpace(const Key& key, uint32_t& size, uint32_t budget) override {
        // The caller gets the rounded size back through the reference.
        size = SizeClass(size);
        FoundSpace space{};
        auto found = free_.Take(size);
        if (found) {
            // The new entry brings its own header; the old free mark, written later, would wipe it
            // out.
            evicted_.erase(found->region.offset);
        } else {
            // Free regions come first. A live entry yields only if the rounded size reaches the
            // budget: with 4096 for both it may, with a larger budget the answer is nothing.
            if (size >= budget) found = live_.Take(size);
            if (!found) return std::nullopt;
            space.evicted = found->key;
        }
        space.region = found->region;
        space.lastUse = ++clock_;
        // Counts as live from here on, before anything has been written to the region.
        live_.Insert({space.region, key, space.lastUse});
        return space;
    }

protected:
    // No cache lives to see as many uses: a later one is damage, and must not bring the clock to its end.
    static constexpr uint32_t kLatestUse = 0xFFF00000;

    Queue live_, free_;
    std::unordered_map<uint64_t, Key> evicted_;  // not yet marked free in the file, by their offset there
    uint32_t clock_ = 0;                         // the source of last-use stamps, ahead of all in the file
};

using RandomizedBucketedEvictionPolicy = BucketedEvictionPolicy<RandomizedBucketedEvictionQueue>;

class LRUBucketedEvictionPolicy final : public BucketedEvictionPolicy<LRUBucketedEvictionQueue> {
public:
    void Touch(const Key& key) override {
        // Only the first touch of a key counts while this policy lives, which spares the file a
        // header write for each further use.
        if (everTouched_.insert(key).second) touched_.insert(key);
    }

    bool HasPendingWork() const override { return !touched_.empty() || BucketedEvictionPolicy::HasPendingWork(); }

    std::vector<HeaderChange> PendingChanges(const EntryMap& entries) override {
        // Must come first, because it advances the clock that the stamps below use.
        std::vector<HeaderChange> changes = BucketedEvictionPolicy::PendingChanges(entries);
        std::erase_if(touched_, [&](const Key& key) {
            const auto found = entries.find(key);
            if (found == entries.end()) return true;
            // What was never written has no header to stamp.
            auto entry = live_.Remove(found->second.region);
            if (!entry) return true;
            entry->lastUse = clock_;
            // Taken out and put back with the new stamp, so that the queue ranks it by its latest
            // use.
            live_.Insert(*entry);
            changes.push_back({key, entry->region.offset, clock_});
            // The key stays until Written confirms the stamp; the cases above drop keys that have
            // no header to write.
            return false;
        });
        return changes;
    }

    void Written(std::span<const HeaderChange> changes) override {
        BucketedEvictionPolicy::Written(changes);
        for (const HeaderChange& change : changes)
            if (change.lastUse) touched_.erase(change.key);
    }

private:
    using Keys = std::unordered_set<Key, HashOfKey>;
    Keys touched_, everTouched_;
};

}  // namespace

std::unique_ptr<IEvictionPolicy> MakeEvictionPolicy(ShaderCacheSettings::Eviction kind) {
    switch (kind) {
        case ShaderCacheSettings::Eviction::LeastRecentlyUsed:
            return std::make_unique<LRUBucketedEvictionPolicy>();
        case ShaderCacheSettings::Eviction::Random:
            return std::make_unique<RandomizedBucketedEvictionPolicy>();
        default:
            return std::make_unique<NoEvictionPolicy>();
    }
}

}  // namespace ShaderCache
