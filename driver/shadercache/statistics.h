// Counts and times of a cache's work, written to a file when the cache closes. Off unless the settings ask for it.
#pragma once

#include "driver/shadercache/keys.h"
#include "platform/clock.h"

#include <array>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <unordered_map>

namespace ShaderCache {

struct CacheCounters {
    struct Timing {
        uint64_t count = 0, minimum = 0, maximum = 0;  // microseconds
        float milliseconds = 0;                        // all together

        void Add(uint64_t microseconds);
        uint64_t Average() const;
    };
    Timing finds, stores, evictions;
    uint64_t hits = 0, misses = 0, stored = 0, notStored = 0;
    uint64_t blobs = 0, uncompressedSize = 0;

    // Blobs fill chunks one after the other, as they would in an allocator.
    uint64_t allocatedSize = 0, deadSpace = 0;
    uint32_t chunk = 0, chunkOffset = 0;
    std::array<uint32_t, 256> entriesInChunk{}, evictionsInChunk{};
    std::unordered_map<Key, uint32_t, HashOfKey> chunkOf;
    std::map<uint32_t, uint64_t> fragmentation;  // size class to unused bytes

    void Allocate(uint32_t size);
    float HitRatio() const { return finds.count == 0 ? 0 : static_cast<float>(hits) / static_cast<float>(finds.count); }
    float MissRatio() const { return finds.count == 0 ? 0 : 1 - HitRatio(); }
    std::string ToText() const;  // rows of comma-separated values
};

class ShaderCacheStatistics {
public:
    explicit ShaderCacheStatistics(bool enabled) : enabled_(enabled) {}
    ~ShaderCacheStatistics();

    CacheCounters Snapshot() const;

    void RecordFind(uint64_t microseconds, bool hit);
    void RecordStore(uint64_t microseconds, bool stored);
    void RecordStage1Eviction(uint64_t microseconds, const Key& key);

    // A stored shader: its size, and what it and its padding take in the file.
    void RecordBlob(const Key& key, uint32_t size, uint32_t storedSize, uint32_t padding);

private:
    const bool enabled_;
    mutable std::mutex mutex_;
    CacheCounters counters_;
};

// Measures from its making.
class Stopwatch {
public:
    uint64_t ElapsedMicroseconds() const {
        const auto elapsed = platform::SteadyClock::now() - start_;
        return static_cast<uint64_t>(std::chrono::duration_cast<std::chrono::microseconds>(elapsed).count());
    }

private:
    platform::SteadyClock::time_point start_ = platform::SteadyClock::now();
};

}  // namespace ShaderCache
