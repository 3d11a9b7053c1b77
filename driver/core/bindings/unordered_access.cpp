/*
 * Binds views that shaders write through, and sets the hidden counters that some of them have. For
 * the compute stage, counters are written first, then each resource is settled and prepared, and
 * only then are surface states allocated and put into the table. The memory behind each slot is
 * kept in computeUavs. PrepareToWrite, PrepareUav and UavSurface are separate steps, so that other
 * callers can prepare all their views before they ask for room.
 */
#include "driver/core/bindings/unordered_access.h"

#include "driver/core/bindings/set_functions.h"
#include "driver/core/cmdbuf/compute_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/views/surface_states.h"

namespace CORE {

using Uavs = std::span<const D3D11DDI_HUNORDEREDACCESSVIEW>;

void PrepareToWrite(Device& device, const View& view, StateGroup group) {
    Resource& resource = *ResourceFrom(view.hResource);
    PrepareResourceForUse(device, resource);
    resource.boundMask |= AllOf(group);
    // The contents are about to change, so nothing remembered about them may stay.
    resource.onlyTexel.reset();
}

void PrepareUav(Device& device, const View& view, StateGroup group) {
    SettleMemory(device, *ResourceFrom(view.hResource));
    PrepareToWrite(device, view, group);
}

// Memory that the batch hasn't used yet is in no cache. The new value of a hidden counter may still be on its way.
SurfaceState UavSurface(Device& device, UnorderedAccessView& view) {
    RefreshView(device, view);
    // Asked before RelocateView, which may itself bring the memory into the batch and so change
    // the answer.
    const bool mayBeInCaches = view.counter || IsInBatch(device, *view.memory);
    SurfaceState state = RelocateView(device, view);
    state.Set<surface::kAuxiliaryMode>(AuxiliaryMode::None);
    if (mayBeInCaches && !device.draws.overlapsWrites) FlushWrites(device, *view.memory);
    // Set after the flush, so that it stands for the writes to come. While it is set, IsPlain
    // refuses the memory, and reading it takes the way that flushes.
    view.memory->isInWriteCaches = true;  // again, as soon as it is used
    return state;
}

// --- hidden counters -------------------------------------------------------------------------------------------------

namespace {

void WriteCounters(Device& device, Uavs views, std::span<const UINT> counts) {
    for (size_t i = 0; i < views.size(); ++i) {
        auto* const view = ViewFrom<UnorderedAccessView>(views[i]);
        // counts runs parallel to views, so skipped views still use up their index.
        if (!view || !view->counter || counts[i] == kKeepHiddenCounter) continue;
        const auto begin = [&] { return EnsureSpace(device, {.commands = 2 * kBarrierBytes}); };
        if (Failed(begin()) && Failed(begin())) return;  // a batch that is refused now leaves an empty one
        NoteStart(device, view->counter, counts[i]);
        EmitBarrier(device, Barrier::DataCacheFlush);  // earlier work may still count
        EmitImmediateWrite(device, view->counter.memory, 0, counts[i]);
    }
}

// The runtime gives counts with every call, mostly for views that have none.
bool SetsCounters(Uavs views, const UINT* counts) {
    // Looks before anything is recorded, so that a call without a counter to set adds no work. It
    // skips the same views as WriteCounters.
    if (!counts) return false;
    for (size_t i = 0; i < views.size(); ++i) {
        const auto* const view = ViewFrom<UnorderedAccessView>(views[i]);
        if (view && view->counter && counts[i] != kKeepHiddenCounter) return true;
    }
    return false;
}

}  // namespace

void SetHiddenCounters(Device& device, Uavs views, const UINT* counts) {
    if (SetsCounters(views, counts))
        RecordOrRun<WriteCounters, CallKind::Work>(device, views, std::span(counts, views.size()));
}

// --- the compute stage -----------------------------------------------------------------------------------------------

void BindComputeUavs(Device& device, uint32_t tableIndex, Uavs views) {
    // All views are prepared before room is made, because work that waits for one of them may use
    // the room up.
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

namespace {

void SetUavs(Device& device, uint32_t firstSlot, Uavs views) {
    BindComputeUavs(device, kFirstUavIndex + firstSlot, views);
    for (uint32_t i = 0; i < views.size(); ++i) {
        const View* const view = LivingView<UnorderedAccessView>(views[i]);
        // An empty slot is set to null, so that memory bound there earlier isn't kept.
        device.bindings.computeUavs.Set(firstSlot + i, view ? view->memory : nullptr);
    }
}

}  // namespace

void DDI_CALL CsSetUnorderedAccessViews(D3D10DDI_HDEVICE hDevice, UINT startSlot, UINT count,
                                        const D3D11DDI_HUNORDEREDACCESSVIEW* phViews, const UINT* pInitialCounts) {
    Device& device = DeviceFrom(hDevice);
    const Uavs views = WithinSlots(startSlot, count, phViews, kUavSlots);
    // The counters go ahead of the views, so they have their new values before any dispatch that
    // uses this binding.
    SetHiddenCounters(device, views, pInitialCounts);
    if (RecordedBindings* const now = RecordForDispatch<SetUavs>(device, startSlot, views))
        NoteBound(now->written, startSlot, views);
}

}  // namespace CORE
