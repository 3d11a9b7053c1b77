/*
 * Decides whether a clear of a whole resource can be put off, and stores it in the resource's
 * pending record until then.
 */
#include "driver/core/passes/clears/deferral.h"

#include "driver/core/cmdbuf/call_recorder.h"

namespace CORE {

bool CanWait(const Device& device, const View& view, const Resource& resource) {
    const bool isRecording = device.recorder && device.recorder->IsRecording();
    const bool isCopied = resource.pendingCopy && resource.pendingCopy->IsWaiting();
    return resource.pendingClear && !resource.pendingClear->busy && !isCopied && view.coversResource &&
           !resource.desc.IsShared() && !device.predicationEnabled && !isRecording;
}

void Defer(Device& device, Resource& resource, decltype(PendingClear::clear) clear) {
    resource.pendingClear->clear = std::move(clear);
    // The resource may be bound already, so the outputs and the groups in its bound mask count as
    // changed.
    device.marks.stateDirty |= MaskOf(StateGroup::Outputs) | resource.boundMask;
}

}  // namespace CORE
