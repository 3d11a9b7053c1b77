// Regions of a tiled resource, for whoever copies what their tiles hold.
#pragma once

#include "driver/core/resources/resource.h"

namespace CORE {

// A tile in elements: bytes of a buffer, texels, or blocks of a compressed format.
struct TileShape {
    uint32_t width = 0;
    uint32_t height = 1;
    uint32_t depth = 1;
};

// Nothing when the resource's texels can't lie in tiles.
std::optional<TileShape> TileShapeOf(const ResourceDesc& desc);

// Tiles that lie side by side.
struct TileRow {
    uint32_t subresource;
    uint32_t x, y, z;  // of the first one, in tiles
    uint32_t count;
};

// The rows of a region in the order in which their tiles follow one another in linear memory.
class TileWalk {
public:
    TileWalk(const ResourceDesc& desc, const TileShape& shape, const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE& start,
             const D3DWDDM1_3DDI_TILE_REGION_SIZE& size);

    // False when the region begins outside the resource, or is a box that leaves its mip.
    bool IsPossible() const { return isPossible_; }

    // A run that is longer than its mip goes on with the next subresource, and ends with the resource.
    std::optional<TileRow> Next();

private:
    struct Place {
        uint32_t x = 0, y = 0, z = 0;
    };
    Place EndOfMip() const;
    void StartNextRow();

    const ResourceDesc& desc_;
    const TileShape shape_;
    uint32_t subresource_;
    Place at_, begin_, end_;  // of the box, or of the mip
    uint64_t left_;
    bool isPossible_;
};

}  // namespace CORE
