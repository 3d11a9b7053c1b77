// Finds out which shaders take the GPU's time. After a frame that shows how much there is to measure, some of the draws
// and dispatches of a few frames are timed.
#pragma once

#include "driver/profiler/record_table.h"
#include "driver/profiler/timestamps.h"

#include <cstdint>
#include <deque>
#include <span>
#include <utility>

namespace Profiler {

class MeasuringWindow {
public:
    MeasuringWindow(const Settings& settings, TimestampPool& timestamps, std::span<RecordTable> tables);

    void Request();
    void LookAtOnce() { framesToWait_ = 0; }  // if it hasn't had its frames yet

    // Also when it begins with the next frame, because the last try was lost.
    bool IsUnderWay() const { return phase_ != Phase::Idle || framesToWait_ == 1; }

    // At the end of each frame. Says whether it is of interest: most aren't.
    bool WantsFrame() {
        if (phase_ != Phase::Idle) return true;
        return isRequested_ && (framesToWait_ == 0 || --framesToWait_ == 0);
    }
    void EndFrame();

    // While it counts, around draws and dispatches with shaders of which anybody wants to know.
    bool IsCounting() const { return phase_ == Phase::Calibrating || phase_ == Phase::Running; }
    void BeginCall(const TunedShader& shader);
    void EndCall() {
        if (openSample_) std::exchange(openSample_, nullptr)->Stop();
    }

    // At first they are only counted.
    bool IsCalibrating() const { return phase_ == Phase::Calibrating; }
    void CountCall() { ++callsOfFirstFrame_; }

private:
    enum class Phase { Idle, Calibrating, Calibrated, Running, Ending };

    struct Sample {
        Stopwatch time;
        FrameCalls* shader;
        FrameCalls* code;  // null: that has no record of its own
    };

    void Begin();
    void Calibrate();
    void End();
    void GiveUp();
    void CollectSamples();
    Timestamp::State Read(const Stopwatch& time, uint64_t& ticks) const;

    const Settings& settings_;
    TimestampPool& timestamps_;
    const std::span<RecordTable> tables_;
    const float msPerTick_;

    bool isRequested_ = false;
    Phase phase_ = Phase::Idle;
    Stopwatch time_;  // of the first frame, then of the window

    uint32_t framesToWait_ = 0;  // before the first frame is tried again,
    uint32_t lastWait_ = 0;      // and how long that was the last time

    uint32_t callsOfFirstFrame_ = 0;
    uint32_t samplePeriod_ = 1;  // of so many calls of a shader, one is timed
    uint32_t frame_ = 0;
    std::deque<Sample> samples_;  // whose times have yet to arrive
    Stopwatch* openSample_ = nullptr;
};

}  // namespace Profiler
