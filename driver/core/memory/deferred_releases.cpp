#include "driver/core/memory/deferred_releases.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace CORE {
namespace {

// A frame has several batches, and what it discards is wanted again in the next one.
constexpr uint64_t kBatchesKept = 32;

WaitingMemory& First(RingPlace& ring) {
    return static_cast<WaitingMemory&>(*ring.next);
}

// The kernel driver is called without the lock.
bool FreeAll(RingPlace& ring) {
    if (ring.IsAlone()) return false;
    while (!ring.IsAlone()) {
        AllocationState memory = First(ring).memory;
        First(ring).Leave();
        FreeMemory(memory);
    }
    return true;
}

}  // namespace

// The library lays equal requests out alike.
RingPlace& DeferredReleases::PlaceFor(const LayoutRequest& request) {
    constexpr uint32_t kUnit = 256;
    return waiting_[(static_cast<uint32_t>(request.width) / kUnit * 5 + static_cast<uint32_t>(request.usage)) % kKinds];
}

bool DeferredReleases::Add(AllocationState& memory, uint64_t batch, bool hasToWait) {
    WaitingMemory* const place = memory.waitingPlace;
    if (!place) return false;
    const std::scoped_lock lock(mutex_);
    const bool mayServe = !memory.belongsToResource && bytes_ + memory.surfaceSize <= kBudget;
    if (!mayServe && !hasToWait) return false;
    place->dueFence = batch + (mayServe ? kBatchesKept : 0);
    place->EnterBefore(mayServe ? PlaceFor(memory.layout->request) : waiting_[kKinds]);
    nextDue_ = std::min<uint64_t>(nextDue_, place->dueFence);
    bytes_ += memory.surfaceSize;
    place->memory = std::exchange(memory, {});
    return true;
}

AllocationState DeferredReleases::TakeLike(const SurfaceLayout& layout, uint64_t completedFence) {
    const std::scoped_lock lock(mutex_);
    RingPlace& ring = PlaceFor(layout.request);
    for (RingPlace* place = ring.next; place != &ring; place = place->next) {
        WaitingMemory& waiting = static_cast<WaitingMemory&>(*place);
        if (std::memcmp(&waiting.memory.layout->request, &layout.request, sizeof layout.request) != 0) continue;
        if (waiting.memory.lastUseFence > completedFence) return {};  // what came later is still busier
        waiting.Leave();
        bytes_ -= waiting.memory.surfaceSize;
        return waiting.memory;
    }
    return {};
}

bool DeferredReleases::IsEmpty() {
    const std::scoped_lock lock(mutex_);
    return std::ranges::all_of(waiting_, &RingPlace::IsAlone);
}

void DeferredReleases::FreePassed(uint64_t completedFence) {
    if (completedFence < nextDue_) return;
    RingPlace due;
    {
        const std::scoped_lock lock(mutex_);
        nextDue_ = UINT64_MAX;
        for (RingPlace& ring : waiting_) {
            for (; !ring.IsAlone() && First(ring).dueFence <= completedFence; First(ring).EnterBefore(due))
                bytes_ -= First(ring).memory.surfaceSize;
            if (!ring.IsAlone()) nextDue_ = std::min<uint64_t>(nextDue_, First(ring).dueFence);
        }
    }
    FreeAll(due);
}

bool DeferredReleases::FreeAllPassed(uint64_t completedFence) {
    RingPlace due;
    {
        const std::scoped_lock lock(mutex_);
        for (RingPlace& ring : waiting_) {
            for (RingPlace* place = ring.next; place != &ring;) {
                WaitingMemory& waiting = static_cast<WaitingMemory&>(*place);
                place = place->next;
                if (waiting.memory.lastUseFence > completedFence) continue;
                bytes_ -= waiting.memory.surfaceSize;
                waiting.EnterBefore(due);
            }
        }
    }
    return FreeAll(due);
}

}  // namespace CORE
