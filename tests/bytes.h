// Bytes to fill things with, and to find again.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

using ByteVector = std::vector<uint8_t>;

// Different in every place, and for every seed.
inline ByteVector Pattern(size_t size, uint32_t seed) {
    ByteVector bytes(size);
    std::ranges::generate(bytes, [value = seed * 2654435761u + 1]() mutable {
        value = value * 1664525 + 1013904223;
        return static_cast<uint8_t>(value >> 24);
    });
    return bytes;
}

template <class... Ranges>
ByteVector Joined(const Ranges&... ranges) {
    ByteVector all;
    (all.insert(all.end(), ranges.begin(), ranges.end()), ...);
    return all;
}
