// What ResourceInfo answers, for the cores that run it, and for whoever knows the surface before.
#pragma once

#include "host/shader_code/instructions.h"

#include <bit>

namespace host::isa {

struct SurfaceExtent {
    uint32_t width = 0, height = 0, depth = 0;  // of the level that was asked for; 0 if there is none
    uint32_t slices = 0;                        // cube faces count
    uint32_t levels = 0;
};

constexpr Literal ResourceInfoOf(Dimension dimension, Type type, bool isReciprocal, const SurfaceExtent& extent) {
    constexpr uint32_t kCubeFaces = 6;
    const bool isCube = dimension == Dimension::TextureCubeArray;
    const uint32_t slices = extent.slices / (isCube ? kCubeFaces : 1);
    Literal info = {extent.width, 0, 0, extent.levels};
    bool hasSlices = false;
    switch (dimension) {
        case Dimension::Texture1D:
        case Dimension::Buffer:
            break;
        case Dimension::Texture1DArray:
            info[1] = slices;
            break;
        case Dimension::Texture3D:
            info[1] = extent.height;
            info[2] = extent.depth;
            break;
        default:
            info[1] = extent.height;
            hasSlices = dimension != Dimension::Texture2D && dimension != Dimension::Texture2DMultisampled &&
                        dimension != Dimension::TextureCube;
            info[2] = hasSlices ? slices : 0;
            break;
    }
    if (type != Type::Float) return info;
    for (uint32_t i = 0; i < 4; ++i) {
        const bool countsSlices = (i == 2 && hasSlices) || (i == 1 && dimension == Dimension::Texture1DArray);
        const auto number = static_cast<float>(info[i]);
        info[i] = std::bit_cast<uint32_t>(isReciprocal && i < 3 && !countsSlices ? 1 / number : number);
    }
    return info;
}

}  // namespace host::isa
