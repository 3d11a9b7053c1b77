// The block formats whose blocks choose among many modes: BC7, and BC6H for numbers beyond 1.
#pragma once

#include "host/gpu/surfaces/surface_format.h"

namespace host {

using BlockTexels = std::array<std::array<float, 4>, 16>;

// False for other formats.
bool DecodeWideBlock(uint16_t formatCode, const Texel& block, BlockTexels& texels);

}  // namespace host
