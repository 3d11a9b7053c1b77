/*
 * Tries one shader in several modes, a frame in each at a time, and gathers how many GPU ticks its
 * calls took. BeginCall and EndCall put a stopwatch around each call of a measured frame. The GPU
 * answers later, so frames queue up in frames_, and EndFrame collects the finished ones, oldest
 * first, before it picks the next mode or ends the experiment.
 */
#include "driver/profiler/experiment.h"

#include "driver/profiler/shader_record.h"

namespace Profiler {

// Under a predicate, draws take next to nothing.
Experiment::Experiment(const ExperimentRules& rules, const Contender& shader)
    : rules_(rules), share_(shader.share), leastTicks_(static_cast<uint64_t>(SpreadOf(shader.frames).mean / 10)) {
    for (Trial::Mode& mode : trial_.modes) mode.frames.reserve(rules.framesPerMode);
}

// Null when this frame need not be measured.
Experiment::Frame* Experiment::ThisFrame() {
    if (isFrameOpen_) return &frames_.back();
    Trial::Mode& measured = trial_.modes[mode_];
    // Frames still awaited count as well: with 8 wanted, 5 measured and 3 awaited, no other is
    // begun. A useless one gives its place back when it is collected.
    if (measured.frames.size() + measured.awaited >= rules_.framesPerMode) return nullptr;
    frames_.push_back({.mode = mode_});
    ++measured.awaited;
    ++measured.turns;
    measured.lastTurn = ++turns_;
    isFrameOpen_ = true;
    return &frames_.back();
}

void Experiment::BeginCall(const ShaderModes& shader, uint32_t leftOut, TimestampPool& timestamps) {
    if (shader.natural == kNoMode) return;
    // The first call decides where the experiment starts: in the mode that the shader has by
    // nature.
    if (mode_ == kNoMode) mode_ = trial_.natural = shader.natural;
    trial_.leftOut = leftOut | shader.unusable;
    Frame* const frame = ThisFrame();
    if (!frame) return;
    // One call in another mode spoils the whole frame, as the ticks of all its calls are added up.
    frame->isSpoiled |= shader.running != frame->mode;  // its program may still be compiled
    if (frame->isSpoiled) return;
    Stopwatch& call = frame->calls.emplace_back(timestamps);
    frame->isSpoiled = !call;
    if (!call) return;
    call.Start();
    openCall_ = &call;
}

void Experiment::EndCall() {
    if (openCall_) openCall_->Stop();
    openCall_ = nullptr;
}

void Experiment::NoteFlush() {
    // Only a flush between the start and the stop of a call does harm; one between calls changes
    // nothing.
    if (openCall_) frames_.back().isSpoiled = true;
}

// False while the GPU hasn't come so far.
bool Experiment::Collect(Frame& frame, bool waits) {
    while (!frame.isSpoiled && !frame.calls.empty()) {
        uint64_t ticks = 0;
        const Stopwatch& call = frame.calls.front();
        const Timestamp::State state = waits ? call.Await(ticks) : call.Read(ticks);
        // Calls read so far are already added and removed, so the next attempt goes on from here.
        if (state == Timestamp::State::Pending) return false;
        frame.isSpoiled = state == Timestamp::State::Lost;
        frame.ticks += ticks;
        frame.calls.pop_front();
    }
    return true;
}

void Experiment::CollectFrames(bool waits) {
    while (!frames_.empty() && Collect(frames_.front(), waits)) {
        const Frame& frame = frames_.front();
        Trial::Mode& measured = trial_.modes[frame.mode];
        --measured.awaited;
        // The least is a tenth of the shader's earlier mean: if that was 5000 ticks, a frame of
        // 499 is dropped.
        const bool isOfUse = !frame.isSpoiled && frame.ticks >= leastTicks_;
        if (isOfUse) measured.frames.push_back(frame.ticks);
        uselessFrames_ = isOfUse ? 0 : uselessFrames_ + 1;
        frames_.pop_front();
    }
}

Experiment::State Experiment::EndFrame(bool waits) {
    constexpr uint32_t kMostUselessFrames = 2;
    isFrameOpen_ = false;
    // Nothing was measured and nothing is awaited. Such a frame followed by a spoiled one makes
    // two in a row, which ends the experiment; a useful one in between sets the count back to 0.
    if (frames_.empty()) ++uselessFrames_;
    CollectFrames(waits);
    if (uselessFrames_ >= kMostUselessFrames) return State::Abandoned;
    if (mode_ == kNoMode) return State::Running;
    if (IsComplete(trial_, rules_)) return State::Complete;
    mode_ = NextMode(trial_, mode_, rules_);
    return State::Running;
}

}  // namespace Profiler
