// What a measuring window finds out about a shader, from the few of its calls that were timed.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace Profiler {

// Draws or dispatches with the shader in one frame.
struct FrameCalls {
    uint32_t calls = 0;
    uint32_t timedCalls = 0;
    uint64_t timedTicks = 0;

    // Not when the batches with the timed calls never ran.
    bool AreKnown() const { return calls == 0 || timedCalls != 0; }

    // Of all calls, as if the others had taken as long.
    uint64_t Ticks() const { return timedCalls ? timedTicks * calls / timedCalls : 0; }
};

// Lies in files like this.
struct FrameTime {
    float share = 0;          // of the GPU's time
    float subtreeShare = 0;   // with the shaders that were made of this one
    float frameMs = 0;        // in each frame, with those too
    float windowFrameMs = 0;  // all that the GPU did in a frame
};
static_assert(sizeof(FrameTime) == 16);

struct ShaderTimes {
    std::vector<FrameCalls> frames;  // of the window
    ShaderTimes* parent = nullptr;   // of the shader that this one was made of; older than this one

    // In the last window.
    uint64_t ticks = 0;
    uint64_t subtreeTicks = 0;

    bool isKnown = false;
    FrameTime frameTime;  // when it was measured last
};

struct WindowTimes {
    uint64_t ticks = 0;
    uint32_t frames = 0;
    float msPerTick = 0;

    // A window of no time gives no share.
    float ShareOf(uint64_t part) const { return ticks ? static_cast<float>(part) / static_cast<float>(ticks) : 0; }
};

void Evaluate(std::span<ShaderTimes* const> shaders, const WindowTimes& window);

}  // namespace Profiler
