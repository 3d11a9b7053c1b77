// Formats whose elements hold several texels: compressed blocks of 4 x 4, and pairs side by side.
#pragma once

#include "host/gpu/surfaces/surface_format.h"

namespace host {

// By their codes in a surface state.
enum BlockFormat : uint16_t {
    kBc1 = 0x186,
    kBc2 = 0x187,
    kBc3 = 0x188,
    kBc4 = 0x189,
    kBc5 = 0x18A,
    kBc1Srgb = 0x18B,
    kBc2Srgb = 0x18C,
    kBc3Srgb = 0x18D,
    kBc4Signed = 0x199,
    kBc5Signed = 0x19A,
    kBc6hSigned = 0x1A1,
    kBc7 = 0x1A2,
    kBc7Srgb = 0x1A3,
    kBc6hUnsigned = 0x1A4,
};

// The texels row by row.
std::array<Color, 16> DecodeBlock(const SurfaceFormat& format, const Texel& block);

}  // namespace host
