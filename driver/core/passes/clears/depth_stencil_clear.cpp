#include "driver/core/passes/clears/depth_stencil_clear.h"

#include "driver/common/round_up.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/passes/clears/clear_rectangles.h"
#include "driver/core/passes/clears/deferral.h"
#include "driver/core/passes/clears/hierarchical_depth.h"
#include "driver/core/passes/internal_pass.h"

#include <cmath>

namespace CORE {
namespace {

// --- by drawing ------------------------------------------------------------------------------------------------------

constexpr PassCommands kPositions{{.hasAttribute = false}};

// Every pixel is written, whatever was there.
DepthStencilTests WritesOf(const DepthStencilValue& value) {
    return {
        .depthWrite = value.clearsDepth,
        .stencilTest = value.clearsStencil,
        .stencilWrite = value.clearsStencil,
        .front = {
            .onPass = kStencilOperation[D3D10_DDI_STENCIL_OP_REPLACE], .writeMask = 0xFF, .reference = value.stencil}};
}

HRESULT DrawClear(Device& device, DepthStencilView& view, const DepthStencilValue& value,
                  std::span<const D3D10_DDI_RECT> areas) {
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
                               .commands = kPositions,
                               .width = static_cast<uint32_t>(extent.right),
                               .height = static_cast<uint32_t>(extent.bottom),
                               .samples = desc.sampleCount,
                               .depth = value.depth});
    pass.SetRectangles(std::span(rectangles).first(areas.size()));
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
        const D3D10_DDI_RECT inner = block ? BlocksIn(area, *block, extent) : D3D10_DDI_RECT{};
        if (IsEmpty(inner)) return AddEdge(area);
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

// All cleared blocks of a resource stand for the same depth: those of another one are written out before.
HRESULT ChangeClearDepth(Device& device, Resource& resource, float depth, bool clearsAll) {
    ReplayRecordedCalls(device);  // they may read what is cleared now
    float& current = resource.depth->clearDepth;
    if (FloatBits(current) == FloatBits(depth)) return S_OK;
    if (!clearsAll)
        if (const HRESULT hr = ResolveHierarchicalDepth(device, resource); Failed(hr)) return hr;
    current = depth;
    return S_OK;
}

// Blocks are marked whatever the predicate says, so that under one everything is drawn.
void ClearNow(Device& device, DepthStencilView& view, const DepthStencilValue& value,
              std::span<const D3D10_DDI_RECT> rectangles) {
    Resource& resource = *view.cachedResource;
    const D3D10_DDI_RECT extent = ExtentOfMip(resource.desc, view.firstMip);
    const bool clearsAll = rectangles.empty() && view.coversResource;
    if (rectangles.empty()) rectangles = {&extent, 1};
    device.marks.stateDirty |= resource.boundMask;  // for whoever reads it, or needs to know the new clear value

    UpdateHierarchicalDepth(device, resource);
    const bool byBlocks = resource.depth->IsHierarchical() && !device.predicationEnabled;
    const BlockSize block = value.clearsDepth ? DepthBlockOf(resource.desc.sampleCount) : BlockSize{1, 1};
    if (byBlocks && value.clearsDepth && Failed(ChangeClearDepth(device, resource, value.depth, clearsAll))) return;

    while (!rectangles.empty()) {
        Areas areas;
        const size_t count = std::min(rectangles.size(), Areas::kMostRectangles);
        for (const D3D10_DDI_RECT& rectangle : rectangles.first(count))
            areas.Add(Intersect(rectangle, extent), byBlocks ? &block : nullptr, extent);
        rectangles = rectangles.subspan(count);
        if (!areas.Blocks().empty() && Failed(ClearDepthBlocks(device, view, value, areas.Blocks()))) return;
        if (!areas.Edges().empty() && Failed(DrawClear(device, view, value, areas.Edges()))) return;
    }
}

// --- deferring it ----------------------------------------------------------------------------------------------------

// One that waits already and clears something else has to come first.
void DeferClear(Device& device, Resource& resource, DepthStencilView& view, const DepthStencilValue& value) {
    const auto* const earlier = std::get_if<DepthStencilClear>(&resource.pendingClear->clear);
    if (earlier &&
        (earlier->value.clearsDepth != value.clearsDepth || earlier->value.clearsStencil != value.clearsStencil))
        ResolvePendingClear(device, resource);
    Defer(device, resource, DepthStencilClear{view, value});
}

}  // namespace

void ClearDepthStencil(Device& device, DepthStencilView& view, const DepthStencilValue& value,
                       std::span<const D3D10_DDI_RECT> rectangles) {
    Resource* const resource = RefreshView(device, view);
    if (!resource) return;
    DepthStencilValue written = value;
    written.depth = std::fmin(std::fmax(value.depth, 0.0f), 1.0f);  // 0 for what is no number
    if (value.clearsStencil && !resource->depth->stencil) {
        WriteSwTagEvent(device, DriverEvent::NoStencil);
        written.clearsStencil = false;
    }
    if (!written.clearsDepth && !written.clearsStencil) return;
    if (rectangles.empty() && CanWait(device, view, *resource)) return DeferClear(device, *resource, view, written);

    if (Failed(PrepareResourceForUse(device, *resource))) return;
    ClearNow(device, view, written, rectangles);
}

// --- device functions ------------------------------------------------------------------------------------------------

void DDI_CALL ClearDepthStencilView(D3D10DDI_HDEVICE hDevice, D3D10DDI_HDEPTHSTENCILVIEW hView, UINT clearFlags,
                                    FLOAT depth, UINT8 stencil) {
    if (auto* const view = ViewFrom<DepthStencilView>(hView))
        ClearDepthStencil(DeviceFrom(hDevice), *view,
                          {.clearsDepth = (clearFlags & D3D10_DDI_CLEAR_DEPTH) != 0,
                           .clearsStencil = (clearFlags & D3D10_DDI_CLEAR_STENCIL) != 0,
                           .depth = depth,
                           .stencil = stencil});
}

}  // namespace CORE
