/*
 * Works out the shape of a tile for a resource and walks a region of tiles row by row, in the
 * order of linear memory. A region is either a box within one mip or a run of tiles that may cross
 * into later subresources. The constructor checks the region, so IsPossible has to be asked before
 * Next is called.
 */
#include "driver/core/resources/tiles/tile_walk.h"

#include "driver/core/resources/cpu_access/subresource_copy.h"

#include <algorithm>
#include <bit>

namespace CORE {

std::optional<TileShape> TileShapeOf(const ResourceDesc& desc) {
    // By log2 of an element's bytes.
    static constexpr TileShape kPlane[] = {{256, 256}, {256, 128}, {128, 128}, {128, 64}, {64, 64}};
    // These fill 64 KB at four samples: 64 x 64 texels of 4 bytes. The empty last entry makes the
    // function return nothing for 16-byte texels.
    static constexpr TileShape kSamples[] = {{128, 128}, {128, 64}, {64, 64}, {64, 32}, {}};
    static constexpr TileShape kVolume[] = {{64, 32, 32}, {32, 32, 32}, {32, 32, 16}, {32, 16, 16}, {16, 16, 16}};
    if (desc.IsBuffer()) return TileShape{kTileBytes};
    const FormatInfo& format = desc.Format();
    const bool isPossible = std::has_single_bit(format.elementBytes) && format.planeCount < 2;
    if (!isPossible || (desc.sampleCount > 1 && format.IsBlockCompressed())) return {};

    // The index into the tables: 4 bytes give 2, so a plane has tiles of 128 x 128. Elements may
    // have 16 bytes at most.
    const auto element = std::countr_zero(format.elementBytes);
    const TileShape& shape = desc.IsVolume()        ? kVolume[element]
                             : desc.sampleCount > 1 ? kSamples[element]
                                                    : kPlane[element];
    return shape.width ? std::optional(shape) : std::nullopt;
}

TileWalk::TileWalk(const ResourceDesc& desc, const TileShape& shape,
                   const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE& start, const D3DWDDM1_3DDI_TILE_REGION_SIZE& size)
    : desc_(desc),
      shape_(shape),
      subresource_(start.Subresource),
      at_{start.X, start.Y, start.Z},
      left_(size.bUseBox ? uint64_t{size.Width} * size.Height * size.Depth : size.NumTiles),
      isPossible_(subresource_ < desc.SubresourceCount()) {
    // EndOfMip needs a subresource that exists.
    if (!isPossible_) return;
    end_ = EndOfMip();
    isPossible_ = at_.x < end_.x && at_.y < end_.y && at_.z < end_.z;
    if (!isPossible_ || !size.bUseBox) return;
    // Subtracting can't wrap, since the start was just found to be inside; adding the size to the
    // start could.
    isPossible_ = size.Width <= end_.x - at_.x && size.Height <= end_.y - at_.y && size.Depth <= end_.z - at_.z;
    begin_ = at_;
    end_ = {at_.x + size.Width, at_.y + size.Height, at_.z + size.Depth};
}

TileWalk::Place TileWalk::EndOfMip() const {
    const D3D10_DDI_BOX mip = BoxOf(desc_, subresource_);
    const FormatInfo& format = desc_.Format();
    // Rounds up, so a partly filled tile counts: with blocks of 4 texels and 128 blocks to a tile,
    // 1000 texels take 2 tiles of 512.
    const auto tiles = [](uint32_t size, uint32_t ofTile) { return (size + ofTile - 1) / ofTile; };
    if (desc_.IsBuffer()) return {tiles(desc_.ByteSize(), shape_.width), 1, 1};
    return {tiles(mip.right, shape_.width * format.blockWidth), tiles(mip.bottom, shape_.height * format.blockHeight),
            tiles(mip.back, shape_.depth)};
}

std::optional<TileRow> TileWalk::Next() {
    if (left_ == 0) return {};
    if (at_.z == end_.z) {
        // A box never gets here, as its count is used up with its last row.
        if (++subresource_ == desc_.SubresourceCount()) return {};
        at_ = {};
        end_ = EndOfMip();
    }
    // On a mip of 4 x 3 tiles, a run of 7 from (2, 1) gives rows of 2 and 4, then 1 in the next
    // subresource.
    const auto count = static_cast<uint32_t>(std::min<uint64_t>(left_, end_.x - at_.x));
    const TileRow row{subresource_, at_.x, at_.y, at_.z, count};
    left_ -= count;
    StartNextRow();
    return row;
}

void TileWalk::StartNextRow() {
    // The left edge of a box; for a run it is 0, so only the first row starts further in.
    at_.x = begin_.x;
    if (++at_.y < end_.y) return;
    at_.y = begin_.y;
    ++at_.z;
}

}  // namespace CORE
