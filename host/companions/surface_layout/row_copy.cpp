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

// One side of a copy: runs of bytes, `step` bytes apart.
template <class Byte>
struct Column {
    Byte* first;
    size_t step;
};

// Nearly every column of a tiled surface has this width, and copies of a known length need no call.
constexpr uint32_t kCommonColumn = TileShapeOf(TileMode::TileY).ColumnBytes();

void CopyColumn(Column<std::byte> to, Column<const std::byte> from, uint32_t length, uint32_t rows) {
    if (length == kCommonColumn)
        for (size_t row = 0; row < rows; ++row)
            std::memcpy(to.first + row * to.step, from.first + row * from.step, kCommonColumn);
    else
        for (size_t row = 0; row < rows; ++row)
            std::memcpy(to.first + row * to.step, from.first + row * from.step, length);
}

// Calls copy(column of the surface, column of the plain rows, bytes, rows) until the whole rectangle is passed: down
// one column of a tile, then down the next, in the order of the surface's memory.
template <class Surface, class Plain, class Copy>
bool ForEachColumn(const SurfaceLayout& layout, Surface* surface, const LayoutRectangle& rectangle, Plain* plain,
                   uint32_t pitch, Copy&& copy) {
    if (!IsInside(layout, rectangle)) return false;
    const PlacedMip mip = Place(ShapeOf(layout, rectangle.plane), rectangle.mip, rectangle.slice, rectangle.sample);
    for (uint32_t y = 0, rows; y < rectangle.rows; y += rows) {
        rows = std::min(mip.RowsLeftInTile(rectangle.y + y), rectangle.rows - y);
        const auto run = [&](uint64_t offset, uint32_t done, uint32_t length) {
            const Column<Surface> tiled{surface + static_cast<size_t>(offset), mip.tile.ColumnBytes()};
            const Column<Plain> linear{plain + size_t{y} * pitch + done, pitch};
            copy(tiled, linear, length, rows);
        };
        mip.Row(rectangle.y + y).ForEachRun(rectangle.x, rectangle.rowBytes, run);
    }
    return true;
}

}  // namespace

bool CopyToSurface(const SurfaceLayout& layout, std::byte* surface, const LayoutRectangle& rectangle,
                   const std::byte* rows, uint32_t pitch) {
    return ForEachColumn(layout, surface, rectangle, rows, pitch, CopyColumn);
}

bool CopyFromSurface(const SurfaceLayout& layout, const std::byte* surface, const LayoutRectangle& rectangle,
                     std::byte* rows, uint32_t pitch) {
    return ForEachColumn(
        layout, surface, rectangle, rows, pitch,
        [](auto from, auto to, uint32_t length, uint32_t count) { CopyColumn(to, from, length, count); });
}

}  // namespace host
