/*
 * Clears of whole resources are put off by noting them in the resource's waitingClear: CanWait
 * decides whether that is possible, and LetWait merges the clear with one that waits there
 * already.
 */
#include "driver/core/passes/clears/waiting_clears.h"

#include "driver/core/device/device.h"

namespace CORE {
namespace {

// Depth may be cleared by one call and stencil by another.
DepthStencilValue Joined(const DepthStencilValue& earlier, const DepthStencilValue& later) {
    return {.clearsDepth = earlier.clearsDepth || later.clearsDepth,
            .clearsStencil = earlier.clearsStencil || later.clearsStencil,
            .depth = later.clearsDepth ? later.depth : earlier.depth,
            .stencil = later.clearsStencil ? later.stencil : earlier.stencil};
}

void Replace(AnyClear& waiting, const AnyClear& clear) {
    auto* const before = std::get_if<DepthStencilClear>(&waiting);
    const auto* const after = std::get_if<DepthStencilClear>(&clear);
    // Depth cleared to 1 and then stencil to 0 become one clear of both through the later view.
    // For other pairs the later clear replaces the earlier.
    if (before && after)
        *before = {after->view, Joined(before->value, after->value)};
    else
        waiting = clear;
}

}  // namespace

bool CanWait(const Device& device, const View& view, const Resource& resource) {
    return resource.waitingClear && !resource.waitingClear->busy && !IsCopied(resource) && view.coversResource &&
           !resource.desc.IsShared() && !device.predicationEnabled;
}

// Uses waitingClear without a test, so CanWait has to have held for this resource.
HRESULT LetWait(Device& device, Resource& resource, const AnyClear& clear) {
    resource.waitingClear->clear.ChangeForGood([&](AnyClear& waiting) { Replace(waiting, clear); });
    device.marks.stateDirty |= MaskOf(StateGroup::Outputs) | resource.boundMask;
    return S_OK;
}

}  // namespace CORE
