/*
 * Turns clear colours into the bits of a texel, and texels back into the 32-bit numbers that a
 * clear pass carries. EncodeChannel and DecodeChannel convert one channel, and the functions
 * outside the anonymous namespace walk a format's channels from bit 0 up with the widths in the
 * format table. InMemoryOrder stands between the order of a colour, red to alpha, and the order of
 * the bits: before packing in TexelOf, after unpacking in ValueOf. Nothing is kept between calls.
 */
#include "driver/core/resources/formats/clear_value.h"

#include "driver/common/float_codes.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace CORE {
namespace {

// Takes 1 to 32 bits, as a shift by 32 for none would be undefined. 10 bits give 1023.
constexpr uint32_t HighestIn(uint32_t bits) {
    return ~0u >> (32 - bits);
}

// std::clamp would hand NaN through, and turning that into an integer is undefined.
double Clamp(double value, double lowest, double highest) {
    return std::isnan(value) ? 0 : std::clamp(value, lowest, highest);
}

// Numbers of 32 bits are cut off rather than clamped, but for the infinities.
uint32_t ToUint32(float value) {
    // Must come before the next test, which would make infinity 0.
    if (value == HUGE_VALF) return ~0u;
    // Written as a negation so that NaN gives 0 as well as zero and negative numbers do.
    if (!(value > 0) || value >= 0x1p56f) return 0;  // so large a number has no bits below the 32nd
    // The way through 64 bits keeps the cast defined and drops only what lies above bit 31:
    // 4294967808 becomes 512.
    return static_cast<uint32_t>(static_cast<uint64_t>(value));
}

uint32_t ToSint32(float value) {
    if (std::isnan(value)) return 0;
    if (value == HUGE_VALF) return 0x7FFFFFFF;
    // Whatever is out of range, minus infinity included, becomes 0x80000000, as casting it would
    // be undefined.
    return value >= -0x1p31f && value < 0x1p31f ? static_cast<uint32_t>(static_cast<int32_t>(value)) : 0x80000000;
}

// Of 32, 16, 11 or 10 bits. The smallest two have no sign, and fewer bits of mantissa.
uint32_t ToFloatOf(uint32_t bits, float value) {
    if (bits == 32) return std::bit_cast<uint32_t>(value);
    if (bits == 16) return FloatToHalf(value);
    // Without its sign a half has 5 bits of exponent and 10 of mantissa. Shifting by 4 or 5 leaves
    // 6 or 5 bits of mantissa, cut off rather than rounded: 1.0 is 0x3C00, and 0x3C0 in 11 bits.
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
            // Adding a half rounds to the nearest: 0.5 in 8 bits is 127.5, which becomes 128.
            return static_cast<uint32_t>(Clamp(value, 0, 1) * highest + 0.5);
        case ChannelType::Snorm:
            // The scale is 127 for 8 bits, so that -1 becomes -127, or 0x81 after the mask has
            // removed the copies of the sign above the channel. The code 0x80 never comes out of
            // this.
            return static_cast<uint32_t>(std::lround(Clamp(value, -1, 1) * (highest >> 1))) & highest;
        case ChannelType::Uint:
            return bits == 32 ? ToUint32(value) : static_cast<uint32_t>(Clamp(value, 0, highest));
        case ChannelType::Sint: {
            // A double, since negating an unsigned number would wrap. For 8 bits the range is -128
            // to 127, and -200 becomes 0x80.
            const double half = highest >> 1;
            if (bits == 32) return ToSint32(value);
            return static_cast<uint32_t>(static_cast<int32_t>(Clamp(value, -half - 1, half))) & highest;
        }
        default:
            return 0;
    }
}

// The other way. An integer comes with all of its 32 bits.
uint32_t DecodeChannel(ChannelType type, uint32_t bits, uint32_t code) {
    const uint32_t highest = HighestIn(bits);
    // Moves the channel's sign to bit 31 and back down, which copies it into all bits above: 0x81
    // of 8 bits becomes -127.
    const auto signedCode = static_cast<int32_t>(code << (32 - bits)) >> (32 - bits);
    const auto share = [](double part, uint32_t whole) { return static_cast<float>(part / whole); };
    switch (type) {
        case ChannelType::Float:
            // Undoes the shift of ToFloatOf, so that 0x3C0 of 11 bits is 0x3C00 again. 32-bit
            // floats keep their bits untouched, NaN too.
            return bits == 32 ? code : FloatBits(HalfToFloat(bits == 16 ? code : code << (15 - bits)));
        case ChannelType::Srgb:
            return FloatBits(SrgbToLinear(share(code, highest)));
        case ChannelType::Unorm:
            return FloatBits(share(code, highest));
        case ChannelType::Snorm:
            return FloatBits(share(signedCode, highest >> 1));
        case ChannelType::Sint:
            return static_cast<uint32_t>(signedCode);
        default:
            return code;
    }
}

bool HoldsIntegers(ChannelType type) {
    return type == ChannelType::Uint || type == ChannelType::Sint;
}

// Alpha is linear even in sRGB formats.
ChannelType TypeOf(const FormatInfo& format, uint32_t channel) {
    return format.type == ChannelType::Srgb && channel == 3 ? ChannelType::Unorm : format.type;
}

// Red comes first in most formats, and alpha may be alone.
template <class Value>
std::array<Value, 4> InMemoryOrder(uint32_t format, std::array<Value, 4> channels) {
    // A swap undoes itself, so one function serves both directions.
    if (IsBlueFirst(format)) std::swap(channels[0], channels[2]);
    if (format == DXGI_FORMAT_A8_UNORM) channels[0] = channels[3];
    return channels;
}

// Puts together what encode(channel, bits) makes of each.
template <class Encode>
Texel Pack(const FormatInfo& format, Encode encode) {
    Texel texel{};
    // The position grows by the width of the channel just written, before the index moves on. No
    // channel may cross a multiple of 32 bits, and encode must return no bits above the channel's
    // width, or they would spill into the next one.
    for (uint32_t channel = 0, at = 0; channel < format.ChannelCount(); at += format.channelBits[channel++])
        texel[at / 32] |= encode(channel, format.channelBits[channel]) << at % 32;
    return texel;
}

}  // namespace

// Red in B5G6R5 moves to the third channel, which begins at bit 11, so the texel is 0xF800.
Texel TexelOf(uint32_t format, const Color& color) {
    const FormatInfo& info = FormatOf(format);
    const Color ordered = InMemoryOrder(format, color);
    return Pack(info, [&](uint32_t channel, uint32_t bits) {
        return EncodeChannel(TypeOf(info, channel), bits, ordered[channel]);
    });
}

// Numbers are cut off here, not clamped: 300 in 8 bits becomes 44.
Texel TexelOf(uint32_t format, const std::array<uint32_t, 4>& channels) {
    const std::array<uint32_t, 4> ordered = InMemoryOrder(format, channels);
    return Pack(FormatOf(format), [&](uint32_t channel, uint32_t bits) { return ordered[channel] & HighestIn(bits); });
}

// Floats pass on as their bits. Integers go into the format and back, so that they arrive clamped
// but 32 bits wide: 300 for R8_UINT becomes 255, and -200 for R8_SINT becomes 0xFFFFFF80. Channels
// that the format lacks stay 0.
ClearValue ValueInOwnFormat(const FormatInfo& format, const Color& color) {
    if (!HoldsIntegers(format.type)) return std::bit_cast<ClearValue>(color);
    ClearValue value{};
    for (uint32_t channel = 0; channel < format.ChannelCount(); ++channel) {
        const uint32_t bits = format.channelBits[channel];
        value[channel] = DecodeChannel(format.type, bits, EncodeChannel(format.type, bits, color[channel]));
    }
    return value;
}

std::optional<ClearValue> ValueOf(uint32_t format, const Texel& texel) {
    const FormatInfo& info = FormatOf(format);
    ClearValue value{};
    for (uint32_t channel = 0, at = 0; channel < info.ChannelCount(); at += info.channelBits[channel++]) {
        const uint32_t bits = info.channelBits[channel], code = texel[at / 32] >> at % 32 & HighestIn(bits);
        const ChannelType type = TypeOf(info, channel);
        value[channel] = DecodeChannel(type, bits, code);
        const bool isExact = bits == 32 || HoldsIntegers(type);
        // A code counts only if its number leads back to it. 0x80 in 8-bit Snorm decodes to a
        // little less than -1, which encodes as 0x81, so there is no value for it.
        if (!isExact && EncodeChannel(type, bits, std::bit_cast<float>(value[channel])) != code) return {};
    }
    if (format == DXGI_FORMAT_A8_UNORM) std::swap(value[0], value[3]);
    return InMemoryOrder(format, value);
}

std::optional<ClearValue> ValueOf(SurfaceFormat format, const Texel& texel) {
    // The comparison relies on the order of ChannelType: None and Typeless come before the types
    // that can be decoded, so video rows are passed over as well. Several rows can share a surface
    // format and the first wins, as D16_UNORM does before R16_UNORM, with the same single channel.
    const auto info = std::ranges::find_if(kFormats, [&](const FormatInfo& row) {
        return row.surfaceFormat == format && row.type > ChannelType::Typeless;
    });
    // The table is indexed by format number, so a row's position is its format.
    return ValueOf(static_cast<uint32_t>(info - kFormats.begin()), texel);
}

// Compares bits, so that neither -0.0 nor the integer 1 passes.
bool IsZeroOrOne(const ClearValue& value) {
    const uint32_t one = FloatBits(1);
    return std::ranges::all_of(value, [&](uint32_t channel) { return channel == 0 || channel == one; });
}

ClearValue ValueInAlias(const RenderTargetView& view, const Color& color) {
    uint32_t texel = TexelOf(view.format, color)[0];
    // Two texels of 16 bits fill the 32 that are cut up below.
    if (FormatOf(view.format).elementBytes == 2) texel |= texel << 16;

    // The channels of the alias have 8, 16 or 32 bits, and the texels repeat every 32.
    const uint32_t partBits = 2u << static_cast<uint32_t>(view.alias);
    ClearValue value;
    // The shift starts again at every 32 bits: parts of 16 bits are taken at 0, 16, 0 and 16. Red
    // in B5G6R5, doubled to 0xF800F800, gives 0, 0xF8, 0 and 0xF8 in parts of 8 bits.
    for (uint32_t i = 0; i < value.size(); ++i) value[i] = texel >> i * partBits % 32 & HighestIn(partBits);
    return value;
}

}  // namespace CORE
