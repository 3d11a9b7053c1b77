/*
 * Each step is driven by EndFrame: one frame is timed as a whole while its calls are counted, then
 * some calls in a window of frames get stopwatches, and at last the tables are ranked. The first
 * frame's time and count set how thinly the window is sampled. time_ serves both frame and window,
 * so its first reading must arrive before the window starts. A try that comes to nothing returns
 * to Idle with the request still standing.
 */
#include "driver/profiler/measuring_window.h"

#include <algorithm>
#include <utility>

namespace Profiler {
namespace {

constexpr uint32_t kSamplesPerMs = 8;
constexpr size_t kMostSamples = 4096;  // that wait for the GPU

}  // namespace

MeasuringWindow::MeasuringWindow(const Settings& settings, TimestampPool& timestamps, std::span<RecordTable> tables)
    : settings_(settings), timestamps_(timestamps), tables_(tables), msPerTick_(settings.MsPerTick()) {}

Timestamp::State MeasuringWindow::Read(const Stopwatch& time, uint64_t& ticks) const {
    return settings_.waitsForTimestamps ? time.Await(ticks) : time.Read(ticks);
}

void MeasuringWindow::Request() {
    isRequested_ = true;
    framesToWait_ = lastWait_ = 0;
}

void MeasuringWindow::EndFrame() {
    switch (phase_) {
        case Phase::Idle:
            return Begin();
        case Phase::Calibrating:
            time_.Stop();
            phase_ = Phase::Calibrated;
            return;
        case Phase::Calibrated:
            return Calibrate();
        case Phase::Running:
            CollectSamples();
            // BeginCall books calls under frame_. At windowFrames the phase changes and IsCounting
            // turns false, before that index could be used.
            if (++frame_ < settings_.windowFrames) return;
            time_.Stop();
            phase_ = Phase::Ending;
            return;
        case Phase::Ending:
            CollectSamples();
            return End();
    }
}

void MeasuringWindow::Begin() {
    time_ = Stopwatch(timestamps_);
    if (!time_) return;
    for (RecordTable& table : tables_) table.ForgetCalls();
    callsOfFirstFrame_ = 0;
    time_.Start();
    phase_ = Phase::Calibrating;
}

void MeasuringWindow::GiveUp() {
    samples_.clear();
    time_ = {};
    phase_ = Phase::Idle;
}

// An application that gives the GPU next to nothing to do need not be measured, and is looked at less and less. So is
// one whose batches never run.
void MeasuringWindow::Calibrate() {
    uint64_t ticks = 0;
    const Timestamp::State state = Read(time_, ticks);
    if (state == Timestamp::State::Pending) return;
    const auto ms = static_cast<uint64_t>(static_cast<float>(ticks) * msPerTick_);
    if (ms == 0) {
        // The waits go 1, 2, 4, 8 frames while frames stay below a whole millisecond.
        framesToWait_ = lastWait_ = std::max(2 * lastWait_, 1u);
        return GiveUp();
    }
    lastWait_ = 0;
    // 1000 calls in 10 ms give 1000 / 80 + 1 = 13: one in 13 calls of a shader is timed. The added
    // 1 keeps the period from being 0 when calls are few.
    samplePeriod_ = static_cast<uint32_t>(callsOfFirstFrame_ / (kSamplesPerMs * ms)) + 1;
    frame_ = 0;
    time_.Start();
    phase_ = Phase::Running;
}

void MeasuringWindow::End() {
    WindowTimes times{.frames = settings_.windowFrames, .msPerTick = msPerTick_};
    const Timestamp::State state = Read(time_, times.ticks);
    if (state == Timestamp::State::Pending) return;
    if (state == Timestamp::State::Written) {
        for (RecordTable& table : tables_) table.Rank(times);
        isRequested_ = false;
    } else {
        framesToWait_ = 1;  // its batch never ran
    }
    // Samples still pending are dropped here, even after a ranking.
    GiveUp();
}

// --- draws and dispatches --------------------------------------------------------------------------------------------

void MeasuringWindow::BeginCall(const TunedShader& shader) {
    if (IsCalibrating()) return CountCall();
    FrameCalls& calls = shader.width.record->CallsIn(frame_);
    FrameCalls* const ofCode = shader.stencil.record ? &shader.stencil.record->CallsIn(frame_) : nullptr;
    if (ofCode) ++ofCode->calls;
    // The count goes up even if samples_ is full. Remainder 0 picks the first call in a frame, so
    // that rare shaders get samples too.
    if (calls.calls++ % samplePeriod_ != 0 || samples_.size() == kMostSamples) return;
    Stopwatch time(timestamps_);
    if (!time) return;
    // The pointer holds until EndCall, as a deque's other elements stay put when one is added
    // behind or removed in front.
    openSample_ = &samples_.emplace_back(Sample{std::move(time), &calls, ofCode}).time;
    openSample_->Start();
}

// The times of a batch that never ran count for nothing.
void MeasuringWindow::CollectSamples() {
    while (!samples_.empty()) {
        const Sample& sample = samples_.front();
        uint64_t ticks = 0;
        const Timestamp::State state = Read(sample.time, ticks);
        // Samples stand in the order of their calls, so the later ones can wait for the next frame
        // too.
        if (state == Timestamp::State::Pending) return;
        if (state == Timestamp::State::Written) {
            for (FrameCalls* calls : {sample.shader, sample.code}) {
                if (!calls) continue;
                ++calls->timedCalls;
                calls->timedTicks += ticks;
            }
        }
        samples_.pop_front();
    }
}

}  // namespace Profiler
