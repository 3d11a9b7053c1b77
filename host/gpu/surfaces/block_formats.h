// Formats that are compressed in blocks of 4 x 4 texels.
#pragma once

#include "host/gpu/surfaces/surface_format.h"

namespace host {

// The texels row by row.
std::array<Color, 16> DecodeBlock(const SurfaceFormat& format, const Texel& block);

}  // namespace host
