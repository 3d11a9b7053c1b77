/*
 * Turns layout requests into heap objects that the caller gives back through DestroyLayout.
 * Placing subresources and copying rows work from such a layout alone, without state of the
 * client. Tiled resources need more: ReserveAddresses obtains an address range and enters a tile
 * table under the layout's pointer, the two mapping methods find that table through TilesOf, and
 * DestroyLayout removes it. As the pointer is the key, the same layout object must be used from
 * reservation to destruction.
 */
#include "host/companions/surface_layout/layout_client.h"

#include "host/companions/surface_layout/layout.h"
#include "host/companions/surface_layout/memory_usage.h"
#include "host/companions/surface_layout/row_copy.h"
#include "host/companions/surface_layout/tile_regions.h"
#include "host/placement/address_space.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace host {
namespace {

constexpr uint32_t kGpuAddressBits = 48;

// Null stands both for a request that could not be laid out and for a failed allocation; callers
// cannot tell them apart.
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

uint32_t LayoutClient::GpuAddressBits() {
    return kGpuAddressBits;
}

// The adapter has no video.
uint32_t LayoutClient::VideoCaps(uint32_t) {
    return 0;
}

// Zeros: no pattern is told.
void LayoutClient::DescribeSwizzlePatterns(uint32_t, std::byte* data, uint32_t size) {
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
    // The bytes are copied over a whole SurfaceLayout below, so any other size is refused first.
    if (!privateData || size != sizeof(SurfaceLayout)) return nullptr;
    SurfaceLayout given;
    std::memcpy(&given, privateData, sizeof given);
    given.request.existingMemory = given.request.existingMemorySize = 0;     // addresses of another process
    if (given.request.flags.Has(LayoutFlag::TiledResource)) return nullptr;  // they have no allocation
    // The given request is laid out anew and the two layouts are compared byte for byte, so a
    // changed pitch or size yields null even when the request itself is valid.
    const std::optional<SurfaceLayout> layout = LayOut(given.request);
    return layout && std::memcmp(&*layout, &given, sizeof given) == 0 ? NewLayout(layout) : nullptr;
}

void LayoutClient::DestroyLayout(SurfaceLayout* layout) {
    // Erasing the table runs its destructor, which releases the address range. It comes before the
    // delete: once the memory is free, a new layout could get the same pointer and meet the old
    // entry.
    if (layout && layout->reservedAddress) {
        const std::scoped_lock lock(mutex_);
        tileTables_.erase(layout);
    }
    delete layout;
}

SubresourcePlace LayoutClient::PlaceSubresource(const SurfaceLayout& layout, uint32_t mip, uint32_t slice,
                                                uint32_t plane) {
    const LayoutRequest& request = layout.request;
    const SurfaceShape shape = ShapeOf(layout, plane);
    const PlacedMip placed = Place(shape, mip, slice);
    // The offset covers whole rows of tiles, and the remainder is told as firstRow. With 32 rows
    // to a tile, one layer, a pitch of 512 and firstRow 40, rowInTile is 8 and the offset is 32 *
    // 512 = 16384.
    const uint64_t rowInTile = placed.firstRow % placed.tile.Rows();
    return {
        .offset = (placed.firstRow - rowInTile) * placed.tile.Layers() * layout.rowPitch,
        .firstRow = static_cast<uint32_t>(rowInTile),
        .firstBytes = placed.left,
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

// --- tiled resources -------------------------------------------------------------------------------------------------

TileTable& LayoutClient::TilesOf(const SurfaceLayout& layout) {
    // The lock covers the lookup only. The reference outlives it because std::map does not move
    // its entries when others come or go. A layout without reserved addresses makes at() throw.
    const std::scoped_lock lock(mutex_);
    return tileTables_.at(&layout);
}

HRESULT LayoutClient::ReserveAddresses(SurfaceLayout& layout, const AddressServices& services) {
    AddressRequest request{.action = AddressAction::Reserve, .size = layout.AllocationSize()};
    // The callback writes the address into the request. On failure the layout keeps its old state
    // and no table is made.
    if (const HRESULT hr = services.request(services.device, &request); Failed(hr)) return hr;
    layout.reservedAddress = request.address;
    const std::scoped_lock lock(mutex_);
    // The table is built in place: it cannot be copied, and a temporary would release the
    // addresses at its end.
    tileTables_.try_emplace(&layout, services, request.address, request.size);
    return S_OK;
}

PackedMips LayoutClient::CountPackedMips(const SurfaceLayout& layout) {
    // With maxLod 9 and a tail that starts at mip 7, 10 - 7 = 3 mips are packed into one tile. A
    // tail start at or past the mip count means that there is no tail.
    const uint32_t mips = layout.request.maxLod + 1;
    return layout.mipTailStart < mips ? PackedMips{mips - layout.mipTailStart, 1} : PackedMips{};
}

HRESULT LayoutClient::UpdateTileMappings(const SurfaceLayout& layout, const TileRegions& regions,
                                         const TileRanges& ranges, std::span<const PoolMemory> pool, bool isNewPool) {
    const auto tiles = TilesIn(layout, regions);
    if (!tiles) return E_OUTOFMEMORY;
    // The ranges are read against the number of tiles found, so the regions must be resolved
    // first. If either step fails, the table is untouched.
    const auto targets = TargetsIn(ranges, pool, tiles->size());
    return targets ? TilesOf(layout).Update(*tiles, *targets, isNewPool) : E_OUTOFMEMORY;
}

HRESULT LayoutClient::CopyTileMappings(const SurfaceLayout& to, const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE& toStart,
                                       const SurfaceLayout& from,
                                       const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE& fromStart,
                                       const D3DWDDM1_3DDI_TILE_REGION_SIZE& size, bool isNewPool) {
    // One size serves both sides, so both lists have the same length, as Update requires.
    const auto written = TilesIn(to, {1, &toStart, &size}), read = TilesIn(from, {1, &fromStart, &size});
    if (!written || !read) return E_OUTOFMEMORY;
    // TargetsOf returns copies, so source and destination may overlap in one resource: all old
    // targets are read before any changes. Source tiles without memory unmap their destinations.
    return TilesOf(to).Update(*written, TilesOf(from).TargetsOf(*read), isNewPool);
}

}  // namespace host
