/*
 * Keeps the memory of tile pools as a list of chunks that grows and shrinks at its end. Shrinking
 * frees nothing, because tiles may still be mapped there: chunks move to the retired list, and
 * Grow takes them back before it allocates. The pool resource's own allocation, main, holds no
 * memory, only the layout from which AddChunk derives new chunks. Shared pools are one chunk and
 * keep their size.
 */
#include "driver/core/resources/tiles/tile_pool.h"

#include "driver/adapter/adapter.h"
#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/resources/resource.h"

#include <numeric>

namespace CORE {
namespace {

// All chunks are alike but for their size.
HRESULT AddChunk(Device& device, Resource& resource, uint64_t bytes) {
    LayoutRequest request = resource.main.layout->request;
    request.width = bytes;
    GpuAllocation chunk;
    SurfaceLayout* const layout = device.adapter.layouts->CreateLayout(request);
    if (const HRESULT hr = AllocateForLayout(device, layout, resource.hRTResource, chunk); Failed(hr)) return hr;
    resource.tilePool->chunks.push_back(std::move(chunk));
    return S_OK;
}

void MoveLast(std::vector<GpuAllocation>& from, std::vector<GpuAllocation>& to) {
    // Turns the order round: when B and C retire from A B C, the list becomes C B, and growth
    // brings back B and then C, each at its old offset. The source must not be empty.
    to.push_back(std::move(from.back()));
    from.pop_back();
}

// The first chunk goes only with all others, and then in their order.
void Shrink(TilePool& pool, uint64_t excess, bool isEmptied) {
    pool.retired.reserve(pool.retired.size() + pool.chunks.size());  // or nothing moves
    if (isEmptied) {
        std::ranges::move(pool.chunks, std::back_inserter(pool.retired));
        return pool.chunks.clear();
    }
    // Only chunks that lie wholly in the excess go. From 24 MB down to 10 MB the excess is 14: one
    // chunk of 8 goes, 6 are left, and the pool stays at 16 MB.
    while (pool.chunks.size() > 1 && pool.chunks.back().surfaceSize <= excess) {
        excess -= pool.chunks.back().surfaceSize;
        MoveLast(pool.chunks, pool.retired);
    }
}

// After a failure the pool keeps what it got.
HRESULT Grow(Device& device, Resource& resource, uint64_t missing) {
    TilePool& pool = *resource.tilePool;
    HRESULT hr = S_OK;
    // Rounds up to whole chunks: 10 MB missing bring two.
    for (uint64_t bytes = 0; bytes < missing && Succeeded(hr); bytes += TilePool::kChunkBytes) {
        if (pool.retired.empty())
            hr = AddChunk(device, resource, TilePool::kChunkBytes);
        else
            MoveLast(pool.retired, pool.chunks);
    }
    return hr;
}

}  // namespace

uint64_t TilePool::Size() const {
    return std::transform_reduce(chunks.begin(), chunks.end(), uint64_t{0}, std::plus(),
                                 [](const GpuAllocation& chunk) { return chunk.surfaceSize; });
}

HRESULT AllocateTilePool(Device& device, SurfaceLayout* layout, Resource& resource) {
    if (!layout) return E_OUTOFMEMORY;
    resource.main.device = &device;
    // Has to be set before AddChunk, which copies its request.
    resource.main.layout = layout;
    resource.tilePool = std::make_shared<TilePool>();
    // Others open a shared pool as one piece.
    const uint64_t size = resource.desc.ByteSize();
    return resource.desc.IsShared() ? AddChunk(device, resource, size) : Grow(device, resource, size);
}

HRESULT MakeTilePool(Device& device, Resource& resource) {
    auto pool = std::make_shared<TilePool>();
    // Allocates before main is moved from, so that a throw here leaves the resource as it was.
    pool->chunks.reserve(1);
    pool->chunks.push_back(std::move(resource.main));
    resource.tilePool = std::move(pool);
    resource.main.device = &device;
    // The layout went with the memory into the chunk, so main gets a copy of its own.
    resource.main.layout = device.adapter.layouts->CloneLayout(*resource.tilePool->chunks[0].layout);
    return resource.main.layout ? S_OK : E_OUTOFMEMORY;
}

void DDI_CALL ResizeTilePool(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hTilePool, UINT64 newSize) {
    Device& device = DeviceFrom(hDevice);
    Resource* const resource = ResourceFrom(hTilePool);
    if (!resource || !resource->tilePool) return ReportError(device, E_INVALIDARG, ErrorSite::TilePool);
    if (newSize >= TilePool::kSizeLimit) return ReportError(device, E_OUTOFMEMORY, ErrorSite::TilePool);
    if (resource->desc.IsShared()) return WriteSwTagEvent(device, DriverEvent::SharedPoolResized);

    TilePool& pool = *resource->tilePool;
    const uint64_t size = pool.Size();
    // Compared with what the pool really holds, which may be more than was last asked for.
    if (newSize <= size) return Shrink(pool, size - newSize, newSize == 0);
    if (Failed(Grow(device, *resource, newSize - size))) ReportError(device, E_OUTOFMEMORY, ErrorSite::TilePoolMemory);
}

}  // namespace CORE
