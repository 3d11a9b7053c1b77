#include "driver/core/passes/clears/depth_stencil_clear.h"

#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/passes/clears/clear_rectangles.h"
#include "driver/core/passes/clears/deferral.h"
#include "driver/core/passes/internal_pass.h"

namespace CORE {
namespace {

constexpr PassCommands kPositions{{.hasAttribute = false}};

D3D10_DDI_RECT ExtentOf(const DepthStencilView& view) {
    const auto atMip = [&](uint32_t texels) { return static_cast<INT>(std::max(texels >> view.firstMip, 1u)); };
    return {0, 0, atMip(view.depthBuffer.width), atMip(view.depthBuffer.height)};
}

// Every pixel is written, whatever was there.
DepthStencilTests WritesOf(const DepthStencilValue& value) {
    return {.depthWrite = value.clearsDepth,
            .stencilTest = value.clearsStencil,
            .stencilWrite = value.clearsStencil,
            .front = {.onPass = kStencilOperation[D3D10_DDI_STENCIL_OP_REPLACE],
                      .writeMask = 0xFF,
                      .reference = value.stencil}};
}

// Takes the next rectangles, and answers how many of them have something to clear.
size_t TakeAreas(std::span<const D3D10_DDI_RECT>& rectangles, const D3D10_DDI_RECT& extent,
                 std::span<PassRectangle> areas) {
    size_t count = 0;
    for (; count < areas.size() && !rectangles.empty(); rectangles = rectangles.subspan(1)) {
        const D3D10_DDI_RECT area = Intersect(rectangles.front(), extent);
        if (IsEmpty(area)) continue;
        areas[count++] = {static_cast<float>(area.left),
                          static_cast<float>(area.top),
                          static_cast<float>(area.right),
                          static_cast<float>(area.bottom),
                          {},
                          {},
                          {}};
    }
    return count;
}

void DrawClear(Device& device, DepthStencilView& view, const DepthStencilValue& value,
               std::span<const D3D10_DDI_RECT> rectangles) {
    const D3D10_DDI_RECT extent = ExtentOf(view);
    InternalPass pass(device, {.kernel = kWriteDepthStencilKernel,
                               .commands = kPositions,
                               .width = static_cast<uint32_t>(extent.right),
                               .height = static_cast<uint32_t>(extent.bottom),
                               .samples = view.cachedResource->desc.sampleCount,
                               .depth = value.depth});
    std::array<PassRectangle, InternalPass::kMostRectangles> areas;
    HRESULT hr = S_OK;
    while (const size_t count = TakeAreas(rectangles, extent, areas)) {
        pass.SetRectangles(std::span(areas).first(count));
        for (uint32_t slice = view.firstSlice; slice < view.firstSlice + view.sliceCount && Succeeded(hr); ++slice) {
            pass.SetDepthStencil({.view = view, .slice = slice, .tests = WritesOf(value)});
            hr = pass.Draw({});
        }
    }
    pass.End();
}

// One that waits already and clears something else has to come first.
void DeferClear(Device& device, Resource& resource, DepthStencilView& view, const DepthStencilValue& value) {
    const auto* const earlier = std::get_if<DepthStencilClear>(&resource.pendingClear->clear);
    if (earlier && (earlier->value.clearsDepth != value.clearsDepth ||
                    earlier->value.clearsStencil != value.clearsStencil))
        ResolvePendingClear(device, resource);
    Defer(device, resource, DepthStencilClear{view, value});
}

}  // namespace

void ClearDepthStencil(Device& device, DepthStencilView& view, const DepthStencilValue& value,
                       std::span<const D3D10_DDI_RECT> rectangles) {
    Resource* const resource = RefreshView(device, view);
    if (!resource) return;
    DepthStencilValue written = value;
    if (value.clearsStencil && !resource->depth->stencil) {
        WriteSwTagEvent(device, DriverEvent::NoStencil);
        written.clearsStencil = false;
    }
    if (!written.clearsDepth && !written.clearsStencil) return;
    if (rectangles.empty() && CanWait(device, view, *resource)) return DeferClear(device, *resource, view, written);

    PrepareResourceForUse(device, *resource);
    const D3D10_DDI_RECT whole = ExtentOf(view);
    DrawClear(device, view, written, rectangles.empty() ? std::span(&whole, 1) : rectangles);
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
