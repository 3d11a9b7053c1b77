// Write-combined memory: every dword is stored once, in order, and never read back.
#pragma once

#include <emmintrin.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>

[[gnu::always_inline]] inline void StoreOnce(volatile uint32_t& to, uint32_t dword) {
    to = dword;
}

// For values just encoded. Unrolled and volatile: plain 4-byte stores, never an image on the stack that is then copied.
template <size_t Count>
[[gnu::always_inline]] inline void StoreDwords(uint32_t* to, const std::array<uint32_t, Count>& dwords) {
    [&]<size_t... At>(std::index_sequence<At...>)
        __attribute__((always_inline)) { (StoreOnce(to[At], dwords[At]), ...); }(std::make_index_sequence<Count>());
}

// As memcpy, pieces of this size would become a string instruction, which takes long to start.
[[gnu::always_inline]] inline void Copy16Bytes(void* to, const void* from) {
    _mm_storeu_si128(static_cast<__m128i*>(to), _mm_loadu_si128(static_cast<const __m128i*>(from)));
}

// 64 bytes that lie ready in memory. Such a piece leaves the CPU whole if it begins at a multiple of that.
inline constexpr size_t kLineBytes = 64;
[[gnu::always_inline]] inline void CopyLine(std::byte* to, const uint32_t* from) {
    Copy16Bytes(to, from);
    Copy16Bytes(to + 16, from + 4);
    Copy16Bytes(to + 32, from + 8);
    Copy16Bytes(to + 48, from + 12);
}

// For dwords that lie ready in memory.
inline void CopyDwords(uint32_t* to, const uint32_t* from, size_t count) {
    constexpr size_t kStep = 4, kLine = kLineBytes / sizeof *to;
    for (; count >= kLine; count -= kLine, to += kLine, from += kLine) CopyLine(reinterpret_cast<std::byte*>(to), from);
    for (; count >= kStep; count -= kStep, to += kStep, from += kStep) Copy16Bytes(to, from);
    for (size_t i = 0; i < count; ++i) to[i] = from[i];
}
