#include "host/placement/surface_placement.h"

namespace host {
namespace {

constexpr uint32_t kControlBlockWidth = 8;
constexpr uint32_t kControlBlockHeight = 4;

uint32_t MipElements(uint32_t elements, uint32_t block, uint32_t mip) {
    return Blocks(std::max<uint64_t>(uint64_t{elements} * block >> mip, 1), block);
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

uint64_t RowsOfMips(const SurfaceShape& shape, uint32_t mipCount) {
    uint64_t rows = 0;
    for (uint32_t mip = 0; mip < mipCount; ++mip) rows += RoundUp(MipHeight(shape, mip), shape.verticalAlignment);
    return rows;
}

PlacedMip Place(const SurfaceShape& shape, uint32_t mip, uint32_t slice, uint32_t sample) {
    const uint64_t plane = uint64_t{slice} * shape.sampleCount + sample;
    return {shape.top + plane * shape.sliceRows + RowsOfMips(shape, mip), shape.left, shape.rowPitch,
            TileShapeOf(shape.tileMode)};
}

uint64_t EndOf(const SurfaceShape& shape, uint32_t mip, uint32_t slice, uint32_t sample) {
    const PlacedMip placed = Place(shape, mip, slice, sample);
    const uint64_t rows = placed.firstRow + MipHeight(shape, mip);
    return RoundUp(rows, placed.tile.Rows()) * shape.rowPitch;
}

}  // namespace host
