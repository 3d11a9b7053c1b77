/*
 * Holds the table of known surface formats and converts single texels between packed bits and a
 * Color of four 32-bit components. A Color's components are raw bits, floats or integers depending
 * on the encoding, so the same array type serves both. FindSurfaceFormat picks a row of the table;
 * EncodeTexel and DecodeTexel then walk that row's channels from the lowest bit up and convert
 * them one by one. Shared exponents bypass that walk, since their components can't be converted
 * separately. Block formats only have a size here, without channels.
 */
#include "host/gpu/surfaces/surface_format.h"

#include "host/gpu/surfaces/small_float.h"
#include "host/gpu/surfaces/srgb.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace host {
namespace {

using enum Encoding;

// Channels are named from the lowest bit up, so "BGRA" has blue in the lowest byte. For a letter
// such as X, find returns npos, which is cut down to kNone: its bits take up room but belong to no
// component.
constexpr std::array<Channel, 4> Channels(std::string_view names, std::array<uint8_t, 4> bits) {
    std::array<Channel, 4> channels{};
    for (size_t i = 0; i < names.size(); ++i) {
        const size_t component = std::string_view("RGBA").find(names[i]);
        channels[i] = {static_cast<uint8_t>(std::min<size_t>(component, Channel::kNone)), bits[i]};
    }
    return channels;
}

constexpr SurfaceFormat Texels(uint16_t code, Encoding encoding, std::string_view names, std::array<uint8_t, 4> bits) {
    return {code, encoding, Channels(names, bits), 0};
}

// Alpha is still written into its byte like any other component, but DecodeTexel returns 1 for it.
constexpr SurfaceFormat WithHiddenAlpha(uint16_t code, Encoding encoding) {
    return {code, encoding, Channels("BGRA", {8, 8, 8, 8}), 0, true};
}

// The size is given outright because there are no channels whose bits could be added up.
constexpr SurfaceFormat Blocks(uint16_t code, uint8_t bytes) {
    return {code, Block, {}, bytes};
}

// clang-format off
constexpr SurfaceFormat kFormats[] = {
    Texels(0x000, Float, "RGBA", {32, 32, 32, 32}), Texels(0x001, Sint,  "RGBA", {32, 32, 32, 32}),
    Texels(0x002, Uint,  "RGBA", {32, 32, 32, 32}),
    Texels(0x040, Float, "RGB",  {32, 32, 32}),     Texels(0x041, Sint,  "RGB",  {32, 32, 32}),
    Texels(0x042, Uint,  "RGB",  {32, 32, 32}),
    Texels(0x080, Unorm, "RGBA", {16, 16, 16, 16}), Texels(0x081, Snorm, "RGBA", {16, 16, 16, 16}),
    Texels(0x082, Sint,  "RGBA", {16, 16, 16, 16}), Texels(0x083, Uint,  "RGBA", {16, 16, 16, 16}),
    Texels(0x084, Float, "RGBA", {16, 16, 16, 16}),
    Texels(0x085, Float, "RG",   {32, 32}),         Texels(0x086, Sint,  "RG",   {32, 32}),
    Texels(0x087, Uint,  "RG",   {32, 32}),
    Texels(0x088, Float, "RX",   {32, 32}),         Texels(0x089, Uint,  "XGX",  {32, 8, 24}),
    Texels(0x0C0, Unorm, "BGRA", {8, 8, 8, 8}),     Texels(0x0C1, Srgb,  "BGRA", {8, 8, 8, 8}),
    Texels(0x0C2, Unorm, "RGBA", {10, 10, 10, 2}),  Texels(0x0C4, Uint,  "RGBA", {10, 10, 10, 2}),
    Texels(0x0C7, Unorm, "RGBA", {8, 8, 8, 8}),     Texels(0x0C8, Srgb,  "RGBA", {8, 8, 8, 8}),
    Texels(0x0C9, Snorm, "RGBA", {8, 8, 8, 8}),     Texels(0x0CA, Sint,  "RGBA", {8, 8, 8, 8}),
    Texels(0x0CB, Uint,  "RGBA", {8, 8, 8, 8}),
    Texels(0x0CC, Unorm, "RG",   {16, 16}),         Texels(0x0CD, Snorm, "RG",   {16, 16}),
    Texels(0x0CE, Sint,  "RG",   {16, 16}),         Texels(0x0CF, Uint,  "RG",   {16, 16}),
    Texels(0x0D0, Float, "RG",   {16, 16}),
    Texels(0x0D3, Float, "RGB",  {11, 11, 10}),
    Texels(0x0D6, Sint,  "R",    {32}),             Texels(0x0D7, Uint,  "R",    {32}),
    Texels(0x0D8, Float, "R",    {32}),
    Texels(0x0D9, Unorm, "RX",   {24, 8}),          Texels(0x0DA, Uint,  "XG",   {24, 8}),
    WithHiddenAlpha(0x0E9, Unorm),                  WithHiddenAlpha(0x0EA, Srgb),
    Texels(0x0ED, SharedExponent, "RGBX", {9, 9, 9, 5}),
    Texels(0x100, Unorm, "BGR",  {5, 6, 5}),        Texels(0x102, Unorm, "BGRA", {5, 5, 5, 1}),
    Texels(0x104, Unorm, "BGRA", {4, 4, 4, 4}),
    Texels(0x106, Unorm, "RG",   {8, 8}),           Texels(0x107, Snorm, "RG",   {8, 8}),
    Texels(0x108, Sint,  "RG",   {8, 8}),           Texels(0x109, Uint,  "RG",   {8, 8}),
    Texels(0x10A, Unorm, "R",    {16}),             Texels(0x10B, Snorm, "R",    {16}),
    Texels(0x10C, Sint,  "R",    {16}),             Texels(0x10D, Uint,  "R",    {16}),
    Texels(0x10E, Float, "R",    {16}),
    Texels(0x140, Unorm, "R",    {8}),              Texels(0x141, Snorm, "R",    {8}),
    Texels(0x142, Sint,  "R",    {8}),              Texels(0x143, Uint,  "R",    {8}),
    Texels(0x144, Unorm, "A",    {8}),
    Blocks(0x186, 8),  Blocks(0x187, 16), Blocks(0x188, 16), Blocks(0x189, 8),  Blocks(0x18A, 16), Blocks(0x18B, 8),
    Blocks(0x18C, 16), Blocks(0x18D, 16), Blocks(0x199, 8),  Blocks(0x19A, 16), Blocks(0x1A1, 16), Blocks(0x1A2, 16),
    Blocks(0x1A3, 16), Blocks(0x1A4, 16),
    Texels(0x1C0, Pair,  "RGBG", {8, 8, 8, 8}),     Texels(0x1C1, Pair,  "GRGB", {8, 8, 8, 8}),
    Texels(0x1C2, Pair,  "GRGB", {16, 16, 16, 16}),
    Texels(0x1FF, Uint,  "R",    {8}),              // the bytes of a raw buffer
};
// clang-format on

static_assert(std::ranges::is_sorted(kFormats, {}, &SurfaceFormat::code));

constexpr uint32_t kAlpha = 3;

// Not a number becomes 0.
double Clamp(float value, double lowest, double highest) {
    // The test comes first because std::clamp would let a NaN through, and converting that to an
    // integer is undefined.
    return std::isnan(value) ? 0 : std::clamp<double>(value, lowest, highest);
}

// Takes a component's raw 32 bits and returns them converted, in the lowest bits, with nothing set
// above them. The width must be from 1 to 32, since the mask would otherwise need an undefined
// shift. For 8 bits the mask is 255 and half is 127.
uint32_t EncodeComponent(Encoding encoding, uint32_t component, uint32_t bits, uint32_t value) {
    const auto number = std::bit_cast<float>(value);
    const auto integer = static_cast<int32_t>(value);
    const uint32_t mask = ~0u >> (32 - bits);
    const auto half = static_cast<int32_t>(mask >> 1);
    switch (encoding) {
        case Float:
            return bits == 32 ? value : ToSmallFloat(number, bits);
        case Srgb:
            // Alpha isn't on the curve, so it falls through to the linear conversion.
            if (component != kAlpha) return static_cast<uint32_t>(ToSrgb(Clamp(number, 0, 1)) * mask + 0.5);
            [[fallthrough]];
        case Unorm:
            // Rounds to nearest: 0.5 in 8 bits is 127.5 + 0.5, so 128.
            return static_cast<uint32_t>(Clamp(number, 0, 1) * mask + 0.5);
        case Snorm:
            // lround, since adding 0.5 and truncating would round negative numbers wrongly. The
            // mask cuts off the extended sign: -1 in 8 bits is -127, stored as 0x81.
            return static_cast<uint32_t>(std::lround(Clamp(number, -1, 1) * half)) & mask;
        case Uint:
            return std::min(value, mask);
        default:
            // Signed integers saturate, in 8 bits at -128 and 127, rather than wrap.
            return static_cast<uint32_t>(std::clamp(integer, -half - 1, half)) & mask;
    }
}

// Three mantissas of 9 bits below one exponent of 5.
uint32_t EncodeSharedExponent(const Color& color) {
    constexpr int kBias = 15, kMantissaBits = 9;
    // The largest number that fits: mantissa 511 with exponent 31 is 511 * 2^7.
    constexpr double kHighest = 65408;
    std::array<double, 3> parts{};
    for (int i = 0; i < 3; ++i) parts[i] = Clamp(std::bit_cast<float>(color[i]), 0, kHighest);
    const double largest = std::ranges::max(parts);
    // Picked so that the largest part fills the mantissa: 1.0 gets exponent 16 and mantissa 256.
    // Zero has no usable logarithm and is handled apart; tiny colours stop at exponent 0 and lose
    // precision instead.
    int exponent = largest > 0 ? std::max(std::ilogb(largest) + 1 + kBias, 0) : 0;
    const auto mantissa = [&](double part) {
        return static_cast<uint32_t>(std::ldexp(part, kBias + kMantissaBits - exponent) + 0.5);
    };
    // Rounding can carry into a tenth bit: 0.9995 has exponent 15 and rounds to 512. One exponent
    // up, it becomes 256. The lambda holds the exponent by reference, so the calls below use the
    // new one.
    if (mantissa(largest) == 1u << kMantissaBits) ++exponent;
    return mantissa(parts[0]) | mantissa(parts[1]) << 9 | mantissa(parts[2]) << 18 |
           static_cast<uint32_t>(exponent) << 27;
}

// --- decoding --------------------------------------------------------------------------------------------------------

// What bytes stand for: most texels are made of them.
template <class Function>
std::array<uint32_t, 256> TableOf(Function function) {
    // Entries are the bits of floats, ready to be put into a Color without another conversion.
    std::array<uint32_t, 256> table;
    for (size_t i = 0; i < table.size(); ++i)
        table[i] = std::bit_cast<uint32_t>(static_cast<float>(function(static_cast<double>(i) / 255)));
    return table;
}
const std::array<uint32_t, 256> kUnormBytes = TableOf([](double value) { return value; });
const std::array<uint32_t, 256> kSrgbBytes = TableOf(FromSrgb);

// The reverse of EncodeComponent. The value must have no bits above its width, because bytes index
// the tables directly and the last case returns it as it is.
uint32_t DecodeComponent(Encoding encoding, uint32_t component, uint32_t bits, uint32_t value) {
    const auto number = [](double decoded) { return std::bit_cast<uint32_t>(static_cast<float>(decoded)); };
    const uint32_t mask = ~0u >> (32 - bits);
    // Moves the sign bit to the top and back down, which extends it: 0xFF in 8 bits becomes -1.
    const int32_t integer = static_cast<int32_t>(value << (32 - bits)) >> (32 - bits);
    switch (encoding) {
        case Float:
            return bits == 32 ? value : std::bit_cast<uint32_t>(FromSmallFloat(value, bits));
        case Srgb:
            if (component != kAlpha)
                return bits == 8 ? kSrgbBytes[value] : number(FromSrgb(static_cast<double>(value) / mask));
            [[fallthrough]];
        case Unorm:
            return bits == 8 ? kUnormBytes[value] : number(static_cast<double>(value) / mask);
        case Snorm:
            // Two codes mean -1: in 8 bits, -127 / 127 is exact, while -128 / 127 would fall just
            // below it.
            return number(std::max(static_cast<double>(integer) / (mask >> 1), -1.0));
        case Sint:
            return static_cast<uint32_t>(integer);
        default:
            return value;
    }
}

Color DecodeSharedExponent(uint32_t texel) {
    constexpr int kBias = 15, kMantissaBits = 9;
    // Mantissas are whole numbers without a hidden bit, so the exponent also takes off their 9
    // bits: exponent 16 gives 2^-8, and a mantissa of 256 is 1.0.
    const int exponent = static_cast<int>(texel >> 27) - kBias - kMantissaBits;
    const auto part = [&](uint32_t mantissa) {
        return std::bit_cast<uint32_t>(std::ldexp(static_cast<float>(mantissa & 0x1FF), exponent));
    };
    return {part(texel), part(texel >> 9), part(texel >> 18), std::bit_cast<uint32_t>(1.0f)};
}

}  // namespace

// Null for an unknown code. The binary search needs the table sorted by code, which the assertion
// above enforces; the pointer stays valid for as long as the program runs.
const SurfaceFormat* FindSurfaceFormat(uint32_t code) {
    const auto* format = std::ranges::lower_bound(kFormats, code, {}, &SurfaceFormat::code);
    return format != std::end(kFormats) && format->code == code ? format : nullptr;
}

// Components that the format lacks are dropped, and unnamed bits stay 0. Each channel is put into
// a single 32-bit word, so a format in the table mustn't have one that crosses a word's end. With
// widths of 11, 11 and 10, blue lands at bit 22.
Texel EncodeTexel(const SurfaceFormat& format, const Color& color) {
    if (format.encoding == SharedExponent) return {EncodeSharedExponent(color)};
    Texel texel{};
    uint32_t at = 0;
    for (const auto [component, bits] : format.channels) {
        if (component != Channel::kNone)
            texel[at / 32] |= EncodeComponent(format.encoding, component, bits, color[component]) << at % 32;
        at += bits;
    }
    return texel;
}

Color DecodeTexel(const SurfaceFormat& format, const Texel& texel) {
    if (format.encoding == SharedExponent) return DecodeSharedExponent(texel[0]);
    // Stands for four named channels of 8 bits each, which holds for the Unorm rows whose fourth
    // channel has 8. A new row with, say, an unnamed channel among them would break this shortcut.
    if (format.encoding == Unorm && format.channels[3].bits == 8) {  // most of them: four bytes
        Color color;
        for (uint32_t i = 0; i < 4; ++i) color[format.channels[i].component] = kUnormBytes[texel[0] >> 8 * i & 0xFF];
        if (format.hidesAlpha) color[kAlpha] = kUnormBytes.back();
        return color;
    }
    const bool isInteger = format.encoding == Uint || format.encoding == Sint;
    // What a format lacks reads as 0, and alpha as 1, which is an integer or a float to suit the
    // encoding.
    Color color = {0, 0, 0, isInteger ? 1 : std::bit_cast<uint32_t>(1.0f)};
    uint32_t at = 0;
    for (const auto [component, bits] : format.channels) {
        if (component != Channel::kNone)
            color[component] =
                DecodeComponent(format.encoding, component, bits, texel[at / 32] >> at % 32 & ~0u >> (32 - bits));
        at += bits;
    }
    // Overrides the stored alpha just decoded; the table's last entry is 255 / 255, the bits of
    // 1.0.
    if (format.hidesAlpha) color[kAlpha] = kUnormBytes.back();
    return color;
}

}  // namespace host
