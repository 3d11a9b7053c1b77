/*
 * Clears render target views, and sorts the clears of ClearView by the type of view. ClearTarget
 * tries the ways that write least first: it lets the clear wait, or has blocks marked as cleared,
 * and otherwise draws. Drawing goes through the view in parts no wider than a target can be. For
 * each part PaintFor picks the format and value, TakeAreas fills one batch of rectangles after
 * another, and ShowSlice points the surface at each slice in turn. All coordinates stay in pixels
 * of the view until TakeAreas converts them.
 */
#include "driver/core/passes/clears/target_clear.h"

#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/device/video_link.h"
#include "driver/core/passes/clears/clear_rectangles.h"
#include "driver/core/passes/clears/depth_stencil_clear.h"
#include "driver/core/passes/clears/target_fast_clear.h"
#include "driver/core/passes/clears/unordered_access_clear.h"
#include "driver/core/passes/clears/waiting_clears.h"
#include "driver/core/passes/internal_pass.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/surfaces/surface_state_template.h"

#include <algorithm>

namespace CORE {
namespace {

// The view's mip, in its own pixels.
D3D10_DDI_RECT ExtentOf(const RenderTargetView& view, const ResourceDesc& desc) {
    const SurfaceState& state = view.surfaceState;
    // A buffer is one row with a pixel for each element.
    if (desc.IsBuffer()) return {0, 0, static_cast<INT>(state.EntryCount()), 1};
    // Under an alias the width in the surface state counts elements of several pixels, so the
    // width in pixels has to come from the resource.
    const bool isAlias = view.alias != AliasKind::None;
    return ExtentOfMip(isAlias ? desc.mip0.TexelWidth : state.Get<surface::kWidth>(), state.Get<surface::kHeight>(),
                       view.firstMip);
}

// What the pass writes: pixels of the view's own format, or elements of its alias, which are several pixels each.
struct Paint {
    PassSurface target;  // but for the slice
    ClearValue value;
    float elementsPerPixel = 1;
};

// An element of an alias can't be written in part.
bool FitAlias(std::span<const D3D10_DDI_RECT> rectangles, const D3D10_DDI_RECT& extent, INT pixels) {
    // With 3 pixels to an element, a rectangle from 3 to 9 fits and one from 3 to 10 doesn't. The
    // test comes after cutting to the extent, so a rectangle up to the edge of a mip 10 wide
    // doesn't fit either. One misfit sends the whole list to the view's own format, while
    // rectangles outside the extent don't matter.
    return std::ranges::all_of(rectangles, [&](const D3D10_DDI_RECT& rectangle) {
        const D3D10_DDI_RECT area = Intersect(rectangle, extent);
        return IsEmpty(area) || (area.left % pixels == 0 && area.right % pixels == 0);
    });
}

Paint PaintFor(const Device& device, const RenderTargetView& view, Resource& resource, const Color& color,
               std::span<const D3D10_DDI_RECT> rectangles, const D3D10_DDI_RECT& extent) {
    const auto aliasPixels = static_cast<INT>(view.aliasPixels);
    // The surface state is a copy, so that the changes below and in ShowSlice don't reach the
    // view.
    Paint paint{.target = {view.surfaceState, view.memory, &resource, true, resource.currentOffset + view.offset}};
    SurfaceState& surface = paint.target.state;
    if (view.alias != AliasKind::None && FitAlias(rectangles, extent, aliasPixels)) {
        paint.value = ValueInAlias(view, color);
        paint.elementsPerPixel = 1.0f / static_cast<float>(aliasPixels);
    } else {
        paint.value = ValueInOwnFormat(FormatOf(view.format), color);
        // The state was made for the alias: to write single pixels, both the format and the width
        // have to go back to those of the view's pixels.
        if (view.alias != AliasKind::None) {
            SetSurfaceFormat(device, surface, SurfaceFormatOf(view.format, false));
            surface.Set<surface::kWidth>(resource.desc.mip0.TexelWidth);
        }
    }
    surface.Set<surface::kLevel>(view.firstMip);
    return paint;
}

// Takes the next rectangles, and answers how many of them have something to clear.
size_t TakeAreas(std::span<const D3D10_DDI_RECT>& rectangles, const D3D10_DDI_RECT& extent, const Paint& paint,
                 std::span<PassRectangle> areas) {
    size_t count = 0;
    // The loop ends when the batch is full or the list is used up, and empty rectangles are passed
    // over without taking a place. A count of 0 therefore means that nothing is left, which is
    // what ends the caller's loop.
    for (; count < areas.size() && !rectangles.empty(); rectangles = rectangles.subspan(1)) {
        const D3D10_DDI_RECT area = Intersect(rectangles.front(), extent);
        if (IsEmpty(area)) continue;
        // Counts from the left end of the part, in elements. In a part that starts at 16384, pixel
        // 16400 becomes 16; with 3 pixels to an element, pixels 3 to 9 become elements 1 to 3.
        const auto x = [&](INT pixel) { return static_cast<float>(pixel - extent.left) * paint.elementsPerPixel; };
        // With the same value at all three vertices, it is constant over the rectangle.
        areas[count++] = {x(area.left),  static_cast<float>(area.top),
                          x(area.right), static_cast<float>(area.bottom),
                          paint.value,   paint.value,
                          paint.value};
    }
    return count;
}

// A slice may have memory of its own, which then holds nothing else.
void ShowSlice(PassSurface& target, Resource& resource, uint32_t slice) {
    const ResourceDesc& desc = resource.desc;
    if (resource.slices) {
        // Only the memory changes here; the slice in the surface state stays as it was.
        target.memory = &resource.slices[slice];
    } else if (!desc.IsBuffer()) {
        target.state.Set<surface::kFirstSlice>(slice);
        // The depth counts the slices from the first one shown to the end of the array: slice 2 of
        // 6 leaves 4.
        if (desc.arraySize > 1) target.state.Set<surface::kDepth>(desc.arraySize - slice);
    }
}

// The part of a view that is as wide as a target can be.
HRESULT ClearPart(Device& device, const RenderTargetView& view, Resource& resource, const Color& color,
                  std::span<const D3D10_DDI_RECT> rectangles, const D3D10_DDI_RECT& extent) {
    const ResourceDesc& desc = resource.desc;
    const auto width = static_cast<uint32_t>(extent.right - extent.left);
    Paint paint = PaintFor(device, view, resource, color, rectangles, extent);
    // The surface of a buffer starts at the part's first element, to match the coordinates of
    // TakeAreas, which begin at 0 in each part. With elements of 4 bytes, the part from 16384 on
    // starts 65536 bytes further.
    if (desc.IsBuffer()) {
        paint.target.offset += extent.left * paint.target.state.Get<surface::kPitch>();
        paint.target.state.SetEntryCount(width);
    }

    // Fewer than in other passes, and none on Kin11.
    constexpr StageMask kGatherOff =
        ByFamily(MaskOf(Stage::Hull) | MaskOf(Stage::Domain) | MaskOf(Stage::Geometry), StageMask{0});
    InternalPass pass(device, {.kernel = kClearTargetKernel,
                               .gatherOff = kGatherOff,
                               .width = width,
                               .height = static_cast<uint32_t>(extent.bottom),
                               .samples = desc.sampleCount,
                               .isPrimary = desc.isPrimary});
    std::array<PassRectangle, InternalPass::kMostRectangles> areas;
    // The pass holds one batch of rectangles at a time, so each batch is drawn to all slices
    // before the next is taken.
    while (const size_t count = TakeAreas(rectangles, extent, paint, areas)) {
        pass.SetRectangles(std::span(areas).first(count));
        for (uint32_t slice = view.firstSlice; slice < view.firstSlice + view.sliceCount; ++slice) {
            ShowSlice(paint.target, resource, slice);
            pass.Draw({&paint.target, 1});
        }
    }
    return pass.Finish();
}

HRESULT DrawClear(Device& device, const RenderTargetView& view, Resource& resource, const Color& color,
                  std::span<const D3D10_DDI_RECT> rectangles) {
    constexpr INT kWidestTarget = 16384;  // a buffer may have more elements
    const D3D10_DDI_RECT extent = ExtentOf(view, resource.desc);
    if (rectangles.empty()) rectangles = {&extent, 1};
    HRESULT hr = S_OK;
    // A buffer of 40000 elements takes three parts: 0 to 16384, 16384 to 32768 and 32768 to 40000.
    // Each part gets the full list and cuts it to its own extent.
    for (INT left = 0; left < extent.right && Succeeded(hr); left += kWidestTarget)
        hr = ClearPart(device, view, resource, color, rectangles,
                       {left, 0, std::min(extent.right, left + kWidestTarget), extent.bottom});
    return hr;
}

}  // namespace

HRESULT ClearTarget(Device& device, RenderTargetView& view, const Color& color,
                    std::span<const D3D10_DDI_RECT> rectangles) {
    Resource* const resource = RefreshView(device, view);
    if (!resource) return S_OK;
    // With rectangles the clear is carried out at once, since a waiting clear stands for the whole
    // resource.
    if (rectangles.empty() && CanWait(device, view, *resource))
        return LetWait(device, *resource, TargetClear{view, color});

    if (const HRESULT hr = PrepareResourceForUse(device, *resource); Failed(hr)) return hr;
    // An empty answer means that the GPU can't hold the colour as a clear value, and the clear
    // goes on to drawing. A failure is an answer too and is returned.
    if (rectangles.empty() && CanClearBlocks(device, *resource))
        if (const auto cleared = ClearBlocks(device, view, *resource, TexelOf(view.format, color))) return *cleared;
    // Drawing uses the view's surface state, so blocks that are still only marked as cleared are
    // settled for it first.
    if (resource->HasClearedBlocks())
        if (const HRESULT hr = SettleForSurface(device, *resource, view.surfaceState); Failed(hr)) return hr;
    return DrawClear(device, view, *resource, color, rectangles);
}

// --- device functions ----------------------------------------------------------------------------------------------

void DDI_CALL ClearRenderTargetView(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRENDERTARGETVIEW hView, const FLOAT* pColor) {
    if (auto* const view = ViewFrom<RenderTargetView>(hView))
        ClearTarget(DeviceFrom(hDevice), *view, ColorFrom(pColor));
}

void DDI_CALL ClearView(D3D10DDI_HDEVICE hDevice, UINT viewType, void* hView, const FLOAT* pColor,
                        const D3D10_DDI_RECT* pRects, UINT numRects) {
    Device& device = DeviceFrom(hDevice);
    // A null list counts as empty whatever numRects says, and an empty one clears the whole view.
    const std::span rectangles(pRects, pRects ? numRects : 0);
    switch (viewType) {
        case D3D10DDI_HT_RENDERTARGETVIEW:
            if (auto* const view = ObjectIn<RenderTargetView>(hView))
                ClearTarget(device, *view, ColorFrom(pColor), rectangles);
            return;
        case D3D10DDI_HT_DEPTHSTENCILVIEW:
            // The first channel carries the depth; the others aren't used.
            if (auto* const view = ObjectIn<DepthStencilView>(hView))
                ClearDepthStencil(device, *view, {.clearsDepth = true, .depth = pColor[0]}, rectangles);
            return;
        case D3D11DDI_HT_UNORDEREDACCESSVIEW:
            // The colour is turned into the bits of the view's format here, as the clear itself
            // takes a finished texel.
            if (auto* const view = ObjectIn<UnorderedAccessView>(hView))
                ClearUnorderedAccess(device, *view, TexelIn(*view, ColorFrom(pColor)), rectangles);
            return;
        case D3D11_1DDI_HT_VIDEODECODEROUTPUTVIEW:
        case D3D11_1DDI_HT_VIDEOPROCESSORINPUTVIEW:
        case D3D11_1DDI_HT_VIDEOPROCESSOROUTPUTVIEW:
            // Without a handler for video views, and for types not listed here, nothing is cleared
            // and the event below is logged.
            if (!device.video.device.clearView) break;
            return device.video.device.clearView(hDevice, viewType, hView, pColor, pRects, numRects);
    }
    WriteSwTagEvent(device, DriverEvent::ClearUnsupported);
}

}  // namespace CORE
