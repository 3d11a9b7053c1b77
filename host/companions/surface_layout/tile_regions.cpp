/*
 * Translates regions and ranges of tiles into two flat lists that TileTable::Update pairs up by
 * index. TilesIn turns regions into tile numbers: GridOf describes how a subresource's tiles lie
 * in the address range, and boxes, runs or the whole resource are walked over such grids.
 * TargetsIn then spreads the ranges over that many tiles and finds each one's memory in the pool.
 * Both build their lists without changing any mapping, and give nothing if any part does not fit.
 */
#include "host/companions/surface_layout/tile_regions.h"

#include "ddi/resource_records.h"
#include "host/companions/surface_layout/layout.h"

#include <algorithm>

namespace host {
namespace {

using Start = D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE;
using Size = D3DWDDM1_3DDI_TILE_REGION_SIZE;

// The tiles of one mip of one slice, or of all mips that share a tile.
struct TileGrid {
    // The defaults describe a single tile, which is what a mip tail keeps.
    uint32_t across = 1, down = 1, deep = 1;
    uint32_t rowTiles = 1;    // from a tile to the one below
    uint32_t layerTiles = 0;  // to the one behind
    uint32_t first = 0;
    uint32_t next = 0;  // the subresource that follows

    uint32_t Count() const { return across * down * deep; }
    uint32_t At(uint32_t x, uint32_t y, uint32_t z) const { return first + z * layerTiles + y * rowTiles + x; }
    // Counts across first, then down, then deep. In a grid 4 across and 3 down, number 17 is x 1,
    // y 1, z 1.
    uint32_t At(uint32_t number) const { return At(number % across, number / across % down, number / across / down); }
};

TileGrid GridOf(const SurfaceLayout& layout, uint32_t subresource) {
    const LayoutRequest& request = layout.request;
    const SurfaceShape shape = ShapeOf(layout);
    if (request.type == LayoutType::Buffer)
        return {.across = static_cast<uint32_t>(layout.AllocationSize() / kTileBytes), .next = 1};

    const uint32_t mips = request.maxLod + 1, slice = subresource / mips;
    // Mips past the start of the tail share its tile, so they are all treated as the first mip of
    // the tail.
    const uint32_t mip = std::min(subresource % mips, layout.mipTailStart);
    const TileShape tile = TileShapeOf(shape);
    const PlacedMip placed = Place(shape, mip, slice);
    // Steps are counted in tiles, not bytes. A pitch of 2048 with tiles 512 wide gives 4 tiles to
    // a row; 256 slice rows with 128 to a tile then give a layer step of 2 * 4 = 8.
    const uint32_t rowTiles = layout.rowPitch / tile.Width();
    TileGrid grid{.rowTiles = rowTiles,
                  .layerTiles = layout.sliceRows / tile.Rows() * rowTiles,
                  .first = static_cast<uint32_t>(placed.firstRow / tile.Rows()) * rowTiles};
    const bool isTail = mip == layout.mipTailStart;
    // The tail stands for all remaining mips of its slice, so the next grid is mip 0 of the next
    // slice. With 10 mips, a tail in slice 0 leads to subresource 10.
    grid.next = isTail ? (slice + 1) * mips : subresource + 1;
    if (isTail) return grid;
    grid.across = Blocks(MipWidth(shape, mip) * shape.elementBytes, tile.Width());
    grid.down = Blocks(MipHeight(shape, mip), tile.Rows());
    if (shape.isVolume) grid.deep = Blocks(SliceCount(request, mip), tile.Layers());
    return grid;
}

// Depth slices of a volume are not subresources of their own; array slices are.
uint32_t SubresourceCount(const LayoutRequest& request) {
    return (request.maxLod + 1) * (request.type == LayoutType::Texture3D ? 1 : SliceCount(request, 0));
}

bool AddBox(const TileGrid& grid, const Start& start, const Size& size, std::vector<uint32_t>& tiles) {
    // Sums are taken in 64 bits, so a large start plus a large size cannot wrap round and pass. A
    // box without extent adds nothing and succeeds.
    if (uint64_t{start.X} + size.Width > grid.across || uint64_t{start.Y} + size.Height > grid.down ||
        uint64_t{start.Z} + size.Depth > grid.deep)
        return false;
    for (uint32_t z = 0; z < size.Depth; ++z)
        for (uint32_t y = 0; y < size.Height; ++y)
            for (uint32_t x = 0; x < size.Width; ++x) tiles.push_back(grid.At(start.X + x, start.Y + y, start.Z + z));
    return true;
}

// A run goes on with the next subresource.
bool AddRun(const SurfaceLayout& layout, const Start& start, uint32_t count, std::vector<uint32_t>& tiles) {
    TileGrid grid = GridOf(layout, start.Subresource);
    // The inverse of At(number): the start becomes a place in the counting order.
    uint32_t number = (start.Z * grid.down + start.Y) * grid.across + start.X;
    for (; count > 0; --count, ++number) {
        // Tested before a tile is taken, not after, so a run that ends on the very last tile
        // succeeds. From number 4 in a grid of 6, a run of 3 takes tiles 4 and 5, then tile 0 of
        // the next grid.
        if (number == grid.Count()) {
            if (grid.next >= SubresourceCount(layout.request)) return false;
            grid = GridOf(layout, grid.next);
            number = 0;
        }
        tiles.push_back(grid.At(number));
    }
    return true;
}

bool AddRegion(const SurfaceLayout& layout, const Start& start, const Size& size, std::vector<uint32_t>& tiles) {
    if (start.Subresource >= SubresourceCount(layout.request)) return false;
    const TileGrid grid = GridOf(layout, start.Subresource);
    // AddRun relies on this: it looks for the end of the grid by equality, which a start beyond
    // the end would never meet.
    if (start.X >= grid.across || start.Y >= grid.down || start.Z >= grid.deep) return false;
    return size.bUseBox ? AddBox(grid, start, size, tiles) : AddRun(layout, start, size.NumTiles, tiles);
}

std::vector<uint32_t> AllTiles(const SurfaceLayout& layout) {
    std::vector<uint32_t> tiles;
    for (uint32_t subresource = 0; subresource < SubresourceCount(layout.request);) {
        const TileGrid grid = GridOf(layout, subresource);
        for (uint32_t number = 0; number < grid.Count(); ++number) tiles.push_back(grid.At(number));
        // Following next instead of adding one lists the shared tile of a tail once per slice.
        subresource = grid.next;
    }
    return tiles;
}

// Pool tiles are numbered through all allocations in order. With allocations of 4 and 8 tiles,
// tile 6 is tile 2 of the second.
std::optional<TileTarget> TargetAt(std::span<const PoolMemory> pool, uint64_t tile) {
    for (const PoolMemory& memory : pool) {
        if (tile < memory.tiles) return TileTarget{memory.hAllocation, static_cast<uint32_t>(tile)};
        tile -= memory.tiles;
    }
    return std::nullopt;
}

}  // namespace

std::optional<std::vector<uint32_t>> TilesIn(const SurfaceLayout& layout, const TileRegions& regions) {
    // One region with neither start nor size means the whole resource.
    if (!regions.starts && !regions.sizes && regions.count == 1) return AllTiles(layout);
    if (!regions.starts && regions.count > 1) return std::nullopt;
    std::vector<uint32_t> tiles;
    for (uint32_t i = 0; i < regions.count; ++i) {
        // A lone region without a start begins at the first tile; a region without a size is one
        // tile.
        const Start start = regions.starts ? regions.starts[i] : Start{};
        const Size size = regions.sizes ? regions.sizes[i] : Size{.NumTiles = 1};
        if (!AddRegion(layout, start, size, tiles)) return std::nullopt;
    }
    return tiles;
}

std::optional<std::vector<TileTarget>> TargetsIn(const TileRanges& ranges, std::span<const PoolMemory> pool,
                                                 size_t tiles) {
    // Without counts, a single range covers all tiles; several could not be told apart.
    if (!ranges.tileCounts && ranges.count != 1) return std::nullopt;
    std::vector<TileTarget> targets;
    for (uint32_t range = 0; range < ranges.count; ++range) {
        const uint32_t flags = ranges.flags ? ranges.flags[range] : 0;
        const size_t count = ranges.tileCounts ? ranges.tileCounts[range] : tiles;
        // This check keeps targets.size() at or below tiles, so the subtraction cannot wrap.
        if (count > tiles - targets.size()) return std::nullopt;
        if (flags & (kTileRangeNull | kTileRangeSkip)) {
            // Both kinds carry no allocation. Update unmaps the null ones and passes over the
            // skipped ones; skip wins if both flags are set.
            targets.resize(targets.size() + count, TileTarget{.isSkipped = (flags & kTileRangeSkip) != 0});
            continue;
        }
        if (!ranges.poolOffsets) return std::nullopt;
        for (size_t i = 0; i < count; ++i) {
            // A reused tile stays at the range's offset for its whole length, so many addresses
            // lead to the same memory.
            const auto target =
                TargetAt(pool, uint64_t{ranges.poolOffsets[range]} + (flags & kTileRangeReuseSingleTile ? 0 : i));
            if (!target) return std::nullopt;
            targets.push_back(*target);
        }
    }
    return targets.size() == tiles ? std::optional(std::move(targets)) : std::nullopt;
}

}  // namespace host
