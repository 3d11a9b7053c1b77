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

class ShaderCacheStatistics {
public:
    explicit ShaderCacheStatistics(bool enabled) : enabled_(enabled) {}
    ~ShaderCacheStatistics();

    void RecordFind(uint64_t microseconds, bool hit);
    void RecordStore(uint64_t microseconds, bool stored);
    void RecordStage1Eviction(uint64_t microseconds, const Key& key);

    // A stored shader: its size, and what it and its padding take in the file.
    void RecordBlob(const Key& key, uint32_t size, uint32_t storedSize, uint32_t padding);

    std::string ToText() const;  // rows of comma-separated values

private:
    struct Timing {
        uint64_t count = 0, minimum = 0, maximum = 0;
        float milliseconds = 0;

        void Add(uint64_t microseconds);
        uint64_t Average() const;
    };
    // Blobs fill chunks of this size one after the other, as they would in an allocator.
    static constexpr uint32_t kChunkSize = 1 << 20;
    void SimulateAllocation(uint32_t size);

    const bool enabled_;
    mutable std::mutex mutex_;
    Timing finds_, stores_, evictions_;
    uint64_t hits_ = 0, misses_ = 0, stored_ = 0, notStored_ = 0;
    uint64_t blobs_ = 0, uncompressedSize_ = 0;
    uint64_t allocatedSize_ = 0, deadSpace_ = 0;
    uint32_t chunk_ = 0, chunkOffset_ = 0;
    std::array<uint32_t, 256> entriesInChunk_{}, evictionsInChunk_{};
    std::unordered_map<Key, uint32_t, HashOfKey> chunkOf_;
    std::map<uint32_t, uint64_t> fragmentation_;  // size class to unused bytes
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
