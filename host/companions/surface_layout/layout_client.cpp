#include "host/companions/surface_layout/layout_client.h"

#include "host/companions/surface_layout/layout.h"
#include "host/companions/surface_layout/memory_usage.h"
#include "host/companions/surface_layout/row_copy.h"
#include "host/placement/address_space.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace host {
namespace {

// The driver hands it on; only the runtime reads it.
constexpr uint32_t kDisplayCaps = 0x99;

SurfaceLayout* NewLayout(const std::optional<SurfaceLayout>& layout) {
    return layout ? new (std::nothrow) SurfaceLayout(*layout) : nullptr;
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

// The adapter has no video.
uint32_t LayoutClient::VideoCaps(uint32_t) {
    return 0;
}

// Zeros: the display has no overlays.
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
    return CopyToSurface(layout, static_cast<std::byte*>(surface), rectangle, static_cast<const std::byte*>(rows),
                         pitch);
}

bool LayoutClient::ReadRows(const SurfaceLayout& layout, const void* surface, const LayoutRectangle& rectangle,
                            void* rows, uint32_t pitch) {
    return CopyFromSurface(layout, static_cast<const std::byte*>(surface), rectangle, static_cast<std::byte*>(rows),
                           pitch);
}

}  // namespace host
