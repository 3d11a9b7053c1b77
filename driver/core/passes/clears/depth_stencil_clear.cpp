/*
 * Clears depth and stencil of a view, at once or later. The request is first clamped and reduced
 * to what the resource has, then either left waiting or carried out once the resource is prepared.
 * To carry it out, each rectangle is cut to the mip and split into whole blocks, which go to
 * ClearDepthBlocks, and the edges around them, which are drawn slice by slice. Without
 * hierarchical depth, or under a predicate, everything is drawn. The blocks of a resource share
 * one clear depth, so a new depth may first need the old blocks settled.
 */
#include "driver/core/passes/clears/depth_stencil_clear.h"

#include "driver/common/round_up.h"
#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/passes/blocks/depth_blocks.h"
#include "driver/core/passes/clears/clear_rectangles.h"
#include "driver/core/passes/clears/waiting_clears.h"
#include "driver/core/passes/internal_pass.h"

#include <cmath>

namespace CORE {
namespace {

// --- by drawing ------------------------------------------------------------------------------------------------------

// Every pixel is written, whatever was there.
DepthStencilTests WritesOf(const DepthStencilValue& value) {
    // Stencil is written by replacing it with the reference, for which the test has to be on along
    // with the write. A part that isn't to be cleared has its writes off and keeps its contents.
    return {
        .depthWrite = value.clearsDepth,
        .stencilTest = value.clearsStencil,
        .stencilWrite = value.clearsStencil,
        .front = {
            .onPass = kStencilOperation[D3D10_DDI_STENCIL_OP_REPLACE], .writeMask = 0xFF, .reference = value.stencil}};
}

HRESULT DrawClear(Device& device, DepthStencilView& view, const DepthStencilValue& value,
                  std::span<const D3D10_DDI_RECT> areas) {
    // The caller must not pass more areas than this holds. Areas yields up to four edges for each
    // rectangle it takes, and its static_assert holds that number against the limit of the pass.
    std::array<PassRectangle, InternalPass::kMostRectangles> rectangles;
    std::ranges::transform(areas, rectangles.begin(), [](const D3D10_DDI_RECT& area) {
        return PassRectangle{static_cast<float>(area.left),
                             static_cast<float>(area.top),
                             static_cast<float>(area.right),
                             static_cast<float>(area.bottom),
                             {},
                             {},
                             {}};
    });
    const ResourceDesc& desc = view.cachedResource->desc;
    const D3D10_DDI_RECT extent = ExtentOfMip(desc, view.firstMip);
    InternalPass pass(device, {.kernel = kWriteDepthStencilKernel,
                               .width = static_cast<uint32_t>(extent.right),
                               .height = static_cast<uint32_t>(extent.bottom),
                               .samples = desc.sampleCount,
                               .depth = value.depth});
    pass.SetRectangles(std::span(rectangles).first(areas.size()));
    // The rectangles stay set for the whole loop; from slice to slice the depth-stencil target
    // changes and the same areas are drawn again.
    for (uint32_t slice = view.firstSlice; slice < view.firstSlice + view.sliceCount; ++slice) {
        pass.SetDepthStencil({.view = view, .slice = slice, .tests = WritesOf(value)});
        pass.Draw({});
    }
    return pass.Finish();
}

// --- by blocks -------------------------------------------------------------------------------------------------------

// Some rectangles, cut to the mip: as far as they consist of whole blocks, and what is left around those.
class Areas {
public:
    static constexpr size_t kMostRectangles = kMostDepthAreas;

    // Without a block everything is left.
    void Add(const D3D10_DDI_RECT& area, const BlockSize* block, const D3D10_DDI_RECT& extent) {
        if (IsEmpty(area)) return;  // its edges may lie anywhere
        // Without a block the inner part is the empty rectangle, so the next line passes the area
        // on whole as an edge.
        const D3D10_DDI_RECT inner = block ? BlocksIn(area, *block, extent) : D3D10_DDI_RECT{};
        if (IsEmpty(inner)) return AddEdge(area);
        // The sides reach over the height of the inner part, top and bottom over the full width,
        // so nothing is drawn twice. With blocks of 8 by 4, the area (3, 2) to (21, 10) in a
        // larger mip has the inner part (8, 4) to (16, 8). Its edges are 3 to 8 and 16 to 21
        // beside that, and the rows 2 to 4 and 8 to 10.
        blocks_[blockCount_++] = inner;
        AddEdge({area.left, inner.top, inner.left, inner.bottom});
        AddEdge({area.left, area.top, area.right, inner.top});
        AddEdge({inner.right, inner.top, area.right, inner.bottom});
        AddEdge({area.left, inner.bottom, area.right, area.bottom});
    }

    std::span<const D3D10_DDI_RECT> Blocks() const { return std::span(blocks_).first(blockCount_); }
    std::span<const D3D10_DDI_RECT> Edges() const { return std::span(edges_).first(edgeCount_); }

private:
    // The last blocks of a mip may stand out over its edge.
    static D3D10_DDI_RECT BlocksIn(const D3D10_DDI_RECT& area, const BlockSize& block, const D3D10_DDI_RECT& extent) {
        // Right and bottom edges go back to a block boundary unless they are the mip's own. In a
        // mip 21 wide with blocks 8 wide, an edge at 20 becomes 16, but one at 21 stays and takes
        // the last block whole.
        const auto end = [](INT edge, INT size, INT last) { return edge == last ? edge : edge / size * size; };
        return {RoundUp(area.left, block.width), RoundUp(area.top, block.height),
                end(area.right, block.width, extent.right), end(area.bottom, block.height, extent.bottom)};
    }

    void AddEdge(const D3D10_DDI_RECT& edge) {
        if (!IsEmpty(edge)) edges_[edgeCount_++] = edge;
    }

    std::array<D3D10_DDI_RECT, kMostRectangles> blocks_;
    std::array<D3D10_DDI_RECT, 4 * kMostRectangles> edges_;
    static_assert(4 * kMostRectangles <= InternalPass::kMostRectangles);
    size_t blockCount_ = 0, edgeCount_ = 0;
};

// Blocks that were cleared to another depth would change their meaning with the new one, so they
// are settled first, unless this clear replaces all of them. The depths are compared by their
// bits.
HRESULT SettleOthers(Device& device, Resource& resource, float depth, bool clearsAll) {
    const bool isKept = FloatBits(resource.depth->marks->clearDepth) != FloatBits(depth) && !clearsAll;
    return isKept ? SettleDepthBlocks(device, resource) : S_OK;
}

// Blocks are marked whatever the predicate says, so that under one everything is drawn.
HRESULT ClearNow(Device& device, DepthStencilView& view, const DepthStencilValue& value,
                 std::span<const D3D10_DDI_RECT> rectangles) {
    Resource& resource = *view.cachedResource;
    const D3D10_DDI_RECT extent = ExtentOfMip(resource.desc, view.firstMip);
    // Has to be asked before the next line, which puts the whole mip into an empty list.
    const bool clearsAll = rectangles.empty() && view.coversResource;
    if (rectangles.empty()) rectangles = {&extent, 1};

    UpdateHierarchicalDepth(device, resource);
    const bool byBlocks = resource.depth->IsHierarchical() && !device.predicationEnabled;
    // A clear of stencil alone isn't bound to depth blocks: with a size of 1 by 1, an area that
    // isn't empty counts as inner part entirely and leaves no edges.
    const BlockSize block = value.clearsDepth ? DepthBlockOf(resource.desc.sampleCount) : BlockSize{1, 1};
    // Stencil alone leaves the clear depth as it is, so there is nothing to settle for it.
    HRESULT hr = byBlocks && value.clearsDepth ? SettleOthers(device, resource, value.depth, clearsAll) : S_OK;
    // Takes as many rectangles at a time as Areas has room for. The first failure ends the loop,
    // and what was cleared by then stays cleared.
    while (!rectangles.empty() && Succeeded(hr)) {
        Areas areas;
        const size_t count = std::min(rectangles.size(), Areas::kMostRectangles);
        for (const D3D10_DDI_RECT& rectangle : rectangles.first(count))
            areas.Add(Intersect(rectangle, extent), byBlocks ? &block : nullptr, extent);
        rectangles = rectangles.subspan(count);
        if (!areas.Blocks().empty()) hr = ClearDepthBlocks(device, view, value, areas.Blocks());
        if (!areas.Edges().empty() && Succeeded(hr)) hr = DrawClear(device, view, value, areas.Edges());
    }
    return hr;
}

}  // namespace

HRESULT ClearDepthStencil(Device& device, DepthStencilView& view, const DepthStencilValue& value,
                          std::span<const D3D10_DDI_RECT> rectangles) {
    Resource* const resource = RefreshView(device, view);
    if (!resource) return S_OK;
    DepthStencilValue written = value;
    // The order decides about NaN: fmax returns its other operand, 0, while an fmin on the inside
    // would turn it into 1. Of ordinary values, 1.5 becomes 1 and -2 becomes 0.
    written.depth = std::fmin(std::fmax(value.depth, 0.0f), 1.0f);  // 0 for what is no number
    // Stencil that the resource lacks is dropped with an event in the log, and depth is still
    // cleared if that was asked for too.
    if (value.clearsStencil && !resource->depth->stencil) {
        WriteSwTagEvent(device, DriverEvent::NoStencil);
        written.clearsStencil = false;
    }
    if (!written.clearsDepth && !written.clearsStencil) return S_OK;
    // What waits is the adjusted value, not the one that the caller gave.
    if (rectangles.empty() && CanWait(device, view, *resource))
        return LetWait(device, *resource, DepthStencilClear{view, written});

    const HRESULT hr = PrepareResourceForUse(device, *resource);
    return Failed(hr) ? hr : ClearNow(device, view, written, rectangles);
}

// --- device functions ------------------------------------------------------------------------------------------------

void DDI_CALL ClearDepthStencilView(D3D10DDI_HDEVICE hDevice, D3D10DDI_HDEPTHSTENCILVIEW hView, UINT clearFlags,
                                    FLOAT depth, UINT8 stencil) {
    // The result is dropped, as a failure is reported by then. A handle without a view clears
    // nothing.
    if (auto* const view = ViewFrom<DepthStencilView>(hView))
        ClearDepthStencil(DeviceFrom(hDevice), *view,
                          {.clearsDepth = (clearFlags & D3D10_DDI_CLEAR_DEPTH) != 0,
                           .clearsStencil = (clearFlags & D3D10_DDI_CLEAR_STENCIL) != 0,
                           .depth = depth,
                           .stencil = stencil});
}

}  // namespace CORE
