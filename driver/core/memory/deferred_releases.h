// Released memory that the GPU may still use, or that may soon serve again.
#pragma once

#include "driver/core/memory/gpu_allocation.h"

#include <list>
#include <mutex>

namespace CORE {

// Failed creations release memory on any thread.
class DeferredReleases {
public:
    static constexpr uint64_t kBudget = 100 << 20;

    // Takes the memory over, unless that would exceed the budget. Memory that has to wait is always taken.
    bool Add(AllocationState& memory, bool hasToWait);

    // Waiting memory with the same layout that the GPU has passed; nothing when there is none.
    AllocationState TakeLike(const SurfaceLayout& layout, uint64_t completedFence);

    // After each submission. Memory that may serve again stays for some batches more.
    void FreePassed(uint64_t completedFence);

    bool IsEmpty();

    // When memory is short, or the device goes. Returns whether there was anything to free.
    bool FreeAllPassed(uint64_t completedFence);

private:
    bool FreeIf(auto isDue);

    std::mutex mutex_;
    std::list<AllocationState> waiting_;
    uint64_t bytes_ = 0;
};

}  // namespace CORE
