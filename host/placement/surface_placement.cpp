/*
 * Turns a mip, slice and sample of a surface into the row, byte offset and tile layer where it
 * starts, and into the bytes up to its end. Place adds up the slices before, the mips above and,
 * for the smallest mips, the spot in their shared tile; EndOf builds on it. Nothing is stored:
 * each answer comes from the SurfaceShape alone, so its sliceRows and mipTailStart must already
 * fit the mips.
 */
#include "host/placement/surface_placement.h"

#include <bit>

namespace host {
namespace {

constexpr uint32_t kControlBlockWidth = 8;
constexpr uint32_t kControlBlockHeight = 4;

// Goes back to texels before halving and rounds up to blocks afterwards: 5 blocks of 4 texels are
// 20, mip 2 has 5 of them and takes 2 blocks, where halving the blocks would give 1.
uint32_t MipElements(uint32_t elements, uint32_t block, uint32_t mip) {
    return Blocks(std::max<uint64_t>(uint64_t{elements} * block >> mip, 1), block);
}

// Where a mip of the tail lies in its tile. Each has half the width that the ones before have left, as long as that is
// a multiple of what a surface state can name; the last ones lie below one another.
struct TailPlace {
    uint32_t x, y;  // elements, rows
};
// With 4-byte elements in a plane the tile is 128 elements wide: numbers 0, 1 and 2 start at x 0,
// 64 and 96, number 5 at 124, and number 6 also at 124 but 4 rows lower.
TailPlace PlaceInTail(const SurfaceShape& shape, uint32_t numberInTail) {
    constexpr uint32_t kOffsetStep = 4;
    const uint32_t width = TileShapeOf(shape).Width() / shape.elementBytes;
    const auto left = std::max(width >> numberInTail, kOffsetStep);
    const auto lastBeside = static_cast<uint32_t>(std::countr_zero(width / kOffsetStep));
    return {width - left, numberInTail > lastBeside ? (numberInTail - lastBeside) * kOffsetStep : 0};
}

}  // namespace

SurfaceShape AuxiliaryShape(uint32_t width, uint32_t height, uint32_t rowPitch, uint32_t sliceRows) {
    return {
        .tileMode = TileMode::TileY,
        .blockWidth = kControlBlockWidth,
        .blockHeight = kControlBlockHeight,
        .width = Blocks(width, kControlBlockWidth),
        .height = Blocks(height, kControlBlockHeight),
        .rowPitch = rowPitch,
        .sliceRows = sliceRows,
    };
}

uint32_t MipWidth(const SurfaceShape& shape, uint32_t mip) {
    return MipElements(shape.width, shape.blockWidth, mip);
}

uint32_t MipHeight(const SurfaceShape& shape, uint32_t mip) {
    return MipElements(shape.height, shape.blockHeight, mip);
}

TileShape TileShapeOf(const SurfaceShape& shape) {
    // By log2 of an element's bytes.
    static constexpr TileShape kPlane[] = {{4, 8, 8}, {4, 7, 9}, {4, 7, 9}, {4, 6, 10}, {4, 6, 10}};
    static constexpr TileShape kFourSamples[] = {{4, 7, 7, 2}, {4, 6, 8, 2}, {4, 6, 8, 2}, {4, 5, 9, 2}, {4, 5, 9, 2}};
    static constexpr TileShape kVolume[] = {{4, 5, 6, 5}, {4, 5, 6, 5}, {4, 5, 7, 4}, {4, 4, 8, 4}, {4, 4, 8, 4}};
    if (!shape.hasLargeTiles) return TileShapeOf(shape.tileMode);
    // The log2 is the index into the tables, so elementBytes has to be a power of two no greater
    // than 16.
    const auto element = std::countr_zero(shape.elementBytes);
    return shape.isVolume ? kVolume[element] : shape.sampleCount > 1 ? kFourSamples[element] : kPlane[element];
}

bool FitsIntoMipTail(const SurfaceShape& shape, uint32_t mip, uint32_t slices) {
    const TileShape tile = TileShapeOf(shape);
    return MipWidth(shape, mip) * shape.elementBytes <= tile.Width() / 2 && MipHeight(shape, mip) <= tile.Rows() / 2 &&
           (!shape.isVolume || slices <= tile.Layers() / 2);
}

uint64_t RowsOfMips(const SurfaceShape& shape, uint32_t mipCount) {
    const uint32_t alignment = shape.hasLargeTiles ? TileShapeOf(shape).Rows() : shape.verticalAlignment;
    const uint32_t whole = shape.hasLargeTiles ? std::min(mipCount, shape.mipTailStart) : mipCount;
    // The tail counts as one tile's rows, however many mips share it. When mipCount equals
    // mipTailStart it adds nothing, and Place relies on that to find the row where the tail
    // starts.
    uint64_t rows = whole < mipCount ? alignment : 0;
    for (uint32_t mip = 0; mip < whole; ++mip) rows += RoundUp(MipHeight(shape, mip), alignment);
    return rows;
}

PlacedMip Place(const SurfaceShape& shape, uint32_t mip, uint32_t slice, uint32_t sample) {
    // With four samples and four layers to a tile, sample 2 of slice 3 is plane 14: three times
    // sliceRows down, in layer 2.
    const uint64_t plane = uint64_t{slice} * shape.sampleCount + sample;
    const TileShape tile = TileShapeOf(shape);
    PlacedMip placed{.firstRow = shape.top + (plane >> tile.layersLog2) * shape.sliceRows,
                     .left = shape.left,
                     .rowPitch = shape.rowPitch,
                     .tile = tile,
                     .layer = static_cast<uint32_t>(plane) & (tile.Layers() - 1)};
    if (shape.hasLargeTiles && mip >= shape.mipTailStart) {
        const TailPlace inTail = PlaceInTail(shape, mip - shape.mipTailStart);
        placed.left += inTail.x * shape.elementBytes;
        placed.firstRow += inTail.y;
        mip = shape.mipTailStart;
    }
    placed.firstRow += RowsOfMips(shape, mip);
    return placed;
}

uint64_t EndOf(const SurfaceShape& shape, uint32_t mip, uint32_t slice, uint32_t sample) {
    const PlacedMip placed = Place(shape, mip, slice, sample);
    const uint64_t rows = placed.firstRow + MipHeight(shape, mip);
    if (shape.tileMode == TileMode::Linear)
        return (rows - 1) * shape.rowPitch + shape.left + uint64_t{MipWidth(shape, mip)} * shape.elementBytes;
    // A row of tiles takes a pitch for each row of each layer: with 64 rows and 4 layers, 70 rows
    // round up to 128 and take 512 pitches.
    return RoundUp(rows, placed.tile.Rows()) * placed.tile.Layers() * shape.rowPitch;
}

}  // namespace host
