// Surfaces as their states describe them.
#pragma once

#include "host/gpu/context.h"
#include "host/gpu/surfaces/surface_format.h"
#include "host/placement/surface_placement.h"

namespace host {

enum class SurfaceType : uint8_t { Texture1D = 0, Texture2D = 1, Texture3D = 2, Cube = 3, Buffer = 4, Null = 7 };

// Pixels from left and top up to, not including, right and bottom.
struct PixelRectangle {
    int32_t left = 0, top = 0, right = 0, bottom = 0;

    bool IsEmpty() const { return left >= right || top >= bottom; }
    PixelRectangle Cut(const PixelRectangle& by) const {
        return {std::max(left, by.left), std::max(top, by.top), std::min(right, by.right), std::min(bottom, by.bottom)};
    }
};

struct Surface {
    SurfaceType type{};
    const SurfaceFormat* format = nullptr;
    SurfaceShape shape;
    uint64_t address = 0;
    uint32_t firstSlice = 0;
    uint32_t sliceCount = 1;      // that may be drawn to
    uint32_t mip = 0;             // that is drawn to
    uint32_t firstMip = 0;        // that is sampled
    uint32_t channelSources = 0;  // where red, green, blue and alpha of a sampled texel come from, 3 bits each

    // What hides some of it from whoever doesn't read that too (surface_image.h). Without an address there is none.
    struct Auxiliary {
        uint64_t address = 0;
        uint32_t rowPitch = 0;
        uint32_t sliceRows = 0;
        bool compresses = false;  // what is written; of several samples, it says which are equal
        bool isDepth = false;
    };
    Auxiliary auxiliary;
    Color clearColor{};  // what cleared blocks stand for

    PixelRectangle Extent() const {
        return {0, 0, static_cast<int32_t>(MipWidth(shape, mip)), static_cast<int32_t>(MipHeight(shape, mip))};
    }
};

// Surface states and the depth buffer say alike whether a texture is a tiled resource.
void ReadTiledResourceMode(uint32_t mode, uint32_t mipTailStart, SurfaceShape& shape);

Surface ReadSurfaceState(const GpuContext& gpu, uint64_t stateAddress);

// The surface at an index of the pixel stage's binding table.
Surface BoundSurface(const GpuContext& gpu, uint32_t index);

}  // namespace host
