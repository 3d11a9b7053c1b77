/*
 * Checks each CityHash function against fixed answers. A generator fills one buffer with
 * repeatable bytes, every row picks a slice of it by offset and size, and the hash functions all
 * run over that slice. The rows depend on the generator bit for bit, so a change to its arithmetic
 * makes every row but the empty one meaningless.
 */
#include "driver/common/city_hash.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

// Serves twice: it mixes the generator's state and is the second seed of the seeded hashes.
constexpr uint64_t kMultiplier = 0xC3A5C85C97CB3127;

// The bytes that the published answers belong to.
std::vector<uint8_t> PublishedInput() {
    // The last row hashes all 1048576 bytes, so the buffer can't be smaller.
    std::vector<uint8_t> bytes(1 << 20);
    uint64_t a = 9, b = 777;
    for (size_t i = 0; i < bytes.size(); ++i) {
        a += b;
        b += a;
        // The shift binds tighter than the xor, and the products wrap modulo 2^64, as unsigned
        // arithmetic does.
        a = (a ^ a >> 41) * kMultiplier;
        b = (b ^ b >> 41) * kMultiplier + i;
        // Takes bits 37 to 44 of b.
        bytes[i] = static_cast<uint8_t>(b >> 37);
    }
    return bytes;
}

// One row for every way that a length takes.
TEST(CityHash, GivesThePublishedAnswers) {
    struct Row {
        size_t offset, size;
        uint32_t hash32;
        uint64_t hash64, hash64Seeds;
        Uint128 hash128, hash128Seed;
        uint64_t crc256Last;
    };
    // Apart from the last row, the offset is the square of the size, such as 298 * 298 = 88804.
    const Row rows[] = {
        // clang-format off
        {0, 0, 0xDC56D17A, 0x9AE16A3B2F90404F, 0x3FEAC5F636039766, {0x3DF09DFC64C09A2B, 0x3CB540C392E51E29}, {0x06B56343FEAC0663, 0x5B7BC50FD8E8AD92}, 0xC9A62F12BD4CD80B},
        {1, 1, 0x99929334, 0x541150E87F415E96, 0xBACC300E1E82345A, {0xC3CDC41E1DF33513, 0x2C138FF2596D42F6}, {0xF58E9082AED3055F, 0x162E192B2957163D}, 0x1BAAA9327642798C},
        {25, 5, 0xB042C047, 0x831F448BDC5600B3, 0x1B44098A41E010DA, {0x0DC07DF53B949C6B, 0xD2B11B2081AEB002}, {0xD212B02C1B13F772, 0xC0BED297B4BE1912}, 0x6B9698D43859CA47},
        {81, 9, 0x3F5538EF, 0xFB8D9C70660B910B, 0xB28D1996144F0207, {0x98EC31113E5E35D2, 0x5E4AEB853F1B9AA7}, {0xBCF5C8FE4465B7C8, 0xB1EA3A8243996F15}, 0x9F15F79211B5CDF8},
        {400, 20, 0x7A48B105, 0x4182832B52D63735, 0xB5A72CA0456DF910, {0x7EBC034235BC122F, 0xD9A7783D4EDD8049}, {0x5F8B04A15AE42361, 0xFC193363336453DD}, 0xABCA061FE072152A},
        {1600, 40, 0x72C39BEA, 0x4EC0B54CF1566AFF, 0x77C22E82295E1061, {0x3DF9B04434771542, 0xFEDDCE785CCB661F}, {0xA644AFF716928297, 0xDD46AEE73824B4ED}, 0xC64EE24D0E7B5F8B},
        {10000, 100, 0x9D90EAF5, 0x6369163565814DE6, 0x4976933485CC9A20, {0x7D3E82D5BA29A90D, 0xD5983CC93A9D126A}, {0x37E9DFD950E7B692, 0x80673BE6A7888B87}, 0xC4A3437F05B3B61C},
        {88804, 298, 0xF6A9FBF8, 0x74C0B8A6821FAAFE, 0xFAF0B2A48A4E6AED, {0x967E970DF9673D2A, 0xD465247CFFA415C0}, {0x33A1DF0CA1107722, 0x49FC2A10ADCE4A32}, 0xB30D79CEBFB51266},
        {0, 1048576, 0x5398210C, 0x5FB5E48AC7B7FA4F, 0xBBF5C63D4F52A1E5, {0x6CC09E60700563E9, 0xD18F23221E964791}, {0xFFC23EEEF7AF26EB, 0x693A954A3622A315}, 0xEFB2AB27BF6FD0BD},
        // clang-format on
    };
    const auto input = PublishedInput();
    for (const Row& row : rows) {
        // No two rows share a size, so the size alone tells which row failed.
        SCOPED_TRACE(row.size);
        const uint8_t* data = input.data() + row.offset;
        EXPECT_EQ(CityHash32(data, row.size), row.hash32);
        EXPECT_EQ(CityHash64(data, row.size), row.hash64);
        EXPECT_EQ(CityHash64WithSeeds(data, row.size, 1234567, kMultiplier), row.hash64Seeds);
        EXPECT_EQ(CityHash128(data, row.size), row.hash128);
        EXPECT_EQ(CityHash128WithSeed(data, row.size, {1234567, kMultiplier}), row.hash128Seed);
        // Of the four words, the last alone is compared.
        EXPECT_EQ(CityHashCrc256(data, row.size)[3], row.crc256Last);
    }
    EXPECT_EQ(CityHashCrc128(input.data(), input.size()), (Uint128{0x815308A32A9B0DAF, 0xEFB2AB27BF6FD0BD}));
}

}  // namespace
