// A clear colour as its pass needs it: what the GPU converts itself, and what the driver has to.
#pragma once

#include "driver/core/resources/views/views.h"

#include <optional>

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

// For a target in its own format the GPU does the rest; integers are all that it expects, of 32 bits each.
ClearValue ValueInOwnFormat(const FormatInfo& format, const Color& color);

// For blocks that are cleared in the auxiliary surface alone: the number that the GPU turns into this texel, which has
// as many bits in every format that it is seen in. Nothing where there is none, as for most codes that aren't numbers.
std::optional<ClearValue> ValueOf(uint32_t format, const Texel& texel);
std::optional<ClearValue> ValueOf(SurfaceFormat format, const Texel& texel);

// Whether all channels are 0 or 1. Some adapters know no other cleared blocks.
bool IsZeroOrOne(const ClearValue& value);

// For a target that is written through its alias: the finished texels, cut into the alias's channels.
ClearValue ValueInAlias(const RenderTargetView& view, const Color& color);

}  // namespace CORE
