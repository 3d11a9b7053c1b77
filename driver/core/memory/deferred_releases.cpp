#include "driver/core/memory/deferred_releases.h"

#include <algorithm>
#include <cstring>

namespace CORE {
namespace {

// A frame has several batches, and what it discards is wanted again in the next one.
constexpr uint64_t kBatchesKept = 32;

bool IsLike(const AllocationState& memory, const SurfaceLayout& layout) {
    return !memory.belongsToResource && memory.layout->mainSize == layout.mainSize &&
           std::memcmp(memory.layout, &layout, sizeof layout) == 0;
}

}  // namespace

bool DeferredReleases::Add(AllocationState& memory, bool hasToWait) {
    const std::scoped_lock lock(mutex_);
    if (bytes_ + memory.surfaceSize > kBudget && !hasToWait) return false;
    waiting_.push_back(memory);
    bytes_ += memory.surfaceSize;
    memory = {};
    return true;
}

AllocationState DeferredReleases::TakeLike(const SurfaceLayout& layout, uint64_t completedFence) {
    const std::scoped_lock lock(mutex_);
    const auto found = std::ranges::find_if(waiting_, [&](const AllocationState& memory) {
        return memory.lastUseFence <= completedFence && IsLike(memory, layout);
    });
    if (found == waiting_.end()) return {};
    const AllocationState memory = *found;
    waiting_.erase(found);
    bytes_ -= memory.surfaceSize;
    return memory;
}

// The kernel driver is called without the lock.
bool DeferredReleases::FreeIf(auto isDue) {
    std::list<AllocationState> due;
    {
        const std::scoped_lock lock(mutex_);
        for (auto memory = waiting_.begin(); memory != waiting_.end();) {
            const auto next = std::next(memory);
            if (isDue(*memory)) {
                bytes_ -= memory->surfaceSize;
                due.splice(due.end(), waiting_, memory);
            }
            memory = next;
        }
    }
    for (AllocationState& memory : due) FreeMemory(memory);
    return !due.empty();
}

bool DeferredReleases::IsEmpty() {
    const std::scoped_lock lock(mutex_);
    return waiting_.empty();
}

void DeferredReleases::FreePassed(uint64_t completedFence) {
    FreeIf([&](const AllocationState& memory) {
        return memory.lastUseFence + (memory.belongsToResource ? 0 : kBatchesKept) <= completedFence;
    });
}

bool DeferredReleases::FreeAllPassed(uint64_t completedFence) {
    return FreeIf([&](const AllocationState& memory) { return memory.lastUseFence <= completedFence; });
}

}  // namespace CORE
