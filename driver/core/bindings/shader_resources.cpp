// Textures and buffers that shaders read through views.
#include "driver/core/bindings/bindings.h"
#include "driver/core/bindings/set_functions.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/formats/format_table.h"
#include "driver/core/resources/surfaces/surface_state_template.h"
#include "driver/core/resources/views/surface_states.h"
#include "driver/core/shaders/stages/bound_compute.h"
#include "driver/core/shaders/stages/known_bindings.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

using Views = std::span<const D3D10DDI_HSHADERRESOURCEVIEW>;

// What is owed to the resources may be drawn, so it comes before anything is bound.
void PrepareToRead(Device& device, Views views, StateMask group) {
    for (const auto handle : views) {
        auto* const view = LivingView<ShaderResourceView>(handle);
        if (!view) continue;
        Resource& resource = *ResourceFrom(view->hResource);
        SettleForSampling(device, resource, *view);
        // Bits are added and not assigned, because the resource may be bound in other groups as
        // well.
        resource.boundMask |= group;
    }
}

uint32_t PutSurfaceState(Device& device, ShaderResourceView& view, const SurfaceState& state) {
    // With the address zeroed, the next PutPlainSurfaceState sees a different one, writes address
    // and minimum LOD afresh, and doesn't hand out an older surface.
    view.surfaceAddress = 0;  // the state may say more than that of a plain one
    FlushWrites(device, *view.memory);
    TrackSurfaceFormatChange(device, *ResourceFrom(view.hResource), state.Format());
    return AllocSurfaceState(device, state);
}

// Most resources are textures that nobody writes. Reading them takes a surface state and nothing else: no clear or copy
// can wait for them, no surface lies beside them, and what was written is in their memory.
[[gnu::always_inline]] inline bool IsPlain(const Resource& resource, const View& view) {
    const bool hasMore = resource.MayHaveWaitingWork() | bool(resource.depth) | bool(resource.auxRecord);  // one test
    // PutPlainSurfaceState writes a minimum LOD of 0, so a resource with another one can't go that
    // way. Memory still in write caches can't either, because that way has no flush.
    return !hasMore && &resource == view.cachedResource && !view.memory->isInWriteCaches &&
           resource.surfaceState.Get<surface::kMinimumLod>() == 0;
}

// The one that the batch has already, if a view was bound before.
[[gnu::always_inline]] inline uint32_t PutPlainSurfaceState(Device& device, ShaderResourceView& view,
                                                            Resource& resource) {
    GpuAllocation& memory = *view.memory;
    // The batch has to reference the memory even if the surface state below is used again.
    ReferenceAllocation(device, memory, false);
    TrackSurfaceFormatChange(device, resource, view.surfaceState.Format());
    const GpuAddress address = AddressOf(memory, resource.currentOffset + view.offset);
    const uint32_t place = device.bindings.surfacePlace;
    // There are three cases. If the address has moved, say because currentOffset went from 0 to
    // 4096, the state is corrected and allocated again. If address and place are both unchanged,
    // the surface from last time is returned. If only the place differs, the same state is
    // allocated anew, since the old offset belongs to the former place.
    if (view.surfaceAddress != address) [[unlikely]] {
        view.surfaceState.SetAddress(address);
        view.surfaceState.Set<surface::kMinimumLod>(0);
        view.surfaceAddress = address;
    } else if (view.surfacePlace == place) {
        return view.surface;
    }
    view.surfacePlace = place;
    return view.surface = AllocSurfaceState(device, view.surfaceState);
}

// False when there is more to do for it. The caller has made room, and looks after the table.
template <Stage stage>
[[gnu::always_inline]] inline bool BindPlain(Device& device, uint32_t slot, D3D10DDI_HSHADERRESOURCEVIEW handle) {
    // Without a living view the entry becomes 0, as it does in BindAny.
    uint32_t surface = 0;
    if (auto* const view = LivingView<ShaderResourceView>(handle)) {
        Resource& resource = *ResourceFrom(view->hResource);
        // This comes before anything is changed for the slot, so BindAny can start over with the
        // same view.
        if (!IsPlain(resource, *view)) return false;
        resource.boundMask |= AllOf(TraitsOf(stage).resources);
        surface = PutPlainSurfaceState(device, *view, resource);
    }
    BindingTable& table = device.bindings.At(stage).table;
    // A plain view bound again to its slot usually gives the same offset, and then the table isn't
    // touched.
    if (table[kFirstResourceIndex + slot] != surface) table.Set(kFirstResourceIndex + slot, surface);
    return true;
}

// Takes over from the first view that isn't plain and handles all that follow, plain or not. The
// order matters: preparing may draw and use up room, so room is asked for only afterwards, and
// surface states are allocated only once there is some. If MakeRoomToBind says no, the table is
// left alone and the group isn't marked as sent.
template <Stage stage>
[[gnu::noinline]] void BindAny(Device& device, uint32_t firstSlot, Views views) {
    constexpr StateGroup group = TraitsOf(stage).resources;
    PrepareToRead(device, views, AllOf(group));
    if (!MakeRoomToBind(device, group, SurfacesNeed(views.size()))) return;
    for (uint32_t i = 0; i < views.size(); ++i) {
        auto* const view = LivingView<ShaderResourceView>(views[i]);
        SetTableEntry(device, stage, kFirstResourceIndex + firstSlot + i,
                      view ? PutSurfaceState(device, *view, RelocateView(device, *view, false)) : 0);
    }
    device.marks.Sent(group);
}

template <Stage stage>
void SetShaderResources(Device& device, uint32_t firstSlot, Views views) {
    constexpr StateGroup group = TraitsOf(stage).resources;
    // LeaveToDraw is asked first, so that no room is made for a binding that the next draw sends
    // anyway.
    if (LeaveToDraw(device, group) || !MakeRoomToBind(device, group, SurfacesNeed(views.size()))) return;
    uint32_t bound = 0;
    while (bound < views.size() && BindPlain<stage>(device, firstSlot + bound, views[bound])) ++bound;
    // BindPlain sets entries without noting the table, so that is done once here for all of them.
    // It can't wait until after BindAny, which may give up early.
    NoteTable(device, stage);
    // If the third of eight views isn't plain, bound is 2, and BindAny gets the last six,
    // beginning at firstSlot + 2.
    if (bound < views.size()) return BindAny<stage>(device, firstSlot + bound, views.subspan(bound));
    device.marks.Sent(group);
}

// Samplers compare nothing but depth, whatever an application binds. What is too small for it, or in blocks, has to
// stay as it is.
bool IsReadAsDepth(const ShaderResourceView* view) {
    // R32_FLOAT is left alone, and so are formats that have depth already. Of the others an
    // element needs at least 4 bytes: R32_UINT passes, R16_FLOAT with its 2 doesn't. Compressed
    // blocks may be large enough, so they are ruled out separately.
    if (!view || view->format == DXGI_FORMAT_R32_FLOAT) return false;
    const FormatInfo& format = FormatOf(view->format);
    return !format.hasDepth && format.elementBytes >= sizeof(float) && !format.IsBlockCompressed();
}

// Goes over slots that have just been bound, and replaces the entries of those that the program
// compares with a second surface state, in a depth format. The view's own format isn't changed.
void BindAsDepth(Device& device, Stage stage, uint32_t firstSlot, Views views) {
    const StateGroup group = TraitsOf(stage).resources;
    const ViewSlots& compared = device.bindings.At(stage).comparedViews;
    for (uint32_t slot = firstSlot; slot < firstSlot + views.size(); ++slot) {
        auto* const view = LivingView<ShaderResourceView>(views[slot - firstSlot]);
        // One bit for each slot, in words of 32: slot 37 is bit 5 of word 1.
        if (!(compared[slot / 32] >> slot % 32 & 1) || !IsReadAsDepth(view)) continue;
        // Settling may put work into the batch, so room is made after it, for one surface at a
        // time. When the group is left to the draw, that covers all its slots, so the rest of the
        // loop can be dropped.
        if (LeaveToDraw(device, group) || Failed(SettleMemory(device, *ResourceFrom(view->hResource))) ||
            !MakeRoomToBind(device, group, SurfacesNeed(1)))
            return;
        SurfaceState state = RelocateView(device, *view, false);
        SetSurfaceFormat(device, state, SurfaceFormat::R24_UNORM_X8);
        state.Set<surface::kAuxiliaryMode>(AuxiliaryMode::None);
        SetTableEntry(device, stage, kFirstResourceIndex + slot, PutSurfaceState(device, *view, state));
    }
}

// Once the views are bound.
[[gnu::noinline]] void ShowViews(Device& device, Stage stage, uint32_t firstSlot, Views views) {
    StageBindings& bindings = device.bindings.At(stage);
    const bool compares = bindings.comparedViews != ViewSlots();
    if (compares) BindAsDepth(device, stage, firstSlot, views);
    if (bindings.known) NoteViews(device, stage, firstSlot, views);
    // Worked out anew each time. Once the stage neither compares views nor has known bindings, the
    // entry points stop coming here.
    bindings.watchesViews = compares || bindings.known;
}

// No view counts as no integers, so emptying a slot clears its bit in NoteIntegers.
bool HasIntegers(const ShaderResourceView* view) {
    const ChannelType type = view ? FormatOf(view->format).type : ChannelType::None;
    return type == ChannelType::Uint || type == ChannelType::Sint;
}

void NoteIntegers(Device& device, uint32_t firstSlot, Views views) {
    std::bitset<kResourceSlots>& integers = device.compute.integers;
    const bool hadAny = integers.any();
    for (size_t i = 0; i < views.size(); ++i)
        integers.set(firstSlot + i, HasIntegers(LivingView<ShaderResourceView>(views[i])));
    // WriteComputeSamplers only asks whether there are any integer views at all. A second one
    // beside the first changes nothing, so the table is written again only when the first comes or
    // the last goes.
    if (integers.any() != hadAny) WriteComputeSamplers(device);
}

// Compute doesn't pass through ShowViews, so its known views are noted here. Both notes are made
// even if SetShaderResources returned early.
void SetComputeResources(Device& device, uint32_t firstSlot, Views views) {
    SetShaderResources<Stage::Compute>(device, firstSlot, views);
    if (device.info.Has(adapter_info::kNearestIntegerSamples)) NoteIntegers(device, firstSlot, views);
    if (device.bindings.At(Stage::Compute).known) NoteViews(device, Stage::Compute, firstSlot, views);
}

}  // namespace

#define SET_SHADER_RESOURCES(prefix, stage)                                                        \
    void DDI_CALL prefix##SetShaderResources(D3D10DDI_HDEVICE hDevice, UINT startSlot, UINT count, \
                                             const D3D10DDI_HSHADERRESOURCEVIEW* phViews) {        \
        Device& device = DeviceFrom(hDevice);                                                      \
        const Views views = WithinSlots(startSlot, count, phViews, kResourceSlots);                \
        SetShaderResources<stage>(device, startSlot, views);                                       \
        if (device.bindings.At(stage).watchesViews) [[unlikely]]                                   \
            ShowViews(device, stage, startSlot, views);                                            \
    }
GRAPHICS_STAGES(SET_SHADER_RESOURCES)

void DDI_CALL CsSetShaderResources(D3D10DDI_HDEVICE hDevice, UINT startSlot, UINT count,
                                   const D3D10DDI_HSHADERRESOURCEVIEW* phViews) {
    // Cut to the existing slots once, so that binding and noting see the same range.
    const Views views = WithinSlots(startSlot, count, phViews, kResourceSlots);
    if (RecordedBindings* const now = RecordForDispatch<SetComputeResources>(DeviceFrom(hDevice), startSlot, views))
        NoteBound(now->read, startSlot, views);
}

// --- read after write ------------------------------------------------------------------------------------------------

namespace {

// A null resource is ignored. What waits for the resource is carried out first, since it may write
// too, and then each allocation is flushed. Room is asked for in every round, because the number
// of allocations varies.
void EndWrites(Device& device, D3D10DDI_HRESOURCE hResource) {
    Resource* const resource = ResourceFrom(hResource);
    if (!resource) return;
    PrepareResourceForUse(device, *resource);
    for (GpuAllocation& memory : resource->Allocations()) {
        if (Failed(EnsureSpace(device, {.commands = 2 * kBarrierBytes}))) return;
        FlushWrites(device, memory);
    }
}

}  // namespace

void DDI_CALL ResourceReadAfterWriteHazard(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource) {
    RecordOrRun<EndWrites>(DeviceFrom(hDevice), hResource);
}

// The view isn't looked at: the whole resource is flushed, as for the hazard above.
void DDI_CALL ShaderResourceViewReadAfterWriteHazard(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADERRESOURCEVIEW,
                                                     D3D10DDI_HRESOURCE hResource) {
    RecordOrRun<EndWrites>(DeviceFrom(hDevice), hResource);
}

}  // namespace CORE
