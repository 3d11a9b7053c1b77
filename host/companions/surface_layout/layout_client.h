// The client that the library gives each adapter.
#pragma once

#include "companions/surface_layout.h"

namespace host {

class LayoutClient final : public SurfaceLayoutClient {
public:
    uint8_t CachePolicy(MemoryUsage usage) override;
    uint8_t AddressSpaceKind(MemoryUsage usage) override;
    uint32_t DisplayCaps() override;
    void DescribeOverlays(uint32_t descriptorTable, std::byte* data, uint32_t size) override;

    SurfaceLayout* CreateLayout(const LayoutRequest& request) override;
    SurfaceLayout* CloneLayout(const SurfaceLayout& layout) override;
    SurfaceLayout* RestoreLayout(const void* privateData, size_t size) override;
    void DestroyLayout(SurfaceLayout* layout) override;

    SubresourcePlace PlaceSubresource(const SurfaceLayout& layout, uint32_t mip, uint32_t slice) override;
    void CopyRows(const SurfaceLayout& layout, void* surface, const SubresourcePlace& place, uint32_t x, uint32_t y,
                  uint32_t z, void* rows, uint32_t pitch, uint32_t rowBytes, uint32_t rowCount,
                  bool toSurface) override;
};

}  // namespace host
