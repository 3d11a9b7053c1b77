/*
 * Records what queues submit, wait for and signal during a window of frames, has the GPU time the
 * submissions, and then raises or lowers the limit on asynchronous queues if the delays call for
 * it. A turn goes from Restart through WarmUp, unless no warm-up is set, to the recording.
 * EndFrame then waits until the GPU is through, lets ChangeLevel judge the timeline and restarts.
 * Queue events and EndFrame take mutex_, and the private methods they call rely on that.
 */
#include "driver/profiler/queues/thread_limiter.h"

#include <algorithm>
#include <utility>

namespace Profiler {

ThreadLimiter::ThreadLimiter(AsyncQueues& queues, const Settings& settings, TimestampPool& timestamps)
    : device_(queues),
      rules_(settings.threadLimit),
      msPerTick_(settings.MsPerTick()),
      timestamps_(timestamps),
      hasResults_(queues.CreateResults(kMostTimes)),
      level_(rules_.firstLevel) {
    Restart();
}

ThreadLimiter::~ThreadLimiter() {
    if (hasResults_) device_.DestroyResults();
}

// --- queues ----------------------------------------------------------------------------------------------------------

bool ThreadLimiter::CanMeasure() const {
    return hasResults_ && std::ranges::any_of(queues_, [](const auto& each) {
               const Queue& queue = each.second;
               return queue.role == Role::Async && !queue.isGone;
           });
}

void ThreadLimiter::QueueCreated(uint32_t queue, Role role) {
    const std::scoped_lock lock(mutex_);
    // An id may come back after its queue is gone but before Restart has erased it. The entry is
    // then revived with the new role, and the old queue's submissions stay, each with the role it
    // was made under.
    Queue& created = queues_.try_emplace(queue, Queue{.role = role}).first->second;
    if (std::exchange(created.isGone, false)) created.role = role;
    // Without warm-up frames WarmUp never runs, so queues that come and go decide this.
    if (rules_.warmupFrames == 0) isMeasuring_ = CanMeasure();
}

// What it did still counts for this window.
void ThreadLimiter::QueueDestroyed(uint32_t queue) {
    const std::scoped_lock lock(mutex_);
    const auto found = queues_.find(queue);
    if (found == queues_.end()) return;
    found->second.isGone = true;
    found->second.waits.clear();
    if (rules_.warmupFrames == 0) isMeasuring_ = CanMeasure();
}

ThreadLimiter::TimedSubmission& ThreadLimiter::Add(Queue& queue) {
    TimedSubmission& added = queue.submissions.emplace_back();
    added.role = queue.role;
    added.waits = std::exchange(queue.waits, {});
    return added;
}

void ThreadLimiter::Waits(uint32_t queue, const FenceEvent& event) {
    const std::scoped_lock lock(mutex_);
    if (IsRecording()) At(queue).waits.push_back(event);
}

void ThreadLimiter::Signals(uint32_t queue, const FenceEvent& event) {
    const std::scoped_lock lock(mutex_);
    if (!IsRecording()) return;
    Queue& from = At(queue);
    // Signals belong to the last submission unless waits have come since. After a submission, wait
    // A and signal B, an entry without work is added that holds both, as B comes only after A.
    const bool isNew = from.submissions.empty() || !from.waits.empty();
    (isNew ? Add(from) : from.submissions.back()).signals.push_back(event);
}

void ThreadLimiter::Submits(uint32_t queue) {
    const std::scoped_lock lock(mutex_);
    Queue& from = At(queue);
    if (!isWarm_) hasSeenAsync_ |= from.role == Role::Async;
    if (!isWarm_ || !IsRecording()) return;
    // Each submission takes two entries, so 2048 fit. With windowEnd_ at frame_, recording stops
    // at once, and the next EndFrame already looks for results.
    if (usedEntries_ + 2 > kMostTimes) {
        windowEnd_ = frame_;  // what has been recorded has to do
        return;
    }
    TimestampPool::Taken begin = timestamps_.Take(), end = timestamps_.Take();
    // Nothing has been recorded yet, so the waits stay with the queue for its next submission.
    if (!begin || !end) return;
    TimedSubmission& submission = Add(from);
    submission.entry = std::exchange(usedEntries_, usedEntries_ + 2);
    submission.endPlace = device_.EndOf(queue);
    device_.IssueAt(device_.BeginOf(queue), *begin);
    device_.IssueAt(submission.endPlace, *end);
    device_.CopyTimes(submission.endPlace, *begin, *end, submission.entry);
    submission.beginTime = std::move(begin);
    submission.endTime = std::move(end);
}

// --- frames ----------------------------------------------------------------------------------------------------------

void ThreadLimiter::Restart() {
    // Queues that are gone leave only here, so that their submissions could still be collected.
    std::erase_if(queues_, [](const auto& each) { return each.second.isGone; });
    for (auto& [id, queue] : queues_) queue.submissions.clear();
    frame_ = usedEntries_ = warmupFrames_ = 0;
    windowEnd_ = rules_.windowFrames;
    hasSeenAsync_ = false;
    isWarm_ = rules_.warmupFrames == 0;
    isMeasuring_ = isWarm_ && CanMeasure();
}

// Until there is asynchronous work to be limited, or it has taken too long.
void ThreadLimiter::WarmUp() {
    if (!hasSeenAsync_ && warmupFrames_ != rules_.warmupFrames) {
        ++warmupFrames_;
        return;
    }
    isWarm_ = true;
    // If the warm-up ran out without asynchronous work, nothing is measured, and the next frame
    // with a queue starts over.
    isMeasuring_ = hasSeenAsync_ && CanMeasure();
    windowEnd_ = frame_ + rules_.windowFrames;
}

bool ThreadLimiter::EndFrame(uint32_t queue) {
    const std::scoped_lock lock(mutex_);
    ++frame_;
    if (queue == kNoQueue) return true;
    if (!isWarm_) {
        WarmUp();
        return true;
    }
    if (isMeasuring_) {
        // Waits left over at the end of a frame are what the frame itself waited for, and go into
        // the timeline as an entry without times.
        if (Queue& from = At(queue); frame_ <= windowEnd_ && !from.waits.empty()) Add(from).isFrameEnd = true;
        if (frame_ < windowEnd_) return false;
        // With windows of 10 frames and 3 of warm-up, results may arrive until frame 43. From
        // frame 44 on the turn ends with or without them.
        const bool isTooLate = frame_ > warmupFrames_ + 4 * rules_.windowFrames;
        if (IsAllOver())
            ChangeLevel();
        else if (!isTooLate)
            return false;
    }
    Restart();
    return true;
}

bool ThreadLimiter::IsAllOver() {
    for (const auto& [id, queue] : queues_)
        for (const TimedSubmission& submission : queue.submissions)
            if (submission.endTime && !device_.IsOver(submission.endPlace)) return false;
    return true;
}

// Without those that did nothing but signal.
Timeline ThreadLimiter::CollectTimeline() {
    std::vector<uint64_t> times(usedEntries_);
    device_.ReadResults(times);
    Timeline timeline;
    for (auto& [id, queue] : queues_) {
        for (TimedSubmission& submission : queue.submissions) {
            if (submission.role == Role::Other || (!submission.endTime && !submission.isFrameEnd)) continue;
            if (submission.endTime) {
                submission.begin = times[submission.entry];
                submission.end = times[submission.entry + 1];
            }
            (submission.role == Role::Main ? timeline.main : timeline.async).push_back(std::move(submission));
        }
    }
    // Only the Submission part of each entry was moved. The timestamps stay with the queues until
    // Restart.
    return timeline;
}

void ThreadLimiter::ChangeLevel() {
    const Timeline timeline = CollectTimeline();
    const int32_t next = NextLevel(level_, DelaysIn(timeline, rules_, msPerTick_), rules_, msPerTick_);
    // With predicts set, PaysOff can veto the step; otherwise the delays alone decide.
    if (next == level_ || (rules_.predicts && !PaysOff(timeline, level_, next, rules_, msPerTick_))) return;
    for (const auto& [id, queue] : queues_)
        if (queue.role == Role::Async && !queue.isGone) device_.SetLimit(id, next);
    level_ = next;
}

}  // namespace Profiler
