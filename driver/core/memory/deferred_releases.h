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

    // Empties the allocation, unless that would exceed the budget. Memory of the batch being written always waits.
    bool Add(GpuAllocation& allocation, bool isInBatch);

    // Waiting memory of the same layout that the GPU has passed.
    GpuAllocation TakeLike(const SurfaceLayout& layout, uint64_t completedFence);

    void FreePassed(uint64_t completedFence);

private:
    std::mutex mutex_;
    std::list<GpuAllocation> waiting_;
    uint64_t bytes_ = 0;
};

}  // namespace CORE
