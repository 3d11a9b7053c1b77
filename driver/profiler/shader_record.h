// Shaders as the profiler knows them. The core has a TunedShader for each pixel and compute shader; all that have
// the same key share a record, and so do pixel shaders with the same code. Each points there, so that nobody
// searches for it while the application draws.
#pragma once

#include "driver/common/ring_place.h"
#include "driver/profiler/shader_times.h"
#include "driver/profiler/trial.h"
#include "driver/shadercache/shader_records.h"

#include <atomic>
#include <cstdint>
#include <memory>

namespace Profiler {

class Experiment;

// Who wants to know how long a shader takes. The numbers are part of what lies on disk.
enum class Consumer : uint32_t { PixelWidths, Stencil, ComputeWidths, ThreadLimit, FrameTimes };

constexpr uint32_t MaskOf(Consumer consumer) {
    return 1u << static_cast<uint32_t>(consumer);
}

// Those with calls in the measuring window are in a ring, and those that they were made of. There may be thousands of
// others.
class ShaderRecord : public RingPlace {
public:
    ShaderRecord(const Key& itsKey, ShaderRecord* parent, uint32_t consumers, uint32_t windowFrames, RingPlace& seen);
    ~ShaderRecord();

    const Key key;
    ShaderTimes times;

    // Its draws or dispatches are timed while anybody wants to know of this shader, or of one made of the same.
    bool IsWanted() const { return root_->wantedTimes_.load(std::memory_order_relaxed) != 0; }
    void DropInterest(Consumer consumer);

    // Its calls in a frame of the window, for whoever counts one.
    FrameCalls& CallsIn(uint32_t frame) {
        if (IsAlone()) [[unlikely]]
            See();
        return times.frames[frame];
    }
    void ForgetCalls();

    // From now on its shaders run in this mode.
    void Decide(uint32_t inMode, Consumer consumer);

    uint64_t Hash() const { return key.hash64.value ? key.hash64.value : key.extra; }

    std::atomic<uint32_t> mode = kNoMode;  // for all its shaders; kNoMode: each as it would by itself
    std::atomic<bool> isDecided = false;   // and stays so
    bool compilerNote = false;
    std::unique_ptr<Experiment> experiment;  // while there is one

private:
    void See();

    ShaderRecord* const parent_;
    ShaderRecord* const root_;               // the first that it was made of, or itself
    std::atomic<uint32_t> wantedTimes_ = 0;  // of the root: by so many consumers of so many shaders
    uint32_t consumers_;                     // of this one
    RingPlace& seen_;
};

// Something that can be tuned: a shader runs in one of a few modes.
struct ShaderModes {
    ShaderRecord* record = nullptr;  // null: not profiled

    // The core's; kNoMode while it isn't known.
    uint32_t natural = kNoMode;  // without the profiler
    uint32_t chosen = kNoMode;   // what Mode() said when the shader was bound last
    uint32_t running = kNoMode;  // at the next draw or dispatch
    uint32_t unusable = 0;       // modes that were wanted and can't be had, one bit each

    // The record's mode for which the core has nothing to change: with any other it looks again.
    static constexpr uint32_t kLooksAgain = ~0u;
    uint32_t rightFor = kLooksAgain;

    // What the profiler has it run in; kNoMode: as it would by itself.
    uint32_t Mode() const { return record ? record->mode.load(std::memory_order_relaxed) : kNoMode; }
    uint32_t Wanted() const {
        const uint32_t mode = Mode();
        return mode != kNoMode ? mode : natural;
    }
};

// Widths: up to 32 lanes, up to 16, 8. Compute programs have exactly so many.
inline constexpr uint32_t k32Lanes = 0, k16Lanes = 1, k8Lanes = 2;

struct TunedShader {
    enum class Kind : uint8_t { Pixel, Compute };
    enum class FrameTime : uint8_t { Known, BeingMeasured, Unknown };

    Kind kind = Kind::Pixel;
    Key key;  // of the program that is compiled with full effort; the extra value is the hash of the shader's code
    ShaderModes width;
    ShaderModes stencil;  // of pixel shaders: 0 is off, 1 on

    FrameTime frameTime = FrameTime::Unknown;
    float frameTimeShare = 0;  // of what the GPU does in a frame
};

}  // namespace Profiler
