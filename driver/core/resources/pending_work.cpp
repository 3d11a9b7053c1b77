#include "driver/core/resources/pending_work.h"

#include "driver/core/blt/target_clear.h"
#include "driver/core/queries/predication.h"

namespace CORE {

void PrepareResourceForUse(Device& device, Resource& resource, bool) {
    ResolvePendingClear(device, resource);
}

void ResolvePendingClear(Device& device, Resource& resource) {
    PendingClear* const pending = resource.pendingClear.get();
    if (!pending || !pending->IsWaiting()) return;

    // The clear prepares its resource in turn, which must not come back here.
    pending->busy = true;
    const ScopedPredicationOff predicationOff(device);
    auto clear = std::exchange(pending->clear, {});
    if (auto* const target = std::get_if<TargetClear>(&clear)) ClearTarget(device, target->view, target->color);
    pending->busy = false;
}

}  // namespace CORE
