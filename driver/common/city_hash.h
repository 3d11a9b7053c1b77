// CityHash, version 1.1: the hashes that name shaders on disk and in every table of shaders. Values are stored, so
// they can never change. The cache takes CityHash64 and CityHashCrc256; tests alone call the others for themselves.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

struct Uint128 {
    uint64_t low = 0, high = 0;
    friend bool operator==(const Uint128&, const Uint128&) = default;
};

uint32_t CityHash32(const void* data, size_t size);

uint64_t CityHash64(const void* data, size_t size);
uint64_t CityHash64WithSeeds(const void* data, size_t size, uint64_t seed0, uint64_t seed1);

Uint128 CityHash128(const void* data, size_t size);
Uint128 CityHash128WithSeed(const void* data, size_t size, Uint128 seed);

// These rest on CRC-32C.
Uint128 CityHashCrc128(const void* data, size_t size);
std::array<uint64_t, 4> CityHashCrc256(const void* data, size_t size);
