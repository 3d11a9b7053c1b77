// What the GPU did for the queues of a device, and what follows from it for the limit on the asynchronous ones.
#pragma once

#include "driver/profiler/settings.h"

#include <cstdint>
#include <vector>

namespace Profiler {

struct FenceEvent {
    uint32_t fence = 0;
    uint64_t value = 0;
};

struct Submission {
    static constexpr uint64_t kNoTime = ~0ull;

    std::vector<FenceEvent> waits;    // before it
    std::vector<FenceEvent> signals;  // after it
    uint64_t begin = kNoTime, end = kNoTime;
    bool isFrameEnd = false;  // nothing but waits, on which a frame has ended

    bool IsTimed() const { return begin != kNoTime; }
    bool WaitsFor(const Submission& other) const;
    bool Overlaps(const Submission& other) const { return begin < other.end && end > other.begin; }
};

// Each queue's submissions in their order.
struct Timeline {
    std::vector<Submission> main;
    std::vector<Submission> async;
};

// What submissions lost that waited for one of two that ran side by side, although the other was over.
struct Delays {
    uint64_t behindAsync = 0;
    uint64_t behindMain = 0;

    friend bool operator==(const Delays&, const Delays&) = default;
};
Delays DelaysIn(const Timeline& timeline, const ThreadLimitRules& rules, float msPerTick);

// One step up where work waits for asynchronous work, one down where that goes the other way.
int32_t NextLevel(int32_t level, const Delays& delays, const ThreadLimitRules& rules, float msPerTick);

// Whether the main queue should be done earlier with the other level.
bool PaysOff(const Timeline& timeline, int32_t level, int32_t next, const ThreadLimitRules& rules, float msPerTick);

}  // namespace Profiler
