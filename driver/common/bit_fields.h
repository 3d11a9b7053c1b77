// Bit fields by their highest and lowest bit, as the hardware's tables name them. What doesn't fit a field is cut off.
#pragma once

#include <cstdint>

template <uint32_t High, uint32_t Low>
inline constexpr uint32_t kFieldMask = (~0u >> (31 - (High - Low))) << Low;

template <uint32_t High, uint32_t Low, class Value>
constexpr uint32_t Bits(Value value) {
    static_assert(High < 32 && Low <= High);
    return static_cast<uint32_t>(value) << Low & kFieldMask<High, Low>;
}

template <uint32_t At>
constexpr uint32_t Bit(bool on) {
    return uint32_t{on} << At;
}

template <uint32_t High, uint32_t Low>
constexpr uint32_t GetBits(uint32_t dword) {
    return (dword & kFieldMask<High, Low>) >> Low;
}

// Replaces one field and leaves the others.
template <uint32_t High, uint32_t Low, class Value>
constexpr void SetBits(uint32_t& dword, Value value) {
    dword = (dword & ~kFieldMask<High, Low>) | Bits<High, Low>(value);
}

constexpr uint32_t LowHalf(uint64_t value) {
    return static_cast<uint32_t>(value);
}
constexpr uint32_t HighHalf(uint64_t value) {
    return static_cast<uint32_t>(value >> 32);
}
