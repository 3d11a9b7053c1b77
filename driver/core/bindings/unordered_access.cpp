#include "driver/core/bindings/unordered_access.h"

#include "driver/core/bindings/set_functions.h"
#include "driver/core/cmdbuf/compute_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/views/surface_states.h"

namespace CORE {

void PrepareToWrite(Device& device, const View& view, StateGroup group) {
    Resource& resource = *ResourceFrom(view.hResource);
    PrepareResourceForUse(device, resource);
    resource.boundMask |= AllOf(group);
    resource.onlyTexel.reset();
}

void PrepareUav(Device& device, const View& view, StateGroup group) {
    SettleMemory(device, *ResourceFrom(view.hResource));
    PrepareToWrite(device, view, group);
}

SurfaceState UavSurface(Device& device, UnorderedAccessView& view) {
    SurfaceState state = RelocateView(device, view);
    state.Set<surface::kAuxiliaryMode>(AuxiliaryMode::None);
    if (!device.draws.overlapsWrites) FlushWrites(device, *view.memory);
    view.memory->isInWriteCaches = true;  // again, as soon as it is used
    return state;
}

void SetHiddenCounters(Device& device, std::span<const D3D11DDI_HUNORDEREDACCESSVIEW> views,
                       std::span<const UINT> counts) {
    for (size_t i = 0; i < std::min(views.size(), counts.size()); ++i) {
        auto* const view = ViewFrom<UnorderedAccessView>(views[i]);
        if (!view || !view->counter || counts[i] == kKeepHiddenCounter) continue;
        if (Failed(EnsureSpace(device, {.commands = 2 * kBarrierBytes}))) return;
        EmitBarrier(device, Barrier::DataCacheFlush);  // earlier work may still count
        EmitImmediateWrite(device, view->counter, 0, counts[i]);
    }
}

void BindComputeUavs(Device& device, uint32_t tableIndex, std::span<const D3D11DDI_HUNORDEREDACCESSVIEW> views) {
    for (const auto handle : views)
        if (const View* const view = LivingView<UnorderedAccessView>(handle))
            PrepareUav(device, *view, StateGroup::CsUavs);
    if (!BeginComputeCall(device, SurfacesNeed(views.size()))) return;
    for (uint32_t i = 0; i < views.size(); ++i) {
        UnorderedAccessView* const view = LivingView<UnorderedAccessView>(views[i]);
        SetTableEntry(device, Stage::Compute, tableIndex + i,
                      view ? AllocSurfaceState(device, UavSurface(device, *view)) : kNullSurface);
    }
}

// --- the compute stage -----------------------------------------------------------------------------------------------

namespace {

using Views = std::span<const D3D11DDI_HUNORDEREDACCESSVIEW>;

void SetUavs(Device& device, uint32_t firstSlot, Views views) {
    BindComputeUavs(device, kFirstUavIndex + firstSlot, views);
}

// The runtime gives counts with every call, mostly for views that have none.
bool SetsCounters(Views views, const UINT* counts) {
    if (!counts) return false;
    for (size_t i = 0; i < views.size(); ++i) {
        const auto* const view = ViewFrom<UnorderedAccessView>(views[i]);
        if (view && view->counter && counts[i] != kKeepHiddenCounter) return true;
    }
    return false;
}

}  // namespace

void DDI_CALL CsSetUnorderedAccessViews(D3D10DDI_HDEVICE hDevice, UINT startSlot, UINT count,
                                        const D3D11DDI_HUNORDEREDACCESSVIEW* phViews, const UINT* pInitialCounts) {
    Device& device = DeviceFrom(hDevice);
    const Views views = WithinSlots(startSlot, count, phViews, kUavSlots);
    if (SetsCounters(views, pInitialCounts))
        RecordOrRun<SetHiddenCounters, CallKind::Work>(device, views, std::span(pInitialCounts, views.size()));
    if (RecordedBindings* const now = RecordForDispatch<SetUavs>(device, startSlot, views))
        NoteBound(now->written, startSlot, views);
}

}  // namespace CORE
