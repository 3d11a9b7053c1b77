/*
 * Repacks the exponent and mantissa bits of a 32-bit float into 16, 11 or 10 bits and back, with
 * an exponent biased by 15 in place of 127; packing drops low bits, while widening is exact.
 */
#include "host/gpu/surfaces/small_float.h"

#include <bit>
#include <cmath>

namespace host {

uint32_t ToSmallFloat(float value, uint32_t bits) {
    const bool isSigned = bits == 16;
    const uint32_t mantissaBits = bits - 5 - isSigned;
    const uint32_t infinity = 0x1Fu << mantissaBits;
    if (std::isnan(value)) return (isSigned ? 0x8000 : 0) | infinity | 1u << (mantissaBits - 1);
    if (std::signbit(value) && !isSigned) return 0;

    const uint32_t sign = std::signbit(value) ? 0x8000 : 0;
    if (std::isinf(value)) return sign | infinity;
    const uint32_t source = std::bit_cast<uint32_t>(value);
    const int exponent = static_cast<int>(source >> 23 & 0xFF) - 127 + 15;
    const uint32_t mantissa = source & 0x7FFFFF;
    const uint32_t dropped = 23 - mantissaBits;
    // Finite but too large: the code just below infinity, which is the largest finite number.
    if (exponent > 30) return sign | (infinity - 1);
    if (exponent > 0) return sign | static_cast<uint32_t>(exponent) << mantissaBits | mantissa >> dropped;
    // Subnormal results, and zero. 2^-15 in 16 bits has exponent 0 and shift 14, which gives
    // 0x200, or 512 / 2^24. The test below also avoids shifts of 32 and more, which are undefined.
    const uint32_t shift = dropped + 1 - exponent;  // the hidden bit becomes visible
    return sign | (shift < 24 ? (mantissa | 0x800000) >> shift : 0);
}

float FromSmallFloat(uint32_t value, uint32_t bits) {
    const uint32_t mantissaBits = bits == 16 ? 10 : bits - 5;
    const uint32_t mantissa = value & ((1u << mantissaBits) - 1), exponent = value >> mantissaBits & 0x1F;
    const uint32_t sign = bits == 16 ? value >> 15 << 31 : 0;
    if (exponent == 0) {
        const float number = std::ldexp(static_cast<float>(mantissa), -14 - static_cast<int>(mantissaBits));
        return sign ? -number : number;
    }
    // An exponent of all ones stays all ones, so infinities and NaNs survive.
    const uint32_t wideExponent = exponent == 0x1F ? 0xFF : exponent + 127 - 15;
    return std::bit_cast<float>(sign | wideExponent << 23 | mantissa << (23 - mantissaBits));
}

}  // namespace host
