// How many bits each component of a normalised or typeless colour format has.
#pragma once

#include "ddi/formats.h"

#include <array>
#include <cstdint>

// From bit 0 upward, in the order of the format's name; 0 for a component that the format lacks.
using ChannelBits = std::array<uint8_t, 4>;

namespace format_channels {

struct Row {
    ChannelBits bits;
    DXGI_FORMAT format;
};

// clang-format off
inline constexpr Row kRows[] = {
    {{16, 0, 0, 0},     DXGI_FORMAT_R16_TYPELESS},
    {{16, 0, 0, 0},     DXGI_FORMAT_R16_UNORM},
    {{16, 0, 0, 0},     DXGI_FORMAT_R16_SNORM},
    {{16, 16, 0, 0},    DXGI_FORMAT_R16G16_TYPELESS},
    {{16, 16, 0, 0},    DXGI_FORMAT_R16G16_UNORM},
    {{16, 16, 0, 0},    DXGI_FORMAT_R16G16_SNORM},
    {{16, 16, 16, 16},  DXGI_FORMAT_R16G16B16A16_TYPELESS},
    {{16, 16, 16, 16},  DXGI_FORMAT_R16G16B16A16_UNORM},
    {{16, 16, 16, 16},  DXGI_FORMAT_R16G16B16A16_SNORM},
    {{8, 0, 0, 0},      DXGI_FORMAT_R8_TYPELESS},
    {{8, 0, 0, 0},      DXGI_FORMAT_R8_UNORM},
    {{8, 0, 0, 0},      DXGI_FORMAT_R8_SNORM},
    {{8, 0, 0, 0},      DXGI_FORMAT_A8_UNORM},
    {{8, 8, 0, 0},      DXGI_FORMAT_R8G8_TYPELESS},
    {{8, 8, 0, 0},      DXGI_FORMAT_R8G8_UNORM},
    {{8, 8, 0, 0},      DXGI_FORMAT_R8G8_SNORM},
    {{8, 8, 8, 8},      DXGI_FORMAT_R8G8B8A8_TYPELESS},
    {{8, 8, 8, 8},      DXGI_FORMAT_R8G8B8A8_UNORM},
    {{8, 8, 8, 8},      DXGI_FORMAT_R8G8B8A8_UNORM_SRGB},
    {{8, 8, 8, 8},      DXGI_FORMAT_R8G8B8A8_SNORM},
    {{8, 8, 8, 8},      DXGI_FORMAT_B8G8R8A8_TYPELESS},
    {{8, 8, 8, 8},      DXGI_FORMAT_B8G8R8A8_UNORM},
    {{8, 8, 8, 8},      DXGI_FORMAT_B8G8R8A8_UNORM_SRGB},
    {{8, 8, 8, 8},      DXGI_FORMAT_B8G8R8X8_TYPELESS},
    {{8, 8, 8, 8},      DXGI_FORMAT_B8G8R8X8_UNORM},
    {{8, 8, 8, 8},      DXGI_FORMAT_B8G8R8X8_UNORM_SRGB},
    {{5, 6, 5, 0},      DXGI_FORMAT_B5G6R5_UNORM},
    {{5, 5, 5, 1},      DXGI_FORMAT_B5G5R5A1_UNORM},
    {{4, 4, 4, 4},      DXGI_FORMAT_B4G4R4A4_UNORM},
    {{1, 0, 0, 0},      DXGI_FORMAT_R1_UNORM},
};
// clang-format on

inline constexpr auto kByFormat = [] {
    std::array<ChannelBits, kDxgiFormatCount> byFormat{};
    for (const Row& row : kRows) byFormat[row.format] = row.bits;
    return byFormat;
}();

}  // namespace format_channels

// Null for every other format: integer, floating-point, packed 10- and 11-bit, depth, compressed and video formats.
constexpr const ChannelBits* FindChannelBits(DXGI_FORMAT format) {
    if (format >= kDxgiFormatCount || !format_channels::kByFormat[format][0]) return nullptr;
    return &format_channels::kByFormat[format];
}

static_assert(*FindChannelBits(DXGI_FORMAT_B5G5R5A1_UNORM) == ChannelBits{5, 5, 5, 1});
static_assert(!FindChannelBits(DXGI_FORMAT_R32_FLOAT) && !FindChannelBits(DXGI_FORMAT_R10G10B10A2_UNORM));
