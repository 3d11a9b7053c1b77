#include "host/companions/surface_layout/layout_client.h"

#include "host/companions/surface_layout/layout.h"
#include "host/companions/surface_layout/memory_usage.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace host {
namespace {

// One plane that is neither scaled nor blended; overlays have none of the features that the tables could list.
constexpr uint32_t kDisplayCaps = 0x99;

SurfaceLayout* NewLayout(const std::optional<SurfaceLayout>& layout) {
    return layout ? new (std::nothrow) SurfaceLayout(*layout) : nullptr;
}

bool IsInside(const SurfaceLayout& layout, const LayoutRectangle& r) {
    const LayoutRequest& request = layout.request;
    if (r.mip > request.maxLod || r.plane >= request.planeCount || r.slice >= SliceCount(request, r.mip)) return false;
    const SurfaceShape shape = ShapeOf(layout, r.plane);
    return uint64_t{r.x} + r.rowBytes <= uint64_t{MipWidth(shape, r.mip)} * shape.elementBytes &&
           uint64_t{r.y} + r.rows <= MipHeight(shape, r.mip);
}

// Calls copy(offset in the surface, offset in the rows, bytes) for every run of the rectangle.
template <class Copy>
bool ForEachRun(const SurfaceLayout& layout, const LayoutRectangle& rectangle, uint32_t pitch, Copy&& copy) {
    if (!IsInside(layout, rectangle)) return false;
    const PlacedMip mip = Place(ShapeOf(layout, rectangle.plane), rectangle.mip, rectangle.slice);
    for (uint32_t y = 0; y < rectangle.rows; ++y)
        mip.Row(rectangle.y + y)
            .ForEachRun(rectangle.x, rectangle.rowBytes, [&](uint64_t offset, uint32_t done, uint32_t length) {
                copy(static_cast<size_t>(offset), size_t{y} * pitch + done, length);
            });
    return true;
}

// Most runs of a tiled surface are one column wide, and a copy of known length is a single instruction.
void CopyRun(void* to, const void* from, uint32_t length) {
    constexpr uint32_t kColumn = TileShapeOf(TileMode::TileY).ColumnBytes();
    length == kColumn ? std::memcpy(to, from, kColumn) : std::memcpy(to, from, length);
}

}  // namespace

uint8_t LayoutClient::CachePolicy(MemoryUsage usage) {
    return CachePolicyOf(usage);
}

uint8_t LayoutClient::AddressSpaceKind(MemoryUsage usage) {
    return AddressSpaceKindOf(usage);
}

uint32_t LayoutClient::DisplayCaps() {
    return kDisplayCaps;
}

void LayoutClient::DescribeOverlays(uint32_t, std::byte* data, uint32_t size) {
    std::fill_n(data, size, std::byte{});
}

LayoutDevice* LayoutClient::AttachDevice(void* device, const LayoutCommandCallbacks& callbacks) {
    return new (std::nothrow) LayoutDevice{device, callbacks};
}

void LayoutClient::DetachDevice(LayoutDevice* device) {
    delete device;
}

SurfaceLayout* LayoutClient::CreateLayout(const LayoutRequest& request) {
    return NewLayout(LayOut(request));
}

SurfaceLayout* LayoutClient::CloneLayout(const SurfaceLayout& layout) {
    return NewLayout(layout);
}

// Whoever wrote the data may have written anything: only what the library itself would answer to its request is taken.
SurfaceLayout* LayoutClient::RestoreLayout(const void* privateData, size_t size) {
    if (!privateData || size != sizeof(SurfaceLayout)) return nullptr;
    SurfaceLayout given;
    std::memcpy(&given, privateData, sizeof given);
    given.request.existingMemory = given.request.existingMemorySize = 0;  // addresses of another process
    const std::optional<SurfaceLayout> layout = LayOut(given.request);
    return layout && std::memcmp(&*layout, &given, sizeof given) == 0 ? NewLayout(layout) : nullptr;
}

void LayoutClient::DestroyLayout(SurfaceLayout* layout) {
    delete layout;
}

SubresourcePlace LayoutClient::PlaceSubresource(const SurfaceLayout& layout, uint32_t mip, uint32_t slice,
                                                uint32_t plane) {
    const LayoutRequest& request = layout.request;
    const SurfaceShape shape = ShapeOf(layout, plane);
    const PlacedMip placed = Place(shape, mip, slice);
    const uint64_t rowInTile = placed.firstRow % placed.tile.Rows();
    return {
        .offset = (placed.firstRow - rowInTile) * layout.rowPitch,
        .firstRow = static_cast<uint32_t>(rowInTile),
        .rowPitch = layout.rowPitch,
        .slicePitch = uint64_t{layout.sliceRows} * layout.rowPitch,
        .rowBytes = MipWidth(shape, mip) * shape.elementBytes,
        .rows = MipHeight(shape, mip),
        .slices = request.type == LayoutType::Texture3D ? SliceCount(request, mip) : 1,
    };
}

bool LayoutClient::WriteRows(const SurfaceLayout& layout, void* surface, const LayoutRectangle& rectangle,
                             const void* rows, uint32_t pitch) {
    return ForEachRun(layout, rectangle, pitch, [&](size_t inSurface, size_t inRows, uint32_t length) {
        CopyRun(static_cast<std::byte*>(surface) + inSurface, static_cast<const std::byte*>(rows) + inRows, length);
    });
}

bool LayoutClient::ReadRows(const SurfaceLayout& layout, const void* surface, const LayoutRectangle& rectangle,
                            void* rows, uint32_t pitch) {
    return ForEachRun(layout, rectangle, pitch, [&](size_t inSurface, size_t inRows, uint32_t length) {
        CopyRun(static_cast<std::byte*>(rows) + inRows, static_cast<const std::byte*>(surface) + inSurface, length);
    });
}

}  // namespace host
