/*
 * Clears, settles and updates depth by hierarchical-depth operations, with no pixel kernel bound.
 * Each public function first makes room through BeginGraphicsCall, then Operate writes the depth
 * state, one operation per area and the closing commands, which can no longer fail. The marks in
 * resource.depth steer it all: clears set bits in cleared, settling takes them away one by one,
 * and writtenBeneath asks for the hierarchical surface to be rebuilt. WriteState takes the clear
 * depth from those marks, so a clear must change them before it operates.
 */
#include "driver/core/passes/blocks/depth_blocks.h"

#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/hardware/commands/pipe_control.h"
#include "driver/core/hardware/commands/state_pointers.h"
#include "driver/core/hardware/records/viewport.h"
#include "driver/core/passes/clears/clear_rectangles.h"
#include "driver/core/passes/internal_pass.h"
#include "driver/core/resources/views/surface_states.h"

#include <bit>

namespace CORE {
namespace {

constexpr uint32_t kViewportAlignment = 32;
// The most that Operate can write: the state once, a closing empty operation, and for each of up
// to 16 areas an operation with the write behind it. A command added to WriteState or Operate must
// be counted here too. The viewport's alignment is added because its place in the heap may have to
// be moved up.
constexpr SpaceNeed kNeed{
    .commands = SizeOf<DepthBuffer, StencilBuffer, HierDepthBuffer, CcViewportPointer, WmState, PixelStage,
                       MultisampleState, ClearParams, WmHzOp> +
                kMostDepthAreas * SizeOf<WmHzOp, PipeControl> + kBarrierBytes + kModeBytes + kPassEndBytes,
    .dynamic = sizeof(CcViewport) + kViewportAlignment,
};

// Shows a single slice of a single mip. Width and height remain those of mip 0, since the level
// selects the smaller one. Any depth that has neither 16 nor 24 bits counts as 32-bit float.
DepthBuffer DepthBufferOf(const Resource& resource, const SubresourceIndex& part) {
    const ResourceDesc& desc = resource.desc;
    const uint32_t depthBits = desc.Format().channelBits[0];
    return {.type = SurfaceType::TwoD,
            .format = depthBits == 16   ? DepthFormat::D16_UNORM
                      : depthBits == 24 ? DepthFormat::D24_UNORM_X8
                                        : DepthFormat::D32_FLOAT,
            .depthWrite = true,
            .stencilWrite = bool(resource.depth->stencil),
            .hierarchical = true,
            .width = desc.mip0.TexelWidth,
            .height = desc.mip0.TexelHeight,
            .level = part.mip,
            .firstSlice = part.slice,
            .lastSlice = part.slice};
}

void WriteState(Device& device, Resource& resource, const SubresourceIndex& part) {
    const float depth = resource.depth->marks->clearDepth;
    const HeapSpace viewport = device.commands.dynamicHeap.Take(sizeof(CcViewport), kViewportAlignment);
    // Both ends of the depth range are the clear depth, the same value that ClearParams gets
    // below.
    StoreDwords(reinterpret_cast<uint32_t*>(viewport.cpu), CcViewport{depth, depth}.Dwords());
    const DepthStencilSurfaces surfaces = RelocateDepthStencil(device, resource, DepthBufferOf(resource, part));
    // Depth of earlier work has to leave the cache before another depth buffer is bound.
    EmitBarrier(device, Barrier::DepthCacheFlush);
    device.commands.stream.Write(surfaces.depth, surfaces.stencil, surfaces.hierarchical,
                                 CcViewportPointer{viewport.offset}, WmState{}, kUnboundPixelStage,
                                 MultisampleState{resource.desc.sampleCount}, ClearParams{depth, true});
}

DepthMarks& DepthMarksToChange(Device& device, Resource& resource) {
    return resource.depth->marks.Change(device.commands.journal);
}

// On some areas of one slice's mip. There is room for it.
void Operate(Device& device, Resource& resource, const SubresourceIndex& part, WmHzOp operation,
             std::span<const D3D10_DDI_RECT> areas) {
    assert(areas.size() <= kMostDepthAreas);
    // Kept for EndInternalPass, which needs to know how the mode stood before.
    const bool bit5Of7004 = LeaveDrawModes(device);
    WriteState(device, resource, part);

    const D3D10_DDI_RECT extent = ExtentOfMip(resource.desc, part.mip);
    operation.samples = resource.desc.sampleCount;
    for (const auto& [left, top, right, bottom] : areas) {
        const bool isWhole = left == 0 && top == 0 && right == extent.right && bottom == extent.bottom;
        operation.left = left;
        operation.top = top;
        operation.right = right;
        operation.bottom = bottom;
        // Only a depth clear of the entire mip counts as a full surface. At mip 1 of 1024 by 512
        // the area must be exactly 0, 0, 512, 256; a resolve never sets this, even though it
        // covers everything.
        operation.fullSurface = operation.clearDepth && isWhole;
        device.commands.stream.Write(operation);
        EmitImmediateWrite(device, device.commands.markers, FlushMarker, 0);
    }
    // An empty operation ends the last one, so that it doesn't reach into later draws.
    device.commands.stream.Write(WmHzOp{});
    device.commands.submitData.content |= device.modes.contentOfDraws;
    ForgetBarriers(device);
    EndInternalPass(device, Barrier::DepthCacheFlush, bit5Of7004);
}

HRESULT OperateOnWhole(Device& device, Resource& resource, uint32_t subresource, const WmHzOp& operation) {
    // Room is made anew for each subresource, and a failure here comes before anything of it is
    // written.
    if (const HRESULT hr = BeginGraphicsCall(device, kNeed); Failed(hr)) return hr;
    const SubresourceIndex part = IndexOf(resource.desc, subresource);
    const D3D10_DDI_RECT whole = ExtentOfMip(resource.desc, part.mip);
    Operate(device, resource, part, operation, {&whole, 1});
    return S_OK;
}

}  // namespace

BlockSize DepthBlockOf(uint32_t samples) {
    static constexpr std::array<BlockSize, 5> kBlocks = {{{8, 4}, {4, 2}, {4, 2}, {2, 2}, {2, 2}}};
    // The index is the logarithm of the sample count: 1 gives 0 and blocks of 8 by 4, 4 gives 2
    // and 4 by 2, 16 gives 4 and 2 by 2. The count must be a power of two from 1 to 16.
    return kBlocks[std::bit_width(samples) - 1];
}

HRESULT ClearDepthBlocks(Device& device, const DepthStencilView& view, const DepthStencilValue& value,
                         std::span<const D3D10_DDI_RECT> areas) {
    Resource& resource = *view.cachedResource;
    device.marks.stateDirty |= resource.boundMask;  // for whoever reads it, or needs to know the new clear value
    const WmHzOp clear{.clearDepth = value.clearsDepth, .clearStencil = value.clearsStencil, .stencil = value.stencil};
    // Slices are cleared one after another, so after a failure the earlier ones stay cleared and
    // marked.
    for (uint32_t slice = view.firstSlice; slice < view.firstSlice + view.sliceCount; ++slice) {
        if (const HRESULT hr = BeginGraphicsCall(device, kNeed); Failed(hr)) return hr;
        // A clear of stencil alone leaves the marks and the clear depth as they are. Marks wait
        // until there is room, or a failure would leave a slice marked that was never cleared.
        if (value.clearsDepth) {
            DepthMarks& marks = DepthMarksToChange(device, resource);
            marks.clearDepth = value.depth;
            // Subresources count mips first: slice 2, mip 3 of a resource with 10 mips is number
            // 23.
            marks.cleared.Set(slice * resource.desc.mipLevels + view.firstMip);
        }
        Operate(device, resource, {view.firstMip, slice}, clear, areas);
    }
    return S_OK;
}

HRESULT SettleDepthBlocks(Device& device, Resource& resource) {
    const SubresourceMarks& cleared = resource.depth->marks->cleared;
    if (!cleared.Any()) return S_OK;
    // The reference sees each bit go, so the loop ends with the last marked subresource. After a
    // failure the remaining bits still stand, and the next call goes on from there.
    for (uint32_t i = 0; cleared.Any() && i < resource.desc.SubresourceCount(); ++i) {
        if (!cleared.Has(i)) continue;
        if (const HRESULT hr = OperateOnWhole(device, resource, i, {.resolveDepth = true}); Failed(hr)) return hr;
        DepthMarksToChange(device, resource).cleared.Set(i, false);
    }
    return ForgetOldTexels(device);
}

void UpdateHierarchicalDepth(Device& device, Resource& resource) {
    const DepthAux& depth = *resource.depth;
    if (!depth.marks->writtenBeneath || !depth.IsHierarchical()) return;
    // Marked blocks must be settled first: the depth surface doesn't hold their depth yet, and
    // rebuilding from it would replace the clear with old values.
    if (Failed(SettleDepthBlocks(device, resource))) return;  // what was written may have been lost with its batch
    // One flag covers the whole resource, so every subresource is rebuilt. If one fails the flag
    // stays set, and the next call starts over.
    for (uint32_t i = 0; i < resource.desc.SubresourceCount(); ++i)
        if (Failed(OperateOnWhole(device, resource, i, {.resolveHierarchical = true}))) return;
    DepthMarksToChange(device, resource).writtenBeneath = false;
    ForgetOldTexels(device);
}

}  // namespace CORE
