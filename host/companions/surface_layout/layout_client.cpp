#include "host/companions/surface_layout/layout_client.h"

#include "host/companions/surface_layout/memory_usage.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace host {
namespace {

// One plane that is neither scaled nor blended; overlays have none of the features that the tables could list.
constexpr uint32_t kDisplayCaps = 0x99;

constexpr uint64_t kPageSize = 4096;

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

SurfaceLayout* LayoutClient::CreateLayout(const LayoutRequest& request) {
    if (request.type != LayoutType::Buffer || request.width == 0) return nullptr;
    SurfaceLayout layout;
    layout.type = request.type;
    layout.format = request.format;
    layout.elementBytes = 1;
    layout.flags = request.flags;
    layout.width = request.width;
    layout.height = 1;
    layout.usage = request.usage;
    layout.rowPitch = request.width;
    layout.sliceRows = 1;
    layout.size = (uint64_t{request.width} + kPageSize - 1) / kPageSize * kPageSize;
    return new (std::nothrow) SurfaceLayout(layout);
}

SurfaceLayout* LayoutClient::CloneLayout(const SurfaceLayout& layout) {
    return new (std::nothrow) SurfaceLayout(layout);
}

SurfaceLayout* LayoutClient::RestoreLayout(const void* privateData, size_t size) {
    if (!privateData || size != sizeof(SurfaceLayout)) return nullptr;
    SurfaceLayout layout;
    std::memcpy(&layout, privateData, sizeof layout);
    return layout.type == LayoutType::Buffer ? CloneLayout(layout) : nullptr;
}

void LayoutClient::DestroyLayout(SurfaceLayout* layout) {
    delete layout;
}

SubresourcePlace LayoutClient::PlaceSubresource(const SurfaceLayout& layout, uint32_t, uint32_t) {
    return {
        .rowPitch = layout.rowPitch, .slicePitch = layout.rowPitch, .rowBytes = layout.width, .rows = 1, .slices = 1};
}

void LayoutClient::CopyRows(const SurfaceLayout&, void* surface, const SubresourcePlace& place, uint32_t x, uint32_t,
                            uint32_t, void* rows, uint32_t, uint32_t rowBytes, uint32_t rowCount, bool toSurface) {
    if (rowCount == 0) return;
    std::byte* bytes = static_cast<std::byte*>(surface) + place.offset + x;
    toSurface ? std::memcpy(bytes, rows, rowBytes) : std::memcpy(rows, bytes, rowBytes);
}

}  // namespace host
