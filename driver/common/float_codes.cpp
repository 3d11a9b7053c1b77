/*
 * Converts half floats by taking their bits apart, and sRGB by the curve's two pieces: a line near
 * black, a power above.
 */
#include "driver/common/float_codes.h"

#include <bit>
#include <cmath>

uint32_t FloatToHalf(float value) {
    constexpr uint32_t kNan = 0xFE00, kInfinity = 0x7C00, kLargest = 0x7BFF;
    constexpr uint32_t kExponentShift = 127 - 15;  // from the bias of one format to that of the other

    const auto bits = std::bit_cast<uint32_t>(value);
    const uint32_t sign = bits >> 16 & 0x8000;
    const uint32_t exponent = bits >> 23 & 0xFF;
    const uint32_t mantissa = bits & 0x7FFFFF;
    // Every NaN becomes one code, without its sign or payload; infinities stay infinite.
    if (exponent == 0xFF) return mantissa ? kNan : sign | kInfinity;
    if (exponent > kExponentShift + 30) return sign | kLargest;
    if (exponent > kExponentShift) return sign | (exponent - kExponentShift) << 10 | mantissa >> 13;
    // The implied leading one becomes explicit and moves down: 2^-24 has exponent 103, so the
    // shift is 10 and the code 1. Anything smaller becomes a signed zero.
    const uint32_t denormalShift = kExponentShift + 1 - exponent;
    return denormalShift > 10 ? sign : sign | (mantissa | 0x800000) >> denormalShift >> 13;
}

float HalfToFloat(uint32_t code) {
    constexpr uint32_t kNotFinite = 0x1F;
    const uint32_t exponent = code >> 10 & 0x1F, mantissa = code & 0x3FF;
    if (exponent == kNotFinite) return std::bit_cast<float>((code & 0x8000) << 16 | 0x7F800000 | mantissa << 13);
    // The mantissa counts as a whole number, so 25 is the bias 15 plus its 10 bits: code 0x3C00
    // gives 1024 * 2^-10 = 1.
    const float size = exponent ? std::ldexp(static_cast<float>(mantissa | 0x400), static_cast<int>(exponent) - 25)
                                : std::ldexp(static_cast<float>(mantissa), -24);
    return code & 0x8000 ? -size : size;
}

float LinearToSrgb(float value) {
    // Put this way round, the test also turns NaN into 0.
    if (!(value > 0)) return 0;
    if (value < 0.0031308f) return value * 12.92f;
    return value < 1 ? 1.055f * std::pow(value, 1 / 2.4f) - 0.055f : 1;
}

float SrgbToLinear(float value) {
    return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}
