// The hash of state keys and shader code: the same value for the same words in every process and every run.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

struct DwordHash {
    uint32_t a = 0x428A2F98, b = 0x71374491, c = 0xB5C0FBCF;

    constexpr void Add(uint32_t dword) {
        a ^= dword;
        a = (a - b - c) ^ c >> 13;
        b = (b - c - a) ^ a << 8;
        c = (c - a - b) ^ b >> 13;
        a = (a - b - c) ^ c >> 12;
        b = (b - c - a) ^ a << 16;
        c = (c - a - b) ^ b >> 5;
        a = (a - b - c) ^ c >> 3;
        b = (b - c - a) ^ a << 10;
        c = (c - a - b) ^ b >> 15;
    }
    constexpr uint64_t Value() const { return uint64_t{b} << 32 | c; }
};

constexpr uint64_t HashDwords64(std::span<const uint32_t> dwords) {
    DwordHash hash;
    for (const uint32_t dword : dwords) hash.Add(dword);
    return hash.Value();
}

// The same of bytes, wherever they lie. Those after the last whole dword don't count.
inline uint64_t HashDwordsIn(std::span<const std::byte> bytes) {
    DwordHash hash;
    for (uint32_t dword; bytes.size() >= sizeof dword; bytes = bytes.subspan(sizeof dword)) {
        std::memcpy(&dword, bytes.data(), sizeof dword);
        hash.Add(dword);
    }
    return hash.Value();
}

static_assert(HashDwords64({}) == 0x71374491B5C0FBCF);
static_assert(HashDwords64(std::array<uint32_t, 1>{0}) == 0x8E38A71BDC12D2FF);
static_assert(HashDwords64(std::array<uint32_t, 3>{1, 2, 3}) == 0x32C8B2D3E2CAA1C6);
