#include "driver/core/passes/clears/clear_value.h"

#include "driver/common/float_codes.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace CORE {
namespace {

constexpr uint32_t HighestIn(uint32_t bits) {
    return ~0u >> (32 - bits);
}

double Clamp(double value, double lowest, double highest) {
    return std::isnan(value) ? 0 : std::clamp(value, lowest, highest);
}

// Numbers of 32 bits are cut off rather than clamped, but for the infinities.
uint32_t ToUint32(float value) {
    if (value == HUGE_VALF) return ~0u;
    if (!(value > 0) || value >= 0x1p56f) return 0;  // so large a number has no bits below the 32nd
    return static_cast<uint32_t>(static_cast<uint64_t>(value));
}

uint32_t ToSint32(float value) {
    if (std::isnan(value)) return 0;
    if (value == HUGE_VALF) return 0x7FFFFFFF;
    return value >= -0x1p31f && value < 0x1p31f ? static_cast<uint32_t>(static_cast<int32_t>(value)) : 0x80000000;
}

// Of 32, 16, 11 or 10 bits. The smallest two have no sign, and fewer bits of mantissa.
uint32_t ToFloatOf(uint32_t bits, float value) {
    if (bits == 32) return std::bit_cast<uint32_t>(value);
    if (bits == 16) return FloatToHalf(value);
    return value < 0 ? 0 : (FloatToHalf(value) & 0x7FFF) >> (15 - bits);
}

// One channel in the bits of its format: too large or too small becomes the nearest, and not a number becomes 0.
uint32_t EncodeChannel(ChannelType type, uint32_t bits, float value) {
    const uint32_t highest = HighestIn(bits);
    switch (type) {
        case ChannelType::Float:
            return ToFloatOf(bits, value);
        case ChannelType::Srgb:
            value = LinearToSrgb(value);
            [[fallthrough]];
        case ChannelType::Unorm:
            return static_cast<uint32_t>(Clamp(value, 0, 1) * highest + 0.5);
        case ChannelType::Snorm:
            return static_cast<uint32_t>(std::lround(Clamp(value, -1, 1) * (highest >> 1))) & highest;
        case ChannelType::Uint:
            return bits == 32 ? ToUint32(value) : static_cast<uint32_t>(Clamp(value, 0, highest));
        case ChannelType::Sint: {
            const double half = highest >> 1;
            if (bits == 32) return ToSint32(value);
            return static_cast<uint32_t>(static_cast<int32_t>(Clamp(value, -half - 1, half))) & highest;
        }
        default:
            return 0;
    }
}

// Red comes first in most formats, and alpha may be alone.
template <class Value>
std::array<Value, 4> InMemoryOrder(uint32_t format, std::array<Value, 4> channels) {
    if (IsBlueFirst(format)) std::swap(channels[0], channels[2]);
    if (format == DXGI_FORMAT_A8_UNORM) channels[0] = channels[3];
    return channels;
}

// Puts together what encode(channel, bits) makes of each.
template <class Encode>
Texel Pack(const FormatInfo& format, Encode encode) {
    Texel texel{};
    for (uint32_t channel = 0, at = 0; channel < format.ChannelCount(); at += format.channelBits[channel++])
        texel[at / 32] |= encode(channel, format.channelBits[channel]) << at % 32;
    return texel;
}

}  // namespace

Texel TexelOf(uint32_t format, const Color& color) {
    const FormatInfo& info = FormatOf(format);
    const Color ordered = InMemoryOrder(format, color);
    return Pack(info, [&](uint32_t channel, uint32_t bits) {
        const bool isLinearAlpha = info.type == ChannelType::Srgb && channel == 3;
        return EncodeChannel(isLinearAlpha ? ChannelType::Unorm : info.type, bits, ordered[channel]);
    });
}

Texel TexelOf(uint32_t format, const std::array<uint32_t, 4>& channels) {
    const std::array<uint32_t, 4> ordered = InMemoryOrder(format, channels);
    return Pack(FormatOf(format), [&](uint32_t channel, uint32_t bits) { return ordered[channel] & HighestIn(bits); });
}

ClearValue ValueInOwnFormat(const FormatInfo& format, const Color& color) {
    if (format.type != ChannelType::Uint && format.type != ChannelType::Sint) return std::bit_cast<ClearValue>(color);
    ClearValue value;
    std::ranges::transform(color, value.begin(),
                           [&](float channel) { return EncodeChannel(format.type, 32, channel); });
    return value;
}

ClearValue ValueInAlias(const RenderTargetView& view, const Color& color) {
    uint32_t texel = TexelOf(view.format, color)[0];
    if (FormatOf(view.format).elementBytes == 2) texel |= texel << 16;

    // The channels of the alias have 8, 16 or 32 bits, and the texels repeat every 32.
    const uint32_t partBits = 2u << static_cast<uint32_t>(view.alias);
    ClearValue value;
    for (uint32_t i = 0; i < value.size(); ++i) value[i] = texel >> i * partBits % 32 & HighestIn(partBits);
    return value;
}

}  // namespace CORE
