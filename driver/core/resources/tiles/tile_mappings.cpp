/*
 * Gives tiled resources their address range, changes which pool memory their tiles lead to, and
 * places barriers between resources that share tiles. The layout library does the mapping itself;
 * ChangeMappings wraps each such call and records in TileMappings which pools the tiles may lead
 * to. That record is kept by pool, not by tile, so ReferenceTiles notes every chunk of those pools
 * for a batch, and the barrier looks through the same chunks to see whether the batch can have
 * touched a resource at all.
 */
#include "driver/core/resources/tiles/tile_mappings.h"

#include "driver/adapter/adapter.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/tiles/address_requests.h"
#include "driver/core/resources/views/views.h"

#include <algorithm>
#include <new>

namespace CORE {

HRESULT ReserveTiles(Device& device, SurfaceLayout* layout, Resource& resource) {
    // A null layout means that making it failed, which is reported here so that callers can pass
    // the result straight on.
    if (!layout) return E_OUTOFMEMORY;
    GpuAllocation& memory = resource.main;
    memory.device = &device;
    memory.layout = layout;
    resource.tiles = std::make_unique<TileMappings>();
    memory.tiles = resource.tiles.get();
    memory.usage = layout->request.usage;
    memory.belongsToResource = true;
    // Doesn't throw, so that lack of memory comes back as a result. The resource already holds the
    // layout by now.
    memory.deferredPlace = new (std::nothrow) DeferredMemory;
    if (!memory.deferredPlace) return E_OUTOFMEMORY;
    const HRESULT hr = device.adapter.layouts->ReserveAddresses(*layout, AddressServicesOf(device));
    memory.gpuAddress = memory.commandAddress = layout->reservedAddress;
    return hr;
}

namespace {

template <class Visit>
void ForEachChunk(const TileMappings& tiles, Visit visit) {
    const auto visitAll = [&](TilePool& pool) {
        std::ranges::for_each(pool.chunks, visit);
        std::ranges::for_each(pool.retired, visit);  // what is mapped there stays so
    };
    // The pool of the last successful change comes first, then those that a failed change may have
    // left some tiles in.
    if (tiles.pool) visitAll(*tiles.pool);
    for (const auto& pool : tiles.lost) visitAll(*pool);
}

}  // namespace

void ReferenceTiles(Device& device, const TileMappings& tiles, bool write) {
    ForEachChunk(tiles, [&](GpuAllocation& chunk) { ReferenceAllocation(device, chunk, write); });
}

void EndEarlierUse(Device& device, UINT flags) {
    static_assert(kTileMappingNoOverwrite == kTileCopyNoOverwrite);
    // Without the promise the open batch is submitted first, so that the signal which a tile
    // update waits for comes after its commands. With it the batch stays open, and the change may
    // overtake commands recorded earlier.
    if (!(flags & kTileMappingNoOverwrite)) FlushDevice(device);
}

// --- mappings --------------------------------------------------------------------------------------------------------

namespace {

// What a batch uses was noted for its first use, and there may be more now.
void NoteMapped(Device& device, const Resource& resource) {
    // A last write at or after the batch's fence means that this batch writes the resource, so the
    // chunks are noted as written too.
    if (IsInBatch(device, resource.main))
        ReferenceTiles(device, *resource.tiles, resource.main.lastWriteFence >= device.commands.batchFence);
}

// Runs update(whether the resource changes its pool).
template <class Update>
HRESULT ChangeMappings(Device& device, Resource& resource, const std::shared_ptr<TilePool>& pool, Update update) {
    TileMappings& tiles = *resource.tiles;
    // A null pool is never a new one: the resource then keeps the pool that it has.
    const bool isNewPool = pool && tiles.pool != pool;
    // Makes room before any tile changes, so that the push_back after a failure needn't allocate.
    if (isNewPool) tiles.lost.reserve(tiles.lost.size() + 1);
    const HRESULT hr = update(isNewPool);
    if (Failed(hr)) {
        // Tiles may now lead to either pool. If a change from pool A to B fails, A stays the
        // current one and B joins the lost ones, once however often it fails; a later success with
        // B makes it current and empties the list.
        if (isNewPool && !std::ranges::count(tiles.lost, pool)) tiles.lost.push_back(pool);
    } else if (isNewPool) {
        tiles.pool = pool;
        tiles.lost.clear();
        // Happens whatever flags the caller gave, since EndEarlierUse may have left the batch
        // open.
        FlushDevice(device);
    }
    // After a failure too, as part of the tiles may have moved.
    NoteMapped(device, resource);
    return hr;
}

// Retired chunks are left out, so new mappings can reach only the pool's present size. Sizes are
// in tiles: 8 MB make 128 tiles of 64 KB. Without a pool the list is empty.
std::vector<PoolMemory> MemoryOf(const TilePool* pool) {
    std::vector<PoolMemory> memory;
    for (size_t i = 0; pool && i < pool->chunks.size(); ++i)
        memory.push_back(
            {pool->chunks[i].hAllocation, static_cast<uint32_t>(pool->chunks[i].allocationSize / kTileBytes)});
    return memory;
}

HRESULT Reported(Device& device, HRESULT hr, ErrorSite site) {
    if (Failed(hr)) ReportError(device, hr, site);
    return hr;
}

}  // namespace

HRESULT DDI_CALL UpdateTileMappings(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hTiledResource, UINT numRegions,
                                    const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE* pRegionStarts,
                                    const D3DWDDM1_3DDI_TILE_REGION_SIZE* pRegionSizes, D3D10DDI_HRESOURCE hTilePool,
                                    UINT numRanges, const UINT* pRangeFlags, const UINT* pPoolOffsets,
                                    const UINT* pRangeTileCounts, UINT flags) {
    Device& device = DeviceFrom(hDevice);
    Resource *const resource = ResourceFrom(hTiledResource), *const poolResource = ResourceFrom(hTilePool);
    // The pool may be missing, but a resource given as one has to be a pool. This comes before the
    // flush, so a bad call leaves the batch alone.
    if (!resource || !resource->tiles || (poolResource && !poolResource->tilePool))
        return Reported(device, E_INVALIDARG, ErrorSite::TileMappings);
    EndEarlierUse(device, flags);

    // Without a pool it goes on with the one that it has.
    const std::shared_ptr<TilePool> pool = poolResource ? poolResource->tilePool : resource->tiles->pool;
    const HRESULT hr = ChangeMappings(device, *resource, pool, [&](bool isNewPool) {
        // The library gets to the addresses through the services that ReserveTiles handed it, and
        // learns from isNewPool that the earlier mappings belong to another pool.
        return device.adapter.layouts->UpdateTileMappings(
            *resource->main.layout, {numRegions, pRegionStarts, pRegionSizes},
            {numRanges, pRangeFlags, pPoolOffsets, pRangeTileCounts}, MemoryOf(pool.get()), isNewPool);
    });
    return Reported(device, hr, ErrorSite::TileMappings);
}

HRESULT DDI_CALL CopyTileMappings(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hDst,
                                  const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE* pDstStart, D3D10DDI_HRESOURCE hSrc,
                                  const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE* pSrcStart,
                                  const D3DWDDM1_3DDI_TILE_REGION_SIZE* pRegionSize, UINT flags) {
    Device& device = DeviceFrom(hDevice);
    Resource *const to = ResourceFrom(hDst), *const from = ResourceFrom(hSrc);
    if (!to || !to->tiles || !from || !from->tiles || !pDstStart || !pSrcStart || !pRegionSize)
        return Reported(device, E_INVALIDARG, ErrorSite::CopyTileMappings);
    EndEarlierUse(device, flags);

    // Copied mappings lead into the source's pool, so the destination changes over to it. If the
    // source was never mapped, the pool is null and the destination keeps its own.
    const HRESULT hr = ChangeMappings(device, *to, from->tiles->pool, [&](bool isNewPool) {
        return device.adapter.layouts->CopyTileMappings(*to->main.layout, *pDstStart, *from->main.layout, *pSrcStart,
                                                        *pRegionSize, isNewPool);
    });
    return Reported(device, hr, ErrorSite::CopyTileMappings);
}

void DDI_CALL GetMipPacking(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hTiledResource, UINT* pNumPackedMips,
                            UINT* pNumTiles) {
    const Resource* const resource = ResourceFrom(hTiledResource);
    PackedMips packed;
    if (resource && resource->tiles)
        packed = DeviceFrom(hDevice).adapter.layouts->CountPackedMips(*resource->main.layout);
    // The runtime may ask for just one of the numbers. For a resource without tiles they are the
    // defaults of PackedMips.
    if (pNumPackedMips) *pNumPackedMips = packed.mips;
    if (pNumTiles) *pNumTiles = packed.tiles;
}

// --- the barrier between resources that share tiles ------------------------------------------------------------------

namespace {

// The runtime hands over the address of a handle, and all handles are alike.
Resource* ResourceBehind(UINT type, const void* handle) {
    const void* const object = static_cast<const D3D10DDI_HRESOURCE*>(handle)->pDrvPrivate;
    switch (type) {
        case D3D10DDI_HT_RESOURCE:
            return ObjectIn<Resource>(object);
        case D3D10DDI_HT_SHADERRESOURCEVIEW:
        case D3D10DDI_HT_RENDERTARGETVIEW:
        case D3D10DDI_HT_DEPTHSTENCILVIEW:
        case D3D11DDI_HT_UNORDEREDACCESSVIEW: {
            // Goes by the handle and not by cachedResource, which may be out of date once
            // identities have rotated.
            const View* const view = ObjectIn<View>(object);
            return view ? ResourceFrom(view->hResource) : nullptr;
        }
        default:
            return nullptr;
    }
}

// Of a resource without a pool nobody knows who shares its memory.
bool MayBeInBatch(const Device& device, const Resource* resource) {
    // No resource, as for an unknown handle type, asks for no barrier.
    if (!resource) return false;
    // In doubt the answer is yes: a needless barrier costs time, a missing one gives wrong
    // contents.
    bool isUsed = !resource->tiles || !resource->tiles->pool;
    if (!isUsed) ForEachChunk(*resource->tiles, [&](GpuAllocation& chunk) { isUsed |= IsInBatch(device, chunk); });
    return isUsed;
}

}  // namespace

void DDI_CALL TiledResourceBarrier(D3D10DDI_HDEVICE hDevice, UINT beforeType, const void* phBefore, UINT afterType,
                                   const void* phAfter) {
    Device& device = DeviceFrom(hDevice);
    // Room for both barriers is taken at once, so that the second can't fail after the first.
    if (Failed(BeginGraphicsCall(device, {.commands = 2 * kBarrierBytes}))) return;
    // A missing side stands for any resource. Testing this first also keeps ResourceBehind from
    // reading through a null pointer.
    const bool isForAll = !phBefore || !phAfter || phBefore == phAfter;
    if (isForAll || MayBeInBatch(device, ResourceBehind(beforeType, phBefore)))
        ForceBarrier(device, Barrier::FullCacheFlush);
    // The sides are judged apart: the first barrier finishes what was done through the earlier
    // resource, this one drops what the caches hold of the later.
    if (isForAll || MayBeInBatch(device, ResourceBehind(afterType, phAfter)))
        ForceBarrier(device, Barrier::ReadCacheInvalidate);
}

}  // namespace CORE
