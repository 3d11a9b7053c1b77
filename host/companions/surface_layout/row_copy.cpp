#include "host/companions/surface_layout/row_copy.h"

#include "host/companions/surface_layout/layout.h"

#include <algorithm>
#include <cstring>

namespace host {
namespace {

bool IsInside(const SurfaceLayout& layout, const LayoutRectangle& r) {
    const LayoutRequest& request = layout.request;
    if (r.mip > request.maxLod || r.plane >= request.planeCount || r.slice >= SliceCount(request, r.mip)) return false;
    const SurfaceShape shape = ShapeOf(layout, r.plane);
    if (r.sample >= shape.sampleCount) return false;
    return uint64_t{r.x} + r.rowBytes <= uint64_t{MipWidth(shape, r.mip)} * shape.elementBytes &&
           uint64_t{r.y} + r.rows <= MipHeight(shape, r.mip);
}

// One side of a copy: where it begins, and the bytes from there to the next row and to the next column.
template <class Byte>
struct Side {
    Byte* first;
    size_t rowStep;
    size_t columnStep;
};

// Columns that lie side by side. There are several only when they have the common width.
struct Block {
    uint32_t columns;
    uint32_t columnBytes;
    uint32_t rows;
};

// Nearly every column of a tiled surface has this width, and copies of a known length need no call.
constexpr uint32_t kCommonColumn = TileShapeOf(TileMode::TileY).ColumnBytes();

// Returns the first column that is left.
template <uint32_t together>
size_t CopyCommonColumns(const Side<std::byte>& to, const Side<const std::byte>& from, const Block& block,
                         size_t first) {
    for (; first + together <= block.columns; first += together)
        for (size_t row = 0; row < block.rows; ++row)
            for (size_t column = first; column < first + together; ++column)
                std::memcpy(to.first + row * to.rowStep + column * to.columnStep,
                            from.first + row * from.rowStep + column * from.columnStep, kCommonColumn);
    return first;
}

void CopyBlock(const Side<std::byte>& to, const Side<const std::byte>& from, const Block& block) {
    constexpr uint32_t kCacheLine = 64;
    if (block.columnBytes == kCommonColumn) {
        const size_t left = CopyCommonColumns<kCacheLine / kCommonColumn>(to, from, block, 0);
        CopyCommonColumns<1>(to, from, block, left);
    } else {
        for (size_t row = 0; row < block.rows; ++row)
            std::memcpy(to.first + row * to.rowStep, from.first + row * from.rowStep, block.columnBytes);
    }
}

Block NextBlock(uint32_t columnBytes, uint32_t byte, uint32_t bytesLeft, uint32_t rows) {
    const uint32_t inColumn = byte & (columnBytes - 1);
    if (columnBytes == kCommonColumn && inColumn == 0 && bytesLeft >= columnBytes)
        return {bytesLeft / kCommonColumn, kCommonColumn, rows};
    return {1, std::min(columnBytes - inColumn, bytesLeft), rows};
}

// The rows of an image often lie a power of two apart. More of them would push one another out of the cache before the
// next column.
constexpr uint32_t kMostRows = 8;

// Calls copy(side of the surface, side of the plain rows, block) until the whole rectangle is passed.
template <class Surface, class Plain, class Copy>
bool ForEachBlock(const SurfaceLayout& layout, Surface* surface, const LayoutRectangle& rectangle, Plain* plain,
                  uint32_t pitch, Copy&& copy) {
    if (!IsInside(layout, rectangle)) return false;
    const PlacedMip mip = Place(ShapeOf(layout, rectangle.plane), rectangle.mip, rectangle.slice, rectangle.sample);
    const uint32_t columnBytes = mip.tile.ColumnBytes();
    for (uint32_t y = 0, rows; y < rectangle.rows; y += rows) {
        rows = std::min({mip.RowsLeftInTile(rectangle.y + y), rectangle.rows - y, kMostRows});
        const PlacedRow row = mip.Row(rectangle.y + y);
        for (uint32_t x = 0; x < rectangle.rowBytes;) {
            const Block block = NextBlock(columnBytes, row.left + rectangle.x + x, rectangle.rowBytes - x, rows);
            const Side<Surface> tiled{surface + static_cast<size_t>(row.At(rectangle.x + x)), columnBytes,
                                      mip.tile.ColumnStep()};
            copy(tiled, Side<Plain>{plain + size_t{y} * pitch + x, pitch, columnBytes}, block);
            x += block.columns * block.columnBytes;
        }
    }
    return true;
}

}  // namespace

bool CopyToSurface(const SurfaceLayout& layout, std::byte* surface, const LayoutRectangle& rectangle,
                   const std::byte* rows, uint32_t pitch) {
    return ForEachBlock(layout, surface, rectangle, rows, pitch, CopyBlock);
}

bool CopyFromSurface(const SurfaceLayout& layout, const std::byte* surface, const LayoutRectangle& rectangle,
                     std::byte* rows, uint32_t pitch) {
    return ForEachBlock(layout, surface, rectangle, rows, pitch,
                        [](auto from, auto to, const Block& block) { CopyBlock(to, from, block); });
}

}  // namespace host
