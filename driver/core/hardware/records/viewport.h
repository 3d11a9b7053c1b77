// Viewports and scissor rectangles.
#pragma once

#include "driver/core/hardware/commands/encoding.h"

namespace CORE {

struct Extent {
    float left = 0, right = 0, top = 0, bottom = 0;
};

// SF_CLIP_VIEWPORT. Internal passes set the extent alone: their vertices need no transform.
struct SfClipViewport {
    Extent extent{};  // in pixels
    std::array<float, 3> scale{};
    std::array<float, 3> offset{};
    Extent guardBand = {-1, 1, -1, 1};  // in clip space

    constexpr std::array<uint32_t, 16> Dwords() const {
        return {FloatBits(scale[0]),
                FloatBits(scale[1]),
                FloatBits(scale[2]),
                FloatBits(offset[0]),
                FloatBits(offset[1]),
                FloatBits(offset[2]),
                0,
                0,
                FloatBits(guardBand.left),
                FloatBits(guardBand.right),
                FloatBits(guardBand.top),
                FloatBits(guardBand.bottom),
                FloatBits(extent.left),
                FloatBits(extent.right),
                FloatBits(extent.top),
                FloatBits(extent.bottom)};
    }
};

// CC_VIEWPORT
struct CcViewport {
    float minimumDepth = 0;
    float maximumDepth = 1;

    constexpr std::array<uint32_t, 2> Dwords() const { return {FloatBits(minimumDepth), FloatBits(maximumDepth)}; }
};

// SCISSOR_RECT: both corners lie inside. As it stands, everything.
struct ScissorRecord {
    uint32_t left = 0;
    uint32_t top = 0;
    uint32_t right = 0x3FFF;
    uint32_t bottom = 0x3FFF;

    constexpr std::array<uint32_t, 2> Dwords() const { return {top << 16 | left, bottom << 16 | right}; }
};
static_assert(Encodes(ScissorRecord{}, 0, 0x3FFF3FFF));

}  // namespace CORE
