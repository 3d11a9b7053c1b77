// The client that the library gives each adapter.
#pragma once

#include "companions/surface_layout.h"
#include "host/companions/surface_layout/tile_table.h"

#include <map>
#include <mutex>

namespace host {

// Keeps no list of the layouts it hands out; the tables of tiled resources are its only state
// besides the mutex.
class LayoutClient final : public SurfaceLayoutClient {
public:
    uint8_t CachePolicy(MemoryUsage usage) override;
    uint8_t AddressSpaceKind(MemoryUsage usage) override;
    uint32_t GpuAddressBits() override;
    uint32_t VideoCaps(uint32_t dxgiFormat) override;
    void DescribeSwizzlePatterns(uint32_t descriptorTable, std::byte* data, uint32_t size) override;

    // Null when the allocation fails; otherwise the caller owns the result until DetachDevice.
    LayoutDevice* AttachDevice(void* device, const LayoutCommandCallbacks& callbacks) override;
    void DetachDevice(LayoutDevice* device) override;

    SurfaceLayout* CreateLayout(const LayoutRequest& request) override;
    SurfaceLayout* CloneLayout(const SurfaceLayout& layout) override;
    SurfaceLayout* RestoreLayout(const void* privateData, size_t size) override;
    // Accepts null.
    void DestroyLayout(SurfaceLayout* layout) override;

    SubresourcePlace PlaceSubresource(const SurfaceLayout& layout, uint32_t mip, uint32_t slice,
                                      uint32_t plane) override;
    // Both copies return false and copy nothing when the rectangle leaves the surface.
    bool WriteRows(const SurfaceLayout& layout, void* surface, const LayoutRectangle& rectangle, const void* rows,
                   uint32_t pitch) override;
    bool ReadRows(const SurfaceLayout& layout, const void* surface, const LayoutRectangle& rectangle, void* rows,
                  uint32_t pitch) override;

    // Must succeed before a layout is passed to either mapping method, since both look up the
    // table that it enters.
    HRESULT ReserveAddresses(SurfaceLayout& layout, const AddressServices& services) override;
    PackedMips CountPackedMips(const SurfaceLayout& layout) override;
    HRESULT UpdateTileMappings(const SurfaceLayout& layout, const TileRegions& regions, const TileRanges& ranges,
                               std::span<const PoolMemory> pool, bool isNewPool) override;
    HRESULT CopyTileMappings(const SurfaceLayout& to, const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE& toStart,
                             const SurfaceLayout& from, const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE& fromStart,
                             const D3DWDDM1_3DDI_TILE_REGION_SIZE& size, bool isNewPool) override;

private:
    // Takes mutex_ itself, so it must not be called with the mutex held.
    TileTable& TilesOf(const SurfaceLayout& layout);

    // Guards the map, not the contents of a table: Update runs after the lock is gone.
    std::mutex mutex_;
    // Keyed by the layout's address rather than its contents, so a clone does not find the table
    // of its original. Erasing an entry releases its addresses.
    std::map<const SurfaceLayout*, TileTable> tileTables_;  // of tiled resources
};

}  // namespace host
