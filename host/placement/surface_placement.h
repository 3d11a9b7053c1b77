// Where the texels of a surface lie. The surface-layout library lays surfaces out by these rules and the GPU reads and
// writes by them, so that what the library says is where the GPU goes.
//
// A surface is one image of rows, `rowPitch` bytes apart. Its mips lie one under the other, each starting at a multiple
// of the vertical alignment; array slice or depth slice s lies s times `sliceRows` lower. Every sample of a
// multisampled surface has a slice of its own. The whole image is cut into tiles of 4 KiB, unless it is linear.
//
// Tiled resources have tiles of 64 KiB instead, and every mip starts with one. Such a tile holds several layers, one
// behind the other: depth slices of a volume, or the samples of one slice. The smallest mips share a tile.
#pragma once

#include "companions/surface_layout.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace host {

constexpr uint64_t RoundUp(uint64_t value, uint64_t step) {
    return (value + step - 1) / step * step;
}
constexpr uint32_t Blocks(uint64_t texels, uint32_t block) {
    return static_cast<uint32_t>((texels + block - 1) / block);
}

// The vertical alignment of everything that the library lays out. Surface states hold it; the commands that set depth,
// stencil and hierarchical-depth surfaces hold neither alignment nor tile mode, and mean this one and TileY.
inline constexpr uint32_t kVerticalAlignment = 4;

// What a surface state holds of a surface. Elements are texels, or blocks of a compressed format.
struct SurfaceShape {
    TileMode tileMode{};
    uint32_t elementBytes = 1;
    uint32_t blockWidth = 1;  // texels of an element
    uint32_t blockHeight = 1;
    uint32_t width = 1;  // of mip 0, in elements
    uint32_t height = 1;
    uint32_t rowPitch = 0;
    uint32_t sliceRows = 0;
    uint32_t verticalAlignment = kVerticalAlignment;  // rows
    uint32_t sampleCount = 1;
    uint32_t left = 0;  // bytes and rows from the base address to the first element: the state's X and Y offset
    uint32_t top = 0;
    bool hasLargeTiles = false;
    bool isVolume = false;       // only with large tiles, as the next one
    uint32_t mipTailStart = 15;  // the first mip that shares a tile; 15: none
};

// The shape of the control or hierarchical-depth surface that belongs to a surface of this many texels: it holds a byte
// for each block of 8 x 4 texels, and all samples share it.
SurfaceShape AuxiliaryShape(uint32_t width, uint32_t height, uint32_t rowPitch, uint32_t sliceRows);

// Elements of a mip.
uint32_t MipWidth(const SurfaceShape& shape, uint32_t mip);
uint32_t MipHeight(const SurfaceShape& shape, uint32_t mip);

// A tile holds columns, a column holds its rows one after the other, for each layer. A linear surface is one endless
// column.
struct TileShape {
    uint8_t columnLog2;  // bytes of a column's row
    uint8_t rowsLog2;
    uint8_t widthLog2;  // bytes of the tile's row
    uint8_t layersLog2 = 0;

    constexpr uint32_t ColumnBytes() const { return 1u << columnLog2; }
    constexpr uint32_t Width() const { return 1u << widthLog2; }
    constexpr uint32_t Rows() const { return 1u << rowsLog2; }
    constexpr uint32_t Layers() const { return 1u << layersLog2; }
    constexpr uint32_t ColumnStep() const { return 1u << (columnLog2 + rowsLog2 + layersLog2); }
};

constexpr TileShape TileShapeOf(TileMode mode) {
    switch (mode) {
        case TileMode::TileW:
            return {3, 5, 7};
        case TileMode::TileX:
            return {9, 3, 9};
        case TileMode::TileY:
            return {4, 5, 7};
        default:
            return {31, 0, 0};
    }
}

TileShape TileShapeOf(const SurfaceShape& shape);

// One row of elements: runs of 2^runLog2 bytes, 2^distanceLog2 bytes apart.
struct PlacedRow {
    uint64_t start = 0;
    uint32_t left = 0;
    uint8_t runLog2 = 31;
    uint8_t distanceLog2 = 31;

    // Where the byte lies that is x bytes right of the row's first one.
    constexpr uint64_t At(uint32_t x) const {
        const uint32_t byte = left + x;
        return start + (uint64_t{byte >> runLog2} << distanceLog2) + (byte & ((1u << runLog2) - 1));
    }

    // Calls run(offset in the surface, bytes since x, length) for each run of the bytes from x to x + count.
    template <class Function>
    void ForEachRun(uint32_t x, uint32_t count, Function&& run) const {
        for (uint32_t done = 0, length; done < count; done += length) {
            const uint32_t inRun = (left + x + done) & ((1u << runLog2) - 1);
            length = std::min((1u << runLog2) - inRun, count - done);
            run(At(x + done), done, length);
        }
    }
};

// One mip of one slice and sample.
struct PlacedMip {
    uint64_t firstRow = 0;
    uint32_t left = 0;
    uint32_t rowPitch = 0;
    TileShape tile{};
    uint32_t layer = 0;  // of its tiles

    // Rows from y on whose bytes lie one column's width after the row above.
    constexpr uint32_t RowsLeftInTile(uint32_t y) const {
        return tile.Rows() - static_cast<uint32_t>((firstRow + y) & (tile.Rows() - 1));
    }

    constexpr PlacedRow Row(uint32_t y) const {
        const uint64_t row = firstRow + y;
        const uint64_t tileRow = row >> tile.rowsLog2;
        const uint64_t rowInTile = row & (tile.Rows() - 1);
        const uint64_t rowsBefore = uint64_t{layer} << tile.rowsLog2;
        return {
            (tileRow * rowPitch << (tile.rowsLog2 + tile.layersLog2)) + ((rowsBefore + rowInTile) << tile.columnLog2),
            left, tile.columnLog2, static_cast<uint8_t>(tile.columnLog2 + tile.rowsLog2 + tile.layersLog2)};
    }
};

// The rule of places. `slice` counts array slices with their cube faces, or depth slices.
PlacedMip Place(const SurfaceShape& shape, uint32_t mip, uint32_t slice, uint32_t sample = 0);

// Rows from a slice's start to the end of its last mip: the least distance of slices.
uint64_t RowsOfMips(const SurfaceShape& shape, uint32_t mipCount);

// Whether the mip is small enough to share a tile with all that follow. `slices` are its depth slices.
bool FitsIntoMipTail(const SurfaceShape& shape, uint32_t mip, uint32_t slices);

// Bytes from the base address to the end of this mip: to its last element in linear memory, else whole tiles.
uint64_t EndOf(const SurfaceShape& shape, uint32_t mip, uint32_t slice, uint32_t sample = 0);

}  // namespace host
