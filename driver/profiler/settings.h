// What a device asks of its profiler.
#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

namespace Profiler {

// When a shader is worth an experiment, and what its outcome has to be like.
struct ExperimentRules {
    float minShare = 0.01f;      // of the GPU's time: the shader takes more
    float maxSpread = 0.04f;     // deviation of a shader's frames, of their mean
    uint32_t maxCandidates = 4;  // at a time
    float shareBudget = 0.05f;   // shaders that take so much together are enough for a turn
    uint32_t framesPerMode = 3;
    float minGain = 0.01f;     // before what the deviations allow for
    float slowCutoff = 1.1f;   // a mode that takes so many times as long isn't measured further
    uint64_t minHash = 0;      // only shaders with a hash
    uint64_t maxHash = ~0ull;  // in this range
};

// How much of the GPU the work of asynchronous queues may take.
struct ThreadLimitRules {
    static constexpr int32_t kNoLevel = -1;

    int32_t firstLevel = kNoLevel;  // the driver's own
    int32_t levels = 0;             // 0: nothing is decided
    uint32_t warmupFrames = 0;
    uint32_t windowFrames = 0;
    float shortestGapMs = 0;     // before a submission that waited, for the gap to count
    float shortestDelayMs = 0;   // for which the level is changed
    float margin = 0;            // by which one delay has to exceed the other, as a part of it
    bool predicts = false;       // whether a change pays off, from
    std::vector<float> weights;  // the part of the GPU that each level leaves to these queues. Empty: from 0.1 to 0.9
};

struct Settings {
    enum class FrameTimes : uint32_t { Off, On, Kept };  // from one run to the next

    bool tunesPixelWidths = false;
    bool tunesStencil = false;
    bool tunesComputeWidths = false;
    bool limitsThreads = false;

    uint64_t timestampFrequency = 0;        // ticks a second
    uint32_t timestamps = 512;              // that exist from the beginning if anything is tuned
    std::chrono::milliseconds pause{8000};  // from the beginning of one turn to that of the next
    bool pauses = true;
    uint32_t windowFrames = 3;  // that are measured to find out which shaders take the time
    ExperimentRules pixelWidths;
    ExperimentRules stencil{.maxSpread = 0.1f};
    ExperimentRules computeWidths;
    ThreadLimitRules threadLimit;
    FrameTimes frameTimes = FrameTimes::Off;
    bool waitsForTimestamps = false;  // rather than to look again after the next frame

    float MsPerTick() const { return timestampFrequency ? 1000.0f / static_cast<float>(timestampFrequency) : 0; }
    bool TunesAnything() const { return tunesPixelWidths || tunesStencil || tunesComputeWidths || limitsThreads; }
    bool WantsProfiler() const { return TunesAnything() || frameTimes != FrameTimes::Off; }
};

}  // namespace Profiler
