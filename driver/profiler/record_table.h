// The records of one kind, for as long as the device lives.
#pragma once

#include "driver/common/ring_place.h"
#include "driver/profiler/shader_record.h"
#include "driver/shadercache/shader_cache.h"

#include <mutex>
#include <unordered_map>
#include <vector>

namespace Profiler {

// A shader in the order of those that take the most time.
struct RankedShader {
    ShaderRecord* shader = nullptr;
    Contender contender;
};

class RecordTable {
public:
    // The consumer that tunes these shaders, and whether frame times are wanted as well.
    struct Consumers {
        Consumer tuner{};
        bool isTuned = false;
        float leastShare = 0;  // of the GPU's time: the tuner looks only at shaders that take more
        Settings::FrameTimes frameTimes = Settings::FrameTimes::Off;

        uint32_t Mask() const;
    };
    RecordTable(const Consumers& consumers, uint32_t windowFrames, const ShaderCacheHandle& cache);

    // For shader creation, on any thread. What earlier runs have found out is there from the beginning.
    ShaderRecord& RecordOf(const Key& key, ShaderRecord* parent);

    // On the device's thread, like whoever changes records. Only shaders that a window has seen take time here.
    void ForgetCalls();
    void Rank(const WindowTimes& window);
    const std::vector<RankedShader>& Ranking() const { return ranking_; }  // of the last window

    void KeepFrameTimes();

private:
    struct HashOf {
        size_t operator()(const Key& key) const { return static_cast<size_t>(key.hash64.value ^ key.extra); }
    };
    struct AreSame {
        bool operator()(const Key& a, const Key& b) const { return a == b && a.extra == b.extra; }
    };

    void ForEachSeen(auto work);

    const Consumers consumers_;
    const uint32_t windowFrames_;
    const ShaderCacheHandle& cache_;
    std::mutex creation_;  // one record after the other: the first of two is the one that both get
    std::unordered_map<Key, std::unique_ptr<ShaderRecord>, HashOf, AreSame> records_;
    RingPlace seen_;
    std::vector<RankedShader> ranking_;
};

}  // namespace Profiler
