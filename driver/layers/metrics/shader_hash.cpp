/*
 * Reduces a shader's tokens to 32 bits by mixing each into three running words, the last of which
 * is the result.
 */
#include "driver/layers/metrics/shader_hash.h"

#include <span>

uint32_t ShaderBytecodeHash32(const UINT* code) {
    if (!code) return 0;
    constexpr uint32_t kLengthMask = 0x3FFFFFFF;
    uint32_t a = 0x428A2F98, b = 0x71374491, c = 0xB5C0FBCF;
    const auto mix = [&](int one, int two, int three) {
        // Each line uses what the line before has changed, and shifts come before the exclusive
        // or.
        a = (a - b - c) ^ c >> one;
        b = (b - c - a) ^ a << two;
        c = (c - a - b) ^ b >> three;
    };
    for (const uint32_t token : std::span(code, code[1] & kLengthMask)) {
        a ^= token;
        mix(13, 8, 13);
        mix(12, 16, 5);
        mix(3, 10, 15);
    }
    return c;
}
