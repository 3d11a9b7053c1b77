// Released memory that the GPU may still use, or that may soon serve again.
#pragma once

#include "driver/adapter/object_tracker.h"
#include "driver/common/pooled.h"
#include "driver/common/spin_lock.h"
#include "driver/core/memory/gpu_allocation.h"

#include <algorithm>
#include <array>
#include <atomic>

namespace CORE {

// Where memory stays after its release. Each allocation has its own from the start, so that releasing needs no heap.
struct DeferredMemory : RingPlace, Pooled<DeferredMemory> {
    AllocationState memory;
    uint64_t dueFence = 0;
    TrackedObject tracked;  // stands for the allocation, which may move
};

// Failed creations release memory on any thread.
class DeferredReleases {
public:
    static constexpr uint64_t kBudget = 100 << 20;

    // Takes memory over that has to stay, or that fits into the budget. `batch` is the one being written.
    bool Add(AllocationState& memory, uint64_t batch, bool hasToStay);

    // Deferred memory with the same layout that the GPU has passed. Returns whether there was any.
    bool TakeLike(const SurfaceLayout& layout, uint64_t completedFence, AllocationState& memory);

    // Memory that may serve again stays for some batches more. When much becomes due at once, such as all shaders of a
    // level, some goes after each submission, or the next draw would wait for all of it. And each allocation has more
    // freed than it adds, so that nothing piles up when every frame has memory of its own.
    void FreeAfterSubmission(uint64_t completedFence) {
        constexpr uint32_t kLeastAtOnce = 32, kSubmissionsForAll = 64;
        if (IsAnyDue(completedFence)) FreeDue(completedFence, std::max(kLeastAtOnce, count_ / kSubmissionsForAll));
    }
    void FreeForAllocations(uint64_t completedFence, uint32_t allocations) {
        constexpr uint32_t kForEach = 2;
        if (IsAnyDue(completedFence)) FreeDue(completedFence, kForEach * allocations);
    }

    bool IsEmpty() const { return count_ == 0; }
    bool HoldMuch();

    // When memory is short, or the device goes. Returns how many bytes there were to free.
    uint64_t FreeAllPassed(uint64_t completedFence);

private:
    static constexpr uint32_t kKindBits = 5, kKinds = 1 << kKindBits;

    RingPlace& PlaceFor(const LayoutRequest& request);
    void Leave(DeferredMemory& deferred);
    bool IsAnyDue(uint64_t completedFence) const { return completedFence >= nextDue_; }
    void FreeDue(uint64_t completedFence, uint32_t count);

    SpinLock lock_;
    // By size, in the order of their release, and so of their due fences. What won't serve again has the last ring.
    std::array<RingPlace, kKinds + 1> deferred_;
    std::atomic<uint64_t> nextDue_ = UINT64_MAX;  // changes under the lock, but a flush looks here first
    std::atomic<uint32_t> count_ = 0;
    uint64_t bytes_ = 0;
};

}  // namespace CORE
