// Counts set bits in place: std::popcount is a call on the processors that this driver is built for.
#pragma once

#include <cstdint>

constexpr uint32_t PopCount32(uint32_t value) {
    value -= value >> 1 & 0x55555555;
    value = (value & 0x33333333) + (value >> 2 & 0x33333333);
    return ((value + (value >> 4)) & 0x0F0F0F0F) * 0x01010101 >> 24;
}

static_assert(PopCount32(0) == 0 && PopCount32(0x80010100) == 3 && PopCount32(0xFFFFFFFF) == 32);
