/*
 * Carries out the clear or copy that a resource is still waiting for. Both functions let recorded
 * calls go first, then mark the work as busy, switch predication off and take the work out of its
 * holder before they run it. With predication on, a predicate set since could drop work that was
 * called for before it.
 */
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/passes/clears/target_clear.h"
#include "driver/core/queries/predication.h"
#include "driver/core/resources/pending_work.h"

#include <utility>

namespace CORE {
namespace {

// What is carried out prepares its resources in turn, which must not begin it again.
class ScopedBusy {
public:
    explicit ScopedBusy(bool& busy) : busy_(busy) { busy_ = true; }
    ~ScopedBusy() { busy_ = false; }
    ScopedBusy(const ScopedBusy&) = delete;
    ScopedBusy& operator=(const ScopedBusy&) = delete;

private:
    bool& busy_;
};

// Recorded calls come first, and may have it carried out themselves.
template <class Pending>
bool IsDue(Device& device, const Pending* pending) {
    if (!pending || !pending->IsWaiting()) return false;
    ReplayRecordedCalls(device);
    return pending->IsWaiting();
}

}  // namespace

void ResolvePendingClear(Device& device, Resource& resource) {
    PendingClear* const pending = resource.pendingClear.get();
    if (!IsDue(device, pending)) return;

    const ScopedBusy busy(pending->busy);
    const ScopedPredicationOff predicationOff(device);
    auto clear = std::exchange(pending->clear, {});
    if (auto* const target = std::get_if<TargetClear>(&clear)) ClearTarget(device, target->view, target->color);
}

void ResolvePendingCopy(Device& device, Resource& resource) {
    // A reference of its own, since replayed calls or the reset below may drop the resource's,
    // while the busy flag is still written at the end.
    const std::shared_ptr<PendingCopy> pending = resource.pendingCopy;
    if (!IsDue(device, pending.get())) return;

    const ScopedBusy busy(pending->busy);
    const ScopedPredicationOff predicationOff(device);
    std::exchange(pending->copy, {})(device);
    resource.pendingCopy.reset();
    pending->destroyed.clear();
}

}  // namespace CORE
