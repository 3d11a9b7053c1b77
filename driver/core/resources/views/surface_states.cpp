/*
 * Brings surface states and depth-stencil commands up to date when a batch is about to use them. A
 * view is first checked against the resource now behind its handle; then its memory is referenced
 * for the batch and the present address written, followed by the auxiliary address and the clear
 * color. Depth-stencil views yield filled command structs instead of a surface state. View states
 * are changed in place, so a returned reference shows whatever was relocated last.
 */
#include "driver/core/resources/views/surface_states.h"

#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/resources/formats/clear_value.h"

namespace CORE {
namespace {

SurfaceBesideDepth RelocateBeside(Device& device, GpuAllocation& memory, bool write) {
    if (!memory) return {};
    ReferenceAllocation(device, memory, write);
    return {AddressOf(memory), MemoryControl(device, memory), memory.layout->rowPitch, memory.layout->sliceRows};
}

}  // namespace

void RelocateAuxiliary(Device& device, Resource& resource, SurfaceState& state, bool write) {
    const AuxiliaryMode mode{static_cast<uint8_t>(state.Get<surface::kAuxiliaryMode>())};
    if (mode == AuxiliaryMode::None) return;
    // Auxiliary data without an allocation of its own lies inside the one returned,
    // auxiliaryOffset bytes from its start. Otherwise the address is the allocation's start.
    const bool isInside = mode != AuxiliaryMode::HierarchicalDepth && !resource.auxRecord->own;
    GpuAllocation& memory =
        mode == AuxiliaryMode::HierarchicalDepth ? resource.depth->hierarchical : resource.AuxAllocation();
    ReferenceAllocation(device, memory, write);
    state.SetAuxiliaryAddress(AddressOf(memory, isInside ? memory.layout->auxiliaryOffset : 0));
    if (mode == AuxiliaryMode::HierarchicalDepth)
        state.SetClearColor({FloatBits(resource.depth->marks->clearDepth)});
    else if (const BlockColor& clear = resource.auxRecord->blocks->clear; state.Format() == clear.format)
        state.SetClearColor(clear.value);
    else if (resource.HasClearedBlocks())
        state.SetClearColor(ValueOf(state.Format(), clear.texel).value_or(ClearValue{}));
}

const SurfaceState& RelocateView(Device& device, View& view, bool write) {
    static constexpr SurfaceState kNothing;
    // Must come first: it may replace view.memory, which is referenced below.
    Resource* const resource = RefreshView(device, view);
    if (!resource) return kNothing;
    SurfaceState& state = view.surfaceState;
    RelocateSurfaceState(device, state, *view.memory, resource->currentOffset + view.offset, write);
    RelocateAuxiliary(device, *resource, state, write);
    state.Take<surface::kMinimumLod>(resource->surfaceState);
    return state;
}

const SurfaceState& RelocateView(Device& device, UnorderedAccessView& view) {
    if (view.counter) {
        ReferenceAllocation(device, view.counter.memory, true);
        // The counter borrows the auxiliary address. RelocateAuxiliary returns before touching it
        // as long as the mode is None.
        view.surfaceState.SetAuxiliaryAddress(AddressOf(view.counter.memory));
    }
    return RelocateView(device, view, true);
}

DepthStencilSurfaces RelocateDepthStencil(Device& device, DepthStencilView& view) {
    Resource* const resource = RefreshView(device, view);
    return resource ? RelocateDepthStencil(device, *resource, view.depthBuffer) : DepthStencilSurfaces{};
}

DepthStencilSurfaces RelocateDepthStencil(Device& device, Resource& resource, DepthBuffer depth) {
    GpuAllocation& memory = resource.Allocations().front();
    ReferenceAllocation(device, memory, depth.depthWrite);
    depth.address = AddressOf(memory);
    depth.memoryControl = MemoryControl(device, memory);
    depth.pitch = memory.layout->rowPitch;
    depth.sliceRows = memory.layout->sliceRows;
    depth.tiledResourceMode = memory.layout->tiledResourceMode;
    depth.mipTailStart = depth.tiledResourceMode ? memory.layout->mipTailStart : 0;
    return {depth,
            {RelocateBeside(device, resource.depth->stencil, depth.stencilWrite)},
            {RelocateBeside(device, resource.depth->hierarchical, depth.depthWrite)}};
}

// The first read only records its format. Reading in A, A, then B emits one barrier, before B.
void InvalidateForFormat(Device& device, Resource& resource, SurfaceFormat format) {
    const bool changed = resource.readFormat && *resource.readFormat != format;
    resource.readFormat = format;
    if (changed) EmitBarrier(device, Barrier::TextureInvalidate);
}

}  // namespace CORE
