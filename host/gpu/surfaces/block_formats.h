// Formats whose elements hold several texels: compressed blocks of 4 x 4, and pairs side by side.
#pragma once

#include "host/gpu/surfaces/surface_format.h"

namespace host {

// The texels row by row.
std::array<Color, 16> DecodeBlock(const SurfaceFormat& format, const Texel& block);

}  // namespace host
