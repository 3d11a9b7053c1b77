// What the runtime's regions and ranges of tiles mean.
#pragma once

#include "host/companions/surface_layout/tile_table.h"

#include <optional>

namespace host {

// The tiles of regions in their order, counted from the resource's first address. Nothing when they leave the resource.
std::optional<std::vector<uint32_t>> TilesIn(const SurfaceLayout& layout, const TileRegions& regions);

// What so many tiles get; nothing when the ranges say it of another number, or lie outside the pool.
std::optional<std::vector<TileTarget>> TargetsIn(const TileRanges& ranges, std::span<const PoolMemory> pool,
                                                 size_t tiles);

}  // namespace host
