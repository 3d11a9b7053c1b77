// Formats of surfaces, and how a colour becomes a texel of one.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace host {

enum class Encoding : uint8_t { Float, Unorm, Srgb, Snorm, Uint, Sint, SharedExponent, Block, Pair };

struct Channel {
    static constexpr uint8_t kNone = 4;

    uint8_t component = kNone;  // 0 red to 3 alpha, or bits that hold nothing
    uint8_t bits = 0;
};

struct SurfaceFormat {
    uint16_t code;
    Encoding encoding;
    std::array<Channel, 4> channels;  // from the texel's lowest bit up
    uint8_t blockBytes;               // of formats that are compressed in blocks
    bool hidesAlpha = false;          // which is written, and read as 1

    // Texels that share an element.
    constexpr uint32_t BlockWidth() const {
        return encoding == Encoding::Block ? 4 : encoding == Encoding::Pair ? 2 : 1;
    }
    constexpr uint32_t BlockHeight() const { return encoding == Encoding::Block ? 4 : 1; }

    constexpr uint32_t Bytes() const {
        uint32_t bits = 0;
        for (const Channel channel : channels) bits += channel.bits;
        return blockBytes ? blockBytes : bits / 8;
    }
};

// Null for a code that is no format.
const SurfaceFormat* FindSurfaceFormat(uint32_t code);

// Four components, red to alpha, as a kernel hands them on: floats, or integers for integer formats.
using Color = std::array<uint32_t, 4>;
using Texel = std::array<uint32_t, 4>;

Texel EncodeTexel(const SurfaceFormat& format, const Color& color);

// The other way. Components that the format lacks are 0, and alpha is 1.
Color DecodeTexel(const SurfaceFormat& format, const Texel& texel);

}  // namespace host
