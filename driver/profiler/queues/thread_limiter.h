// Limits what asynchronous queues may take of the GPU, by what the work of all queues waits for. No core has such
// queues yet, so that only tests reach what lies in this folder.
#pragma once

#include "driver/profiler/optimization.h"
#include "driver/profiler/queues/timeline.h"
#include "driver/profiler/timestamps.h"

#include <cstdint>
#include <map>
#include <mutex>
#include <span>

namespace Profiler {

// What it needs of a device that has such queues.
class AsyncQueues {
public:
    // Places in the commands of a queue's current submission, before and behind its work.
    virtual uint32_t BeginOf(uint32_t queue) = 0;
    virtual uint32_t EndOf(uint32_t queue) = 0;
    virtual void IssueAt(uint32_t place, Timestamp& timestamp) = 0;

    // Has both copied to entries `entry` and `entry` + 1 of the results, once the GPU has written them.
    virtual void CopyTimes(uint32_t place, Timestamp& begin, Timestamp& end, uint32_t entry) = 0;

    virtual bool IsOver(uint32_t end) = 0;  // all that comes before this place

    // Of `size` entries at most. Read once all that writes to them is over.
    virtual bool CreateResults(uint32_t size) = 0;
    virtual void DestroyResults() = 0;
    virtual void ReadResults(std::span<uint64_t> entries) = 0;

    virtual void SetLimit(uint32_t queue, int32_t level) = 0;

protected:
    ~AsyncQueues() = default;
};

class ThreadLimiter final : public Optimization {
public:
    enum class Role : uint8_t { Main, Async, Other };
    static constexpr uint32_t kMostTimes = 4096;

    ThreadLimiter(AsyncQueues& queues, const Settings& settings, TimestampPool& timestamps);
    ~ThreadLimiter() override;

    // What happens to queues, on any thread. Throws std::out_of_range for one that wasn't created.
    void QueueCreated(uint32_t queue, Role role);
    void QueueDestroyed(uint32_t queue);
    void Waits(uint32_t queue, const FenceEvent& event);    // its next submission
    void Signals(uint32_t queue, const FenceEvent& event);  // after its last one
    void Submits(uint32_t queue);

    bool EndFrame(uint32_t queue) override;
    int32_t Level() const { return level_; }

private:
    struct TimedSubmission : Submission {
        TimestampPool::Taken beginTime, endTime;  // null: it had no work
        uint32_t entry = 0;
        uint32_t endPlace = 0;
        Role role{};
    };
    struct Queue {
        Role role{};
        bool isGone = false;
        std::vector<FenceEvent> waits;  // since its last submission
        std::vector<TimedSubmission> submissions;
    };

    Queue& At(uint32_t queue) { return queues_.at(queue); }
    TimedSubmission& Add(Queue& queue);
    bool CanMeasure() const;
    bool IsRecording() const { return isMeasuring_ && frame_ < windowEnd_; }
    void Restart();
    void WarmUp();
    bool IsAllOver();
    Timeline CollectTimeline();
    void ChangeLevel();

    AsyncQueues& device_;
    const ThreadLimitRules rules_;
    const float msPerTick_;
    TimestampPool& timestamps_;
    const bool hasResults_;

    std::mutex mutex_;
    std::map<uint32_t, Queue> queues_;
    int32_t level_;
    uint32_t frame_ = 0;
    uint32_t usedEntries_ = 0;
    uint32_t warmupFrames_ = 0;
    uint32_t windowEnd_ = 0;
    bool isWarm_ = false;
    bool isMeasuring_ = false;
    bool hasSeenAsync_ = false;
};

}  // namespace Profiler
