#include "driver/core/passes/clears/waiting_clears.h"

#include "driver/core/device/device.h"

namespace CORE {
namespace {

// Depth may be cleared by one call and stencil by another.
AnyClear Joined(const AnyClear& earlier, AnyClear later) {
    const auto* const before = std::get_if<DepthStencilClear>(&earlier);
    auto* const after = std::get_if<DepthStencilClear>(&later);
    if (!before || !after) return later;
    const DepthStencilValue old = before->value, given = after->value;
    after->value = {.clearsDepth = old.clearsDepth || given.clearsDepth,
                    .clearsStencil = old.clearsStencil || given.clearsStencil,
                    .depth = given.clearsDepth ? given.depth : old.depth,
                    .stencil = given.clearsStencil ? given.stencil : old.stencil};
    return later;
}

}  // namespace

bool CanWait(const Device& device, const View& view, const Resource& resource) {
    return resource.waitingClear && !resource.waitingClear->busy && !IsCopied(resource) && view.coversResource &&
           !resource.desc.IsShared() && !device.predicationEnabled;
}

HRESULT LetWait(Device& device, Resource& resource, const AnyClear& clear) {
    resource.waitingClear->clear.ChangeForGood([&](AnyClear& waiting) { waiting = Joined(waiting, clear); });
    device.marks.stateDirty |= MaskOf(StateGroup::Outputs) | resource.boundMask;
    return S_OK;
}

}  // namespace CORE
