// What the runtime asks of an existing resource: where its texels lie, and how detailed a mip may be.
#include "driver/adapter/adapter.h"
#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/resources/resource.h"
#include "driver/core/resources/tiles/tile_walk.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace CORE {
namespace {

// Those above have tiles of 64 KiB, which differ by dimension and size of an element.
enum class SwizzleKind : uint32_t { Linear = 3, TileY = 256, TileX = 257, Other = 258, SmallestLarge = 265 };

SwizzleKind LargeTilesOf(const ResourceDesc& desc) {
    // By log2 of an element's bytes.
    constexpr uint32_t kPlane[] = {265, 266, 266, 267, 267}, kVolume[] = {268, 268, 269, 270, 270};
    if (!TileShapeOf(desc)) return SwizzleKind::Other;
    // The index is a log2: elements of 4 bytes give 2, thus 266 for a plane and 269 for a volume.
    // Sizes have to be powers of two up to 16.
    return SwizzleKind{(desc.IsVolume() ? kVolume : kPlane)[std::countr_zero(desc.Format().elementBytes)]};
}

SwizzleKind SwizzleKindOf(const Resource& resource) {
    const SurfaceLayout& layout = resource.Layout();
    if (layout.IsLinear()) return SwizzleKind::Linear;
    // The order matters: a multisampled surface is Other whatever its tiles, and a tiled resource
    // goes by element size before its tile mode is looked at.
    if (layout.request.sampleCount > 1) return SwizzleKind::Other;
    if (layout.tiledResourceMode) return LargeTilesOf(resource.desc);
    if (layout.tileMode == TileMode::TileX) return SwizzleKind::TileX;
    return layout.tileMode == TileMode::TileY ? SwizzleKind::TileY : SwizzleKind::Other;
}

struct Tile {
    uint32_t bytes;
    uint32_t rowBytes;
};
Tile TileOf(const ResourceDesc& desc, SwizzleKind kind) {
    constexpr uint32_t kSmallTileBytes = 4096;
    // Only LargeTilesOf gives these kinds, and only where a shape exists, so there is one to
    // dereference. A tile 128 elements wide, of 4 bytes each, has rows of 512 bytes.
    if (kind >= SwizzleKind::SmallestLarge) return {kTileBytes, TileShapeOf(desc)->width * desc.Format().elementBytes};
    return {kSmallTileBytes, kind == SwizzleKind::TileX ? 512u : 128u};
}

D3DWDDM2_DDI_SUBRESOURCE_LAYOUT LayoutOf(const Device& device, const Resource& resource, uint32_t subresource) {
    const ResourceDesc& desc = resource.desc;
    const SurfaceLayout& layout = resource.Layout();
    // Planes follow one another in the numbering. With 5 mips and 2 slices, number 13 is plane 1
    // and, from the remainder 3, mip 3 of slice 0.
    const SubresourceIndex index = IndexOf(desc, subresource % desc.SubresourceCount());
    const uint32_t plane = subresource / desc.SubresourceCount();
    // A number past the last plane gets a layout of zeros.
    if (plane >= layout.request.planeCount) return {};
    const SubresourcePlace place =
        device.adapter.layouts->PlaceSubresource(layout, index.mip, resource.slices ? 0 : index.slice, plane);
    if (layout.IsLinear()) {
        return {
            .Offset = place.offset, .RowPitch = place.rowPitch, .DepthPitch = static_cast<uint32_t>(place.slicePitch)};
    }
    const Tile tile = TileOf(desc, SwizzleKindOf(resource));
    // Places in tiled surfaces are given in tiles, not bytes. For TileY with a pitch of 1024, a
    // row has 8 tiles of 4096 bytes, so 32768; an offset of 65536 is then row 2, and firstBytes of
    // 256 is column 2. Offset packs both as 0x20002, with the row in the upper half.
    const uint32_t bytesOfTileRow = place.rowPitch / tile.rowBytes * tile.bytes;
    const auto column = static_cast<uint16_t>(place.firstBytes / tile.rowBytes);
    const auto row = static_cast<uint16_t>(place.offset / bytesOfTileRow);
    return {.Offset = column | uint32_t{row} << 16, .RowPitch = bytesOfTileRow, .PlanePitch = {layout.sliceRows}};
}

}  // namespace

// In 1/256 levels. A thread that creates a view meanwhile sees the old value or the new one, and binding the view takes
// the newest.
void DDI_CALL SetResourceMinLOD(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource, FLOAT minLOD) {
    constexpr float kLargestLod = 14, kHalfAStep = 1.0f / 512;
    Resource* const resource = ResourceFrom(hResource);
    if (!resource) return;
    // Clamping would let a NaN through, and converting that to an integer is undefined.
    const float lod = std::isnan(minLOD) ? 0 : std::clamp(minLOD, 0.0f, kLargestLod);
    // Half a step makes the cast round to the nearest: 1.3 becomes 333, not 332.
    resource->surfaceState.Set<surface::kMinimumLod>(static_cast<uint32_t>((lod + kHalfAStep) * 256));
    // Where the resource is bound already, nothing else here would have the changed state sent.
    DeviceFrom(hDevice).marks.stateDirty |= resource->boundMask;
}

void DDI_CALL GetResourceLayout(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource, UINT numSubresources, UINT,
                                UINT* pSwizzleKind, UINT* pTileShapeCode, D3DWDDM2_DDI_SUBRESOURCE_LAYOUT* pLayouts) {
    constexpr UINT kNoTileShape = 255;
    const Resource* const resource = ResourceFrom(hResource);
    if (!resource || !pSwizzleKind || !pLayouts) return;
    const SwizzleKind kind = SwizzleKindOf(*resource);
    *pSwizzleKind = static_cast<UINT>(kind);
    if (kind != SwizzleKind::Linear && pTileShapeCode) *pTileShapeCode = kNoTileShape;
    for (UINT i = 0; i < numSubresources; ++i) pLayouts[i] = LayoutOf(DeviceFrom(hDevice), *resource, i);
}

}  // namespace CORE
