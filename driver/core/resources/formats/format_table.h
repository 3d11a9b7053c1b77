// All that the driver knows of the runtime's formats, in one table.
#pragma once

#include "companions/surface_layout.h"
#include "ddi/formats.h"
#include "driver/core/hardware/surface_format.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace CORE {

// The runtime's formats, then the private ones of extension requests.
inline constexpr uint32_t kFormatCount = kDxgiFormatCount + 62;

enum class ChannelType : uint8_t { None, Typeless, Float, Unorm, Srgb, Snorm, Uint, Sint };

struct FormatInfo {
    static constexpr uint32_t kNotSupported = 0x8000'0000;

    SurfaceFormat surfaceFormat{};         // of a typeless format: one that keeps every bit
    ChannelType type{};                    // of the depth in a format with both depth and stencil
    std::array<uint8_t, 4> channelBits{};  // from bit 0 up, in the order of the format's name
    uint8_t elementBytes = 0;              // of a texel, or of a block; 0 when the driver can't create such a resource
    uint8_t blockWidth = 1;                // texels of an element
    uint8_t blockHeight = 1;
    uint8_t planeCount = 1;
    bool hasDepth = false;  // or belongs to a format that has it, as a view of one of its planes does
    bool hasStencil = false;
    bool multisampled = false;
    uint32_t support = kNotSupported;  // the answer to pfnCheckFormatSupport, before the adapter's own additions

    constexpr uint32_t ChannelCount() const {
        return static_cast<uint32_t>(std::ranges::count_if(channelBits, [](uint8_t bits) { return bits != 0; }));
    }
    constexpr bool IsBlockCompressed() const { return blockHeight > 1; }
    constexpr bool CanBeTarget() const { return support & 2; }

    // Whether a texel is made of small normalised integers only. Typeless formats count, 10-bit channels don't.
    constexpr bool HasPlainChannels() const {
        const bool isNormalised = type == ChannelType::Unorm || type == ChannelType::Srgb || type == ChannelType::Snorm;
        return (isNormalised || type == ChannelType::Typeless) && !hasDepth && channelBits[0] != 0 &&
               channelBits[0] != 10 && channelBits[0] <= 16;
    }
};

extern const std::array<FormatInfo, kFormatCount> kFormats;

// Formats beyond the table are like those that the driver does not support.
inline const FormatInfo& FormatOf(uint32_t format) {
    return kFormats[format < kFormatCount ? format : kFormatCount - 1];
}

// Depth-stencil resources keep their stencil in a surface of its own, so that the depth surface has only depth.
SurfaceFormat SurfaceFormatOf(uint32_t format, bool isDepthStencil);
void DescribeElements(uint32_t format, bool isDepthStencil, LayoutRequest& request);

// Whether a request from elsewhere describes its format's elements as the driver does.
bool HasKnownElements(const LayoutRequest& request);

// Whether blue lies in the lowest bits, where other formats have red.
bool IsBlueFirst(uint32_t format);

// Whether render targets and textures of this format may have an auxiliary surface.
bool IsCompressible(uint32_t format);

}  // namespace CORE
