// Where drawing ends: render targets, the depth-stencil surfaces, and the unordered-access views that all graphics
// stages see. One call sets them all.
#include "driver/core/bindings/bindings.h"
#include "driver/core/bindings/set_functions.h"
#include "driver/core/bindings/target_states.h"
#include "driver/core/bindings/unordered_access.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/hardware/commands/raster.h"
#include "driver/core/passes/blocks/depth_blocks.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/views/surface_states.h"
#include "driver/core/resources/views/view_surfaces.h"
#include "driver/core/state/pipeline_facts.h"

namespace CORE {
namespace {

using Targets = std::span<RenderTargetView* const>;  // by slot, as far as there are any

constexpr uint32_t kMostSurfaces = kNullTargetIndex + 1 + kTargetSlots + kUavSlots;
// Room is made once for the whole call, so this has to cover the worst case of what the functions
// below write. Who adds a command or a surface there must add it here too.
constexpr SpaceNeed kOutputsNeed{.commands = 2 * kModeBytes + 5 * kBarrierBytes +
                                             SizeOf<DrawingRectangle, DepthBuffer, StencilBuffer, HierDepthBuffer,
                                                    ClearParams, MultisampleState, SamplePositions>,
                                 .surfaces = (kMostSurfaces + 1) * sizeof(SurfaceState)};

// The views of a call, by slot.
struct UavRange {
    std::span<const D3D11DDI_HUNORDEREDACCESSVIEW> views;
    uint32_t firstView;   // slot of the first of them
    uint32_t begin, end;  // slots that the call sets; those without a view are emptied

    // One comparison covers both ends. For a slot below firstView the unsigned difference wraps to
    // a huge number, which is beyond any size.
    UnorderedAccessView* At(uint32_t slot) const {
        return slot - firstView < views.size() ? LivingView<UnorderedAccessView>(views[slot - firstView]) : nullptr;
    }
};

// Joins the slots to update with those that have views. Two views from slot 3 on, with slots 1 to
// 3 to update, give begin 1 and end 5: slots 1 and 2 are emptied, 3 and 4 get views.
UavRange RangeOf(std::span<const D3D11DDI_HUNORDEREDACCESSVIEW> views, uint32_t firstView, uint32_t firstToSet,
                 uint32_t toSet) {
    // To clamp the start first keeps kUavSlots - begin from wrapping, and a huge count from
    // overflowing the sum.
    const uint32_t begin = std::min(firstToSet, kUavSlots);
    const uint32_t end = begin + std::min(toSet, kUavSlots - begin);
    if (views.empty()) return {views, firstView, begin, end};
    const auto lastView = static_cast<uint32_t>(firstView + views.size());
    // An empty range must not be joined with the views. Its start, say 0, would pull the slots
    // ahead of the views into the range, and they would be emptied.
    if (begin == end) return {views, firstView, firstView, lastView};
    return {views, firstView, std::min(begin, firstView), std::max(end, lastView)};
}

// --- surfaces --------------------------------------------------------------------------------------------------------

void SetPixelEntry(Device& device, uint32_t index, const SurfaceState* surface) {
    SetTableEntry(device, Stage::Pixel, index, surface ? AllocSurfaceState(device, *surface) : kNullSurface);
    if constexpr (kFamily == Family::Kin11) device.targetStates.Note(index, surface ? *surface : SurfaceState{});
}

// Goes through every target slot, not just those given, so that targets of an earlier call are
// taken out. Targets in slots 0 and 2 give 5 as the mask of bound ones.
void BindTargets(Device& device, const Targets& targets) {
    uint8_t bound = 0;
    std::array<uint8_t, kTargetSlots> formats{};
    for (uint32_t slot = 0; slot < kTargetSlots; ++slot) {
        RenderTargetView* const view = slot < targets.size() ? targets[slot] : nullptr;
        if (view) {
            RelocateView(device, *view, true);
            const SurfaceState surface = WithoutAlias(device, *view);
            SetPixelEntry(device, kFirstTargetIndex + slot, &surface);
            bound |= 1u << slot;
            formats[slot] = static_cast<uint8_t>(view->format);
        } else if (kFamily == Family::Kin11 || device.bindings.outputs.memory[slot]) {
            // memory still tells what the previous call bound here. If that was nothing, the entry
            // is left as it is, except on Kin11, where empty slots are noted again too.
            SetPixelEntry(device, kFirstTargetIndex + slot, nullptr);
        }
        device.bindings.outputs.memory[slot] = view ? view->memory : nullptr;
    }
    // Set gets the dirty marks along with the value, since other state is derived from these
    // facts.
    device.facts.boundTargets.Set(device.marks.stateDirty, bound);
    device.facts.targetFormats.Set(device.marks.stateDirty, formats);
}

// Draws without a target still need to know how large the depth surface is. As long as there is none, the pixel stage
// finds in its place what the other stages do.
void BindDepthStencil(Device& device, DepthStencilView* view) {
    SetPixelEntry(device, kNullTargetIndex, view ? &view->surfaceState : nullptr);
    // This replaces the null surface that the line before has put there, so the order matters.
    if (!view)
        SetTableEntry(device, Stage::Pixel, kNullTargetIndex,
                      device.bindings.At(Stage::Vertex).table[kNullTargetIndex]);
    // Draws before this one must be through with the old depth surfaces before the commands below
    // replace them.
    EmitBarrier(device, Barrier::DepthStall);
    const DepthStencilSurfaces surfaces = view ? RelocateDepthStencil(device, *view) : DepthStencilSurfaces{};
    // Without a view the surfaces are default ones. The next statement reads the view whenever
    // this is true, so it relies on their address being 0.
    const bool isHierarchical = surfaces.hierarchical.surface.address != 0;
    const ClearParams cleared =
        isHierarchical ? ClearParams{view->cachedResource->depth->marks->clearDepth, true} : ClearParams{};
    // Written without a view as well: default surfaces then take the place of the old ones.
    device.commands.stream.Write(surfaces.depth, surfaces.stencil, surfaces.hierarchical, cleared);
    device.facts.hasDepthStencil.Set(device.marks.stateDirty, view != nullptr, device.facts.makesRectangles);
    // The two places behind the colour targets hold the memory of depth and of stencil, which are
    // separate allocations.
    device.bindings.outputs.memory[kTargetSlots] = view ? view->memory : nullptr;
    device.bindings.outputs.memory[kTargetSlots + 1] = view ? &view->cachedResource->depth->stencil : nullptr;
}

// --- unordered access ------------------------------------------------------------------------------------------------

// Views that the call doesn't update keep theirs.
void SetCounters(Device& device, std::span<const D3D11DDI_HUNORDEREDACCESSVIEW> views, const UINT* counts,
                 uint32_t firstView, uint32_t firstToSet, uint32_t toSet) {
    // The overlap of the views given and the slots to update. Four views from slot 2 on, with
    // slots 4 to 8 to update, give begin 4 and end 6. So the third and fourth view get the third
    // and fourth count, as counts run in step with the views.
    const uint32_t begin = std::max(firstView, firstToSet);
    const uint32_t end = std::min(static_cast<uint32_t>(firstView + views.size()), firstToSet + toSet);
    if (counts && begin < end)
        SetHiddenCounters(device, views.subspan(begin - firstView, end - begin), counts + begin - firstView);
}

// What programs may want to know of a surface without asking the surface state. A buffer has no
// height or depth of its own, so its number of entries becomes the width and the others are 1.
UavParameters ParametersOf(const SurfaceState& surface) {
    const bool isBuffer = SurfaceType(surface.Get<surface::kType>()) == SurfaceType::Buffer;
    return {.tileMode = surface.Get<surface::kTileMode>(),
            .width = isBuffer ? surface.EntryCount() : surface.Get<surface::kWidth>(),
            .height = isBuffer ? 1 : surface.Get<surface::kHeight>(),
            .depth = isBuffer ? 1 : surface.Get<surface::kDepth>(),
            .address = surface.Address()};
}

[[gnu::noinline]] void BindUav(Device& device, uint32_t slot, UnorderedAccessView* view) {
    uint32_t surface = kNullSurface;
    UavMemory& uavs = device.bindings.outputs.uavs;
    // Cleared first, so that a slot without a view is described by zeros and not by what lay there
    // before.
    device.bindings.uavParameters[slot] = {};
    if (view) {
        const SurfaceState state = UavSurface(device, *view);
        surface = AllocSurfaceState(device, state);
        device.bindings.uavParameters[slot] = ParametersOf(state);
    }
    const GpuAllocation* const memory = view ? view->memory : nullptr;
    // True also when the slot is emptied, for then memory is null and differs from the old one. A
    // slot that was empty needs no flush, nor does one that keeps its memory.
    const bool isReplaced = uavs.bound >> slot & 1 && uavs.memory[slot] != memory;
    if (isReplaced)
        EmitBarrier(device, Barrier::DataCacheFlush);  // a target may lie there now, which has another cache
    uavs.Set(slot, memory);
    // The tables of the graphics stages share one surface state, which is why it is allocated once
    // above.
    for (uint32_t stage = 0; stage < kGraphicsStages; ++stage)
        SetTableEntry(device, Stage(stage), kFirstUavIndex + slot, surface);
}

// The runtime may repeat a call without the slots that an earlier one has emptied: then there is nothing in the others.
void BindUavs(Device& device, const UavRange& uavs) {
    const bool isAll = device.marks.refreshActive;
    // Runs over a copy of the bits, since BindUav changes the mask itself. Each round drops the
    // lowest bit: 0b10100 yields slot 2, then slot 4.
    for (uint64_t left = isAll ? device.bindings.outputs.uavs.bound : 0; left != 0; left &= left - 1) {
        const uint32_t slot = std::countr_zero(left);
        if (slot < uavs.begin || slot >= uavs.end) BindUav(device, slot, nullptr);
    }
    for (uint32_t slot = uavs.begin; slot < uavs.end; ++slot) BindUav(device, slot, uavs.At(slot));
    // The rows that BindUav has just changed are copied into registers when constants are emitted,
    // so a pixel program that reads them needs its constants again.
    if (device.bindings.At(Stage::Pixel).pushed.describedUavs)
        device.marks.driverConstantsDirty |= MaskOf(Stage::Pixel);
}

// --- samples ---------------------------------------------------------------------------------------------------------

const Resource* ShapeOf(const Targets& targets, const DepthStencilView* depth) {
    // The first target that exists decides for all of them, and depth counts when there is none.
    for (const RenderTargetView* target : targets)
        if (target) return target->cachedResource;
    return depth ? depth->cachedResource : nullptr;
}

// The positions are there for every count at once, so they stay until another pattern is wanted.
void SetSamples(Device& device, const Resource* shape) {
    BoundOutputs& outputs = device.bindings.outputs;
    // With nothing bound, drawing has one sample.
    const uint32_t samples = shape ? shape->desc.sampleCount : 1;
    const bool isCentre = shape && shape->desc.samplePattern == ::SamplePattern::Centre;
    CommandStream& stream = device.commands.stream;
    stream.Write(MultisampleState{samples});

    // The fence of the batch is part of the pattern, so that positions are written anew in each
    // batch that needs them, even if the pattern is the same.
    const BoundOutputs::Pattern wanted{device.commands.batchFence, isCentre};
    // Samples forced by other state count as well: a target with one sample still needs positions
    // if four are forced.
    if (std::max(samples, device.facts.forcedSamples.Get()) > 1 && outputs.pattern != wanted) {
        stream.Write(isCentre ? kCentrePositions : kStandardPositions);
        outputs.pattern = wanted;
    }
    // The new count is stored either way. The rest is for a change alone: the pixel shader state
    // depends on the count, and so do the constants of a program that has it in a register.
    if (std::exchange(outputs.samples, samples) == samples) return;
    device.marks.stateDirty |= MaskOf(StateGroup::PsShader);
    if (device.bindings.At(Stage::Pixel).pushed.hasSampleCount)
        device.marks.driverConstantsDirty |= MaskOf(Stage::Pixel);
}

// --- all together ----------------------------------------------------------------------------------------------------

void SetModes(Device& device, const Targets& targets) {
    // The first slot alone decides the hashing. If it is empty, the mode stays as it was.
    if (!targets.empty() && targets[0])
        SetSliceHashing(device, TileMode{targets[0]->surfaceState.Get<surface::kTileMode>()});
    const auto isShown = [](const RenderTargetView* view) {
        return view && ResourceFrom(view->hResource)->desc.isPrimary;
    };
    // A surface that is shown may still be on the screen, so drawing to it has to wait for the
    // flip.
    if (std::ranges::any_of(targets, isShown)) WaitForFlip(device);
    if constexpr (kFamily == Family::Kin9) device.commands.stream.Write(DrawingRectangle{});
}

// Works in two halves. The first prepares the resources, which may take commands of its own; the
// second writes the bindings into room that was made for them. Preparation must not move behind
// MakeRoomToBind, whose need doesn't count it.
void SetOutputs(Device& device, const Targets& targets, DepthStencilView* depth, const UavRange& uavs) {
    // These come first: they settle all of a texture, of which other parts may be targets.
    for (uint32_t slot = uavs.begin; slot < uavs.end; ++slot)
        if (const View* const view = uavs.At(slot)) PrepareUav(device, *view, StateGroup::Outputs);
    for (const RenderTargetView* target : targets) {
        if (!target) continue;
        Resource& resource = *ResourceFrom(target->hResource);
        // Settling looks at how the view sees the texture, and comes before the resource is noted
        // as written.
        SettleForSurface(device, resource, target->surfaceState);
        PrepareToWrite(device, *target, StateGroup::Outputs);
        resource.NoteDrawnTo(device);
    }
    if (depth) {
        PrepareToWrite(device, *depth, StateGroup::Outputs);
        UpdateHierarchicalDepth(device, *ResourceFrom(depth->hResource));
    }
    // On failure nothing has been bound and the group isn't marked as sent.
    if (!MakeRoomToBind(device, StateGroup::Outputs, kOutputsNeed)) return;

    SetModes(device, targets);
    BindTargets(device, targets);
    BindDepthStencil(device, depth);
    BindUavs(device, uavs);
    // Comes after the depth stencil and the targets, but takes the shape from the arguments and
    // not from what they stored.
    SetSamples(device, ShapeOf(targets, depth));
    device.marks.Sent(StateGroup::Outputs);
}

}  // namespace

// What is to be unbound needs no count: slots without a target are empty.
void DDI_CALL SetRenderTargets(D3D10DDI_HDEVICE hDevice, const D3D10DDI_HRENDERTARGETVIEW* phRTVs, UINT numRTVs, UINT,
                               D3D10DDI_HDEPTHSTENCILVIEW hDSV, const D3D11DDI_HUNORDEREDACCESSVIEW* phUAVs,
                               const UINT* pUAVInitialCounts, UINT uavIndex, UINT numUAVs, UINT firstUAVToSet,
                               UINT numUAVsUpdated) {
    Device& device = DeviceFrom(hDevice);
    const UavRange uavs =
        RangeOf(WithinSlots(uavIndex, numUAVs, phUAVs, kUavSlots), uavIndex, firstUAVToSet, numUAVsUpdated);
    // Must come before the return below. The counts belong to this call, and a binding that is
    // left to the draw has no counts to set later.
    SetCounters(device, uavs.views, pUAVInitialCounts, uavIndex, firstUAVToSet, numUAVsUpdated);
    if (LeaveToDraw(device, StateGroup::Outputs)) return;

    std::array<RenderTargetView*, kTargetSlots> targets;
    // Caps the number of targets at the slots there are. Elements of the array behind it stay
    // uninitialized, so the span passed on ends with them.
    const auto given = WithinSlots(0, numRTVs, phRTVs, kTargetSlots);
    std::ranges::transform(given, targets.begin(), [](auto handle) { return LivingView<RenderTargetView>(handle); });
    SetOutputs(device, {targets.data(), given.size()}, LivingView<DepthStencilView>(hDSV), uavs);
}

}  // namespace CORE
