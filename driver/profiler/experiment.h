// An experiment with a shader: in each frame it runs in one of its modes, and all its draws or dispatches are timed.
#pragma once

#include "driver/profiler/timestamps.h"
#include "driver/profiler/trial.h"

#include <cstdint>
#include <deque>

namespace Profiler {

struct ShaderModes;

class Experiment {
public:
    Experiment(const ExperimentRules& rules, const Contender& shader);

    // Around each draw or dispatch.
    void BeginCall(const ShaderModes& shader, uint32_t leftOut, TimestampPool& timestamps);
    void EndCall();
    void NoteFlush();  // whatever the GPU did in between would count

    enum class State { Running, Complete, Abandoned };
    State EndFrame(bool waits);

    uint32_t Mode() const { return mode_; }  // for the next frame; kNoMode until the shader has been seen
    const Trial& Results() const { return trial_; }
    float Share() const { return share_; }

private:
    // One whose times aren't known yet.
    struct Frame {
        uint32_t mode;
        std::deque<Stopwatch> calls;
        uint64_t ticks = 0;
        bool isSpoiled = false;
    };

    Frame* ThisFrame();
    static bool Collect(Frame& frame, bool waits);
    void CollectFrames(bool waits);

    const ExperimentRules& rules_;
    const float share_;
    const uint64_t leastTicks_;  // of a frame in which the shader did its work
    Trial trial_;
    uint32_t mode_ = kNoMode;
    std::deque<Frame> frames_;  // the oldest first
    uint32_t turns_ = 0;
    bool isFrameOpen_ = false;  // the last of them is still being drawn
    Stopwatch* openCall_ = nullptr;
    uint32_t uselessFrames_ = 0;  // in a row
};

}  // namespace Profiler
