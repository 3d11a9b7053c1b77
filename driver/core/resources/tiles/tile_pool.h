// Memory that tiled resources are mapped to, tile by tile.
#pragma once

#include "driver/core/memory/gpu_allocation.h"

#include <memory>
#include <vector>

namespace CORE {

// A pool's memory, in the order of its tiles. It lives as long as anything is mapped to it.
struct TilePool {
    static constexpr uint64_t kChunkBytes = 8 << 20;
    static constexpr uint64_t kSizeLimit = uint64_t{1} << 32;

    std::vector<GpuAllocation> chunks;
    std::vector<GpuAllocation> retired;  // by a smaller size; the last one is the first to come back

    uint64_t Size() const;
};

// Of a tiled resource, which has addresses but no memory of its own.
struct TileMappings {
    std::shared_ptr<TilePool> pool;               // that its tiles were last mapped to; null before
    std::vector<std::shared_ptr<TilePool>> lost;  // some tiles may lead there, since a change of pools failed halfway
};

struct Resource;

// Gives a new pool its memory. `layout` is that of any chunk; it is taken over, as by AllocateForLayout.
HRESULT AllocateTilePool(Device& device, SurfaceLayout* layout, Resource& resource);

// Makes the memory of an opened resource that of a pool, which has no other.
HRESULT MakeTilePool(Device& device, Resource& resource);

}  // namespace CORE
