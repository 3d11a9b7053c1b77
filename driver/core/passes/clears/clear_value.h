// A clear colour as its pass needs it: what the GPU converts itself, and what the driver has to.
#pragma once

#include "driver/core/resources/views/views.h"

namespace CORE {

using Color = std::array<float, 4>;          // red to alpha, as the application gives it
using ClearValue = std::array<uint32_t, 4>;  // what the vertices of the pass carry

inline Color ColorFrom(const float* channels) {
    return {channels[0], channels[1], channels[2], channels[3]};
}

// The bits of a texel, as they lie in memory from the lowest on. What a format can't hold becomes the nearest that it
// can.
using Texel = std::array<uint32_t, 4>;
Texel TexelOf(uint32_t format, const Color& color);
// With the lowest bits of each number, whatever they mean in the format.
Texel TexelOf(uint32_t format, const std::array<uint32_t, 4>& channels);

// For a target in its own format the GPU does the rest; 32-bit integers are all that it expects.
ClearValue ValueInOwnFormat(const FormatInfo& format, const Color& color);

// For a target that is written through its alias: the finished texels, cut into the alias's channels.
ClearValue ValueInAlias(const RenderTargetView& view, const Color& color);

}  // namespace CORE
