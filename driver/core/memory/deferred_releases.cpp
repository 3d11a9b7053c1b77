#include "driver/core/memory/deferred_releases.h"

#include <algorithm>
#include <cstring>
#include <mutex>

namespace CORE {
namespace {

// A frame has several batches, and what it discards is wanted again in the next one.
constexpr uint64_t kBatchesKept = 32;

DeferredMemory& First(RingPlace& ring) {
    return static_cast<DeferredMemory&>(*ring.next);
}

// The kernel driver is called without the lock.
uint64_t FreeAll(RingPlace& ring) {
    uint64_t bytes = 0;
    while (!ring.IsAlone()) {
        AllocationState memory = First(ring).memory;
        bytes += memory.allocationSize;
        First(ring).Leave();
        FreeMemory(memory);
    }
    return bytes;
}

}  // namespace

// The library lays equal requests out alike.
RingPlace& DeferredReleases::PlaceFor(const LayoutRequest& request) {
    constexpr uint32_t kSpread = 0x9E39'E379;  // twice the golden ratio: buffers have whole pages, textures few texels
    const uint32_t key = static_cast<uint32_t>(request.width) + static_cast<uint32_t>(request.usage);
    return deferred_[key * kSpread >> (32 - kKindBits)];
}

// Whoever takes it from its ring accounts for it.
void DeferredReleases::Leave(DeferredMemory& deferred) {
    deferred.Leave();
    bytes_ -= deferred.memory.surfaceSize;
    --count_;
}

bool DeferredReleases::Add(AllocationState& memory, uint64_t batch, bool hasToStay) {
    DeferredMemory* const place = memory.deferredPlace;
    if (!place || (memory.belongsToResource && !hasToStay)) return false;
    const std::scoped_lock lock(lock_);
    const bool mayStay = !memory.belongsToResource && bytes_ + memory.surfaceSize <= kBudget;
    if (!mayStay && !hasToStay) return false;
    const bool mayServe = mayStay && memory.changesHands;
    place->dueFence = batch + (mayServe ? kBatchesKept : 0);
    place->EnterBefore(mayServe ? PlaceFor(memory.layout->request) : deferred_[kKinds]);
    nextDue_ = std::min<uint64_t>(nextDue_, place->dueFence);
    bytes_ += memory.surfaceSize;
    ++count_;
    place->memory = memory;
    memory = {};
    return true;
}

bool DeferredReleases::HoldMuch() {
    const std::scoped_lock lock(lock_);
    return bytes_ > kBudget / 2;
}

bool DeferredReleases::TakeLike(const SurfaceLayout& layout, uint64_t completedFence, AllocationState& memory) {
    constexpr uint32_t kMostLooks = 64;  // a ring may hold thousands of another kind
    const std::scoped_lock lock(lock_);
    RingPlace& ring = PlaceFor(layout.request);
    RingPlace* place = ring.next;
    for (uint32_t look = 0; look < kMostLooks && place != &ring; ++look, place = place->next) {
        DeferredMemory& deferred = static_cast<DeferredMemory&>(*place);
        if (std::memcmp(&deferred.memory.layout->request, &layout.request, sizeof layout.request) != 0) continue;
        if (deferred.memory.lastUseFence > completedFence) return false;  // what came later is still busier
        Leave(deferred);
        memory = deferred.memory;
        return true;
    }
    return false;
}

// As many allocations, or as many bytes as are too much.
void DeferredReleases::FreeDue(uint64_t completedFence, uint32_t count) {
    RingPlace due;
    {
        const std::scoped_lock lock(lock_);
        uint32_t freed = 0;
        const auto isDue = [&](RingPlace& ring) { return !ring.IsAlone() && First(ring).dueFence <= completedFence; };
        nextDue_ = UINT64_MAX;
        for (RingPlace& ring : deferred_) {
            for (; isDue(ring) && (freed < count || bytes_ > kBudget); ++freed) {
                DeferredMemory& deferred = First(ring);
                Leave(deferred);
                deferred.EnterBefore(due);
            }
            if (!ring.IsAlone()) nextDue_ = std::min<uint64_t>(nextDue_, First(ring).dueFence);
        }
    }
    FreeAll(due);
}

uint64_t DeferredReleases::FreeAllPassed(uint64_t completedFence) {
    RingPlace due;
    {
        const std::scoped_lock lock(lock_);
        for (RingPlace& ring : deferred_) {
            for (RingPlace* place = ring.next; place != &ring;) {
                DeferredMemory& deferred = static_cast<DeferredMemory&>(*place);
                place = place->next;
                if (deferred.memory.lastUseFence > completedFence) continue;
                Leave(deferred);
                deferred.EnterBefore(due);
            }
        }
    }
    return FreeAll(due);
}

}  // namespace CORE
