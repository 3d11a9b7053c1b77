// What the runtime asks of an existing resource: where its texels lie, and how detailed a mip may be.
#include "driver/adapter/adapter.h"
#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/resources/resource.h"

#include <algorithm>
#include <cmath>

namespace CORE {
namespace {

enum class SwizzleKind : uint32_t { Linear = 3, TileY = 256, TileX = 257, Other = 258 };

SwizzleKind SwizzleKindOf(const SurfaceLayout& layout) {
    if (layout.IsLinear()) return SwizzleKind::Linear;
    if (layout.request.sampleCount > 1) return SwizzleKind::Other;
    if (layout.tileMode == TileMode::TileX) return SwizzleKind::TileX;
    return layout.tileMode == TileMode::TileY ? SwizzleKind::TileY : SwizzleKind::Other;
}

D3DWDDM2_DDI_SUBRESOURCE_LAYOUT LayoutOf(const Device& device, const Resource& resource, uint32_t subresource) {
    constexpr uint32_t kTileBytes = 4096;
    const ResourceDesc& desc = resource.desc;
    const SurfaceLayout& layout = resource.Layout();
    const SubresourceIndex index = IndexOf(desc, subresource % desc.SubresourceCount());
    const uint32_t plane = subresource / desc.SubresourceCount();
    if (plane >= layout.request.planeCount) return {};
    const SubresourcePlace place =
        device.adapter.layouts->PlaceSubresource(layout, index.mip, resource.slices ? 0 : index.slice, plane);
    if (layout.IsLinear()) {
        return {
            .Offset = place.offset, .RowPitch = place.rowPitch, .DepthPitch = static_cast<uint32_t>(place.slicePitch)};
    }
    const uint32_t tileRowBytes = layout.tileMode == TileMode::TileX ? 512 : 128;
    const uint32_t bytesOfTileRow = place.rowPitch / tileRowBytes * kTileBytes;
    return {.Offset = static_cast<uint64_t>(static_cast<uint16_t>(place.offset / bytesOfTileRow)) << 16,
            .RowPitch = bytesOfTileRow,
            .PlanePitch = {layout.sliceRows}};
}

}  // namespace

// In 1/256 levels. A thread that creates a view meanwhile sees the old value or the new one, and binding the view takes
// the newest.
void DDI_CALL SetResourceMinLOD(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource, FLOAT minLOD) {
    constexpr float kLargestLod = 14, kHalfAStep = 1.0f / 512;
    Resource* const resource = ResourceFrom(hResource);
    if (!resource) return;
    const float lod = std::isnan(minLOD) ? 0 : std::clamp(minLOD, 0.0f, kLargestLod);
    resource->surfaceState.Set<surface::kMinimumLod>(static_cast<uint32_t>((lod + kHalfAStep) * 256));
    DeviceFrom(hDevice).marks.stateDirty |= resource->boundMask;
}

void DDI_CALL GetResourceLayout(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource, UINT numSubresources, UINT,
                                UINT* pSwizzleKind, UINT* pTileShapeCode, D3DWDDM2_DDI_SUBRESOURCE_LAYOUT* pLayouts) {
    constexpr UINT kNoTileShape = 255;
    const Resource* const resource = ResourceFrom(hResource);
    if (!resource || !pSwizzleKind || !pLayouts) return;
    const SwizzleKind kind = SwizzleKindOf(resource->Layout());
    *pSwizzleKind = static_cast<UINT>(kind);
    if (kind != SwizzleKind::Linear && pTileShapeCode) *pTileShapeCode = kNoTileShape;
    for (UINT i = 0; i < numSubresources; ++i) pLayouts[i] = LayoutOf(DeviceFrom(hDevice), *resource, i);
}

}  // namespace CORE
