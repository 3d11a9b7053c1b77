/*
 * Decodes 16-byte blocks of BC7 and BC6H into 16 texels of floats. DecodeWideBlock picks the
 * decoder by format code. Both decoders take the block's bits strictly in order through one
 * BitReader: first the mode, then partition and end colours in the order that the mode lays down,
 * and last an index for each texel. They share the tables that say which pair of ends a texel
 * belongs to and how an index mixes the two. BC7 mixes bytes, while BC6H mixes whole numbers that
 * become half floats at the end.
 */
#include "host/gpu/surfaces/wide_block_formats.h"

#include "host/gpu/surfaces/block_formats.h"
#include "host/gpu/surfaces/small_float.h"

#include <algorithm>
#include <bit>
#include <string_view>
#include <utility>

namespace host {
namespace {

// Takes bits from the lowest of the first word upwards. The position only moves forward, so the
// order of the calls is the layout of the block.
class BitReader {
public:
    explicit BitReader(const Texel& block) : block_(block) {}

    uint32_t Read(uint32_t count) {
        uint32_t value = 0;
        // The first bit read becomes the lowest of the value. A count of 0 gives 0 and moves
        // nothing, which the decoders use for fields that a mode lacks. The % 4 keeps the word
        // index inside the block.
        for (uint32_t i = 0; i < count; ++i, ++at_) value |= (block_[at_ / 32 % 4] >> at_ % 32 & 1) << i;
        return value;
    }

private:
    const Texel block_;
    uint32_t at_ = 0;
};

// --- which texels share their ends -----------------------------------------------------------------------------------

// One bit a texel.
constexpr std::array<uint16_t, 64> kTwoSubsets = {
    0xCCCC, 0x8888, 0xEEEE, 0xECC8, 0xC880, 0xFEEC, 0xFEC8, 0xEC80, 0xC800, 0xFFEC, 0xFE80, 0xE800, 0xFFE8,
    0xFF00, 0xFFF0, 0xF000, 0xF710, 0x008E, 0x7100, 0x08CE, 0x008C, 0x7310, 0x3100, 0x8CCE, 0x088C, 0x3110,
    0x6666, 0x366C, 0x17E8, 0x0FF0, 0x718E, 0x399C, 0xAAAA, 0xF0F0, 0x5A5A, 0x33CC, 0x3C3C, 0x55AA, 0x9696,
    0xA55A, 0x73CE, 0x13C8, 0x324C, 0x3BDC, 0x6996, 0xC33C, 0x9966, 0x0660, 0x0272, 0x04E4, 0x4E40, 0x2720,
    0xC936, 0x936C, 0x39C6, 0x639C, 0x9336, 0x9CC6, 0x817E, 0xE718, 0xCCF0, 0x0FCC, 0x7744, 0xEE22,
};

// Two bits a texel.
constexpr std::array<uint32_t, 64> kThreeSubsets = {
    0xAA685050, 0x6A5A5040, 0x5A5A4200, 0x5450A0A8, 0xA5A50000, 0xA0A05050, 0x5555A0A0, 0x5A5A5050,
    0xAA550000, 0xAA555500, 0xAAAA5500, 0x90909090, 0x94949494, 0xA4A4A4A4, 0xA9A59450, 0x2A0A4250,
    0xA5945040, 0x0A425054, 0xA5A5A500, 0x55A0A0A0, 0xA8A85454, 0x6A6A4040, 0xA4A45000, 0x1A1A0500,
    0x0050A4A4, 0xAAA59090, 0x14696914, 0x69691400, 0xA08585A0, 0xAA821414, 0x50A4A450, 0x6A5A0200,
    0xA9A58000, 0x5090A0A8, 0xA8A09050, 0x24242424, 0x00AA5500, 0x24924924, 0x24499224, 0x50A50A50,
    0x500AA550, 0xAAAA4444, 0x66660000, 0xA5A0A5A0, 0x50A050A0, 0x69286928, 0x44AAAA44, 0x66666600,
    0xAA444444, 0x54A854A8, 0x95809580, 0x96969600, 0xA85454A8, 0x80959580, 0xAA141414, 0x96960000,
    0xAAAA1414, 0xA05050A0, 0xA0A5A5A0, 0x96000000, 0x40804080, 0xA9A8A9A8, 0xAAAAAA44, 0x2A4A5254,
};

// The texel of each further subset whose index has a bit less; that of the first subset is texel 0.
constexpr std::array<uint8_t, 64> kSecondOfTwo = {
    15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 2,  8, 2,  2, 8,
    8,  15, 2,  8,  2,  2,  8,  8,  2,  2,  15, 15, 6,  8,  2,  8,  15, 15, 2, 8,  2, 2,
    2,  15, 15, 6,  6,  2,  6,  8,  15, 15, 2,  2,  15, 15, 15, 15, 15, 2,  2, 15,
};
// Goes together with kThirdOfThree: with three subsets, three indices are a bit short, at texel 0
// and at one texel from each table.
constexpr std::array<uint8_t, 64> kSecondOfThree = {
    3, 3,  15, 15, 8, 3,  15, 15, 8,  8, 6,  6, 6,  5,  3,  3,  3, 3,  8, 15, 3, 3, 6, 10, 5, 8,  8, 6,  8,  5,  15, 15,
    8, 15, 3,  5,  6, 10, 8,  15, 15, 3, 15, 5, 15, 15, 15, 15, 3, 15, 5, 5,  5, 8, 5, 10, 5, 10, 8, 13, 15, 12, 3,  3,
};
constexpr std::array<uint8_t, 64> kThirdOfThree = {
    15, 8, 8, 3,  15, 15, 3,  8,  15, 15, 15, 15, 15, 15, 15, 8,  15, 8,  15, 3,  15, 8,
    15, 8, 3, 15, 6,  10, 15, 15, 10, 8,  15, 3,  15, 10, 10, 8,  9,  10, 6,  15, 8,  15,
    3,  6, 6, 8,  15, 3,  15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 3,  15, 15, 8,
};

// A texel has one bit in an entry for two subsets and two bits in one for three, where texel 5 is
// at bits 10 and 11. A single subset needs no table and ignores the partition.
uint32_t SubsetOf(uint32_t subsets, uint32_t partition, uint32_t texel) {
    if (subsets == 2) return kTwoSubsets[partition] >> texel & 1;
    return subsets == 3 ? kThreeSubsets[partition] >> 2 * texel & 3 : 0;
}

// Must agree with the encoder for each texel, since one wrong answer shifts all the indices that
// follow.
bool HasShortIndex(uint32_t subsets, uint32_t partition, uint32_t texel) {
    if (texel == 0) return true;
    if (subsets == 2) return texel == kSecondOfTwo[partition];
    return subsets == 3 && (texel == kSecondOfThree[partition] || texel == kThirdOfThree[partition]);
}

// How much of the second end an index stands for, in 64ths.
uint32_t WeightOf(uint32_t index, uint32_t bits) {
    // Each table runs from exactly 0 to exactly 64, so that the first and last index give the ends
    // themselves. Index 5 of three bits is 46 / 64 of the second end. Widths other than 2 and 3
    // use the last table.
    constexpr std::array<uint8_t, 4> kOfTwoBits = {0, 21, 43, 64};
    constexpr std::array<uint8_t, 8> kOfThreeBits = {0, 9, 18, 27, 37, 46, 55, 64};
    constexpr std::array<uint8_t, 16> kOfFourBits = {0, 4, 9, 13, 17, 21, 26, 30, 34, 38, 43, 47, 51, 55, 60, 64};
    return bits == 2 ? kOfTwoBits[index] : bits == 3 ? kOfThreeBits[index] : kOfFourBits[index];
}

std::array<uint32_t, 16> ReadIndices(BitReader& bits, uint32_t subsets, uint32_t partition, uint32_t width) {
    std::array<uint32_t, 16> indices{};
    // The bool counts as 1, so a short index of three bits is read as two. Its missing bit is the
    // highest and is 0, which leaves such a texel the indices 0 to 3.
    for (uint32_t i = 0; i < 16; ++i) indices[i] = bits.Read(width - HasShortIndex(subsets, partition, i));
    return indices;
}

// --- BC7 -------------------------------------------------------------------------------------------------------------

struct Mode {
    // Widths are in bits, and 0 means that the block has no such field. colorBits and alphaBits
    // leave out the low bit that ownLowBits or sharedLowBits add. A secondIndexBits above 0 gives
    // alpha indices of its own.
    uint8_t subsets, partitionBits, rotationBits, selectorBits, colorBits, alphaBits;
    bool ownLowBits, sharedLowBits;  // of each end, or of both ends of a subset
    uint8_t indexBits, secondIndexBits;
};

// The row is the number of zero bits before the first 1 in the block. The fields of each row, with
// mode bits and indices, add up to 128 bits; for row 1 that is 2 + 6 + 72 + 2 + 46.
constexpr std::array<Mode, 8> kModes = {{
    {3, 4, 0, 0, 4, 0, true, false, 3, 0},
    {2, 6, 0, 0, 6, 0, false, true, 3, 0},
    {3, 6, 0, 0, 5, 0, false, false, 2, 0},
    {2, 6, 0, 0, 7, 0, true, false, 2, 0},
    {1, 0, 2, 1, 5, 6, false, false, 2, 3},
    {1, 0, 2, 0, 7, 8, false, false, 2, 2},
    {1, 0, 0, 0, 7, 7, true, false, 4, 0},
    {2, 6, 0, 0, 5, 5, true, false, 2, 0},
}};

void DecodeBc7(const Texel& block, BlockTexels& texels) {
    // Counts the zeros below the first 1 of the lowest byte: 0x10 gives mode 4. A byte of 0 counts
    // 32 zeros, falls outside the table and makes the block transparent black.
    const auto number = static_cast<uint32_t>(std::countr_zero(block[0] & 0xFF));
    if (number >= kModes.size()) {
        texels.fill({0, 0, 0, 0});
        return;
    }
    const Mode& mode = kModes[number];
    BitReader bits(block);
    // Skips the zeros and the 1 that ended them.
    bits.Read(number + 1);
    const uint32_t partition = bits.Read(mode.partitionBits), rotation = bits.Read(mode.rotationBits);
    // Has to be read after the rotation, as the bits come in that order.
    const bool swapsIndices = bits.Read(mode.selectorBits);

    const uint32_t ends = mode.subsets * 2u;
    std::array<std::array<uint32_t, 4>, 6> colors{};
    // The ends lie component by component: the reds of all ends, then the greens, the blues and
    // the alphas. Swapping the two loops would mix them up.
    for (uint32_t c = 0; c < 4; ++c)
        for (uint32_t i = 0; i < ends; ++i) colors[i][c] = bits.Read(c < 3 ? mode.colorBits : mode.alphaBits);
    const bool hasLowBits = mode.ownLowBits || mode.sharedLowBits;
    uint32_t lowBit = 0;
    for (uint32_t i = 0; i < ends; ++i) {
        // With shared bits, only the first end of a pair reads one, and lowBit keeps it for the
        // second. These bits come after all the components, so they need a loop of their own.
        if (mode.ownLowBits || (mode.sharedLowBits && i % 2 == 0)) lowBit = bits.Read(1);
        for (uint32_t c = 0; c < 4; ++c) {
            uint32_t width = c < 3 ? mode.colorBits : mode.alphaBits;
            uint32_t& value = colors[i][c];
            // Modes without alpha are opaque.
            if (width == 0) {
                value = 0xFF;
                continue;
            }
            // The low bit goes below the others, then the value is moved to the top of a byte and
            // its highest bits fill the gap. Four bits 1010 with a low bit of 1 are 10101, then
            // 168, and 168 | 168 >> 5 is 173. So a value of all ones becomes exactly 255.
            if (hasLowBits) value = value << 1 | lowBit, ++width;
            value <<= 8 - width;
            value |= value >> width;
        }
    }

    const std::array<uint32_t, 16> indices = ReadIndices(bits, mode.subsets, partition, mode.indexBits);
    const bool hasTwo = mode.secondIndexBits;
    // The second set follows the first in the block. Only modes with one subset have it, so just
    // the index of texel 0 is short.
    const std::array<uint32_t, 16> others = hasTwo ? ReadIndices(bits, 1, 0, mode.secondIndexBits) : indices;
    for (uint32_t i = 0; i < 16; ++i) {
        const uint32_t subset = SubsetOf(mode.subsets, partition, i);
        const auto &from = colors[2 * subset], &to = colors[2 * subset + 1];
        uint32_t color = WeightOf(indices[i], mode.indexBits);
        uint32_t alpha = hasTwo ? WeightOf(others[i], mode.secondIndexBits) : color;
        // Swaps weights and not indices, because the two sets can differ in width and each was
        // looked up in its own table.
        if (swapsIndices) std::swap(color, alpha);
        for (uint32_t c = 0; c < 4; ++c) {
            const uint32_t weight = c < 3 ? color : alpha;
            // The 32 rounds to the nearest: between 0 and 255 at weight 21, (255 * 21 + 32) >> 6
            // is 84.
            texels[i][c] = static_cast<float>((from[c] * (64 - weight) + to[c] * weight + 32) >> 6) / 255;
        }
        // 1, 2 or 3 swaps alpha with red, green or blue. It must wait until the mixing is done,
        // since the swapped component was mixed with the weight for alpha.
        if (rotation) std::swap(texels[i][rotation - 1], texels[i][3]);
    }
}

// --- BC6H ------------------------------------------------------------------------------------------------------------

// Where the bits of the ends lie. Letters are red, green and blue; ends are w and x of the first subset, y and z of the
// second; then come the highest and the lowest bit. A highest bit below the lowest one means that they stand reversed.
struct HdrMode {
    // With isDelta, all ends but the first are signed differences from it, deltaBits wide for each
    // component; otherwise deltaBits goes unused. The layout is read four characters at a time, so
    // rw90 means bits 9 to 0 of the red of w.
    uint8_t code, codeBits;
    bool hasTwoSubsets, isDelta;
    uint8_t endBits;
    std::array<uint8_t, 3> deltaBits;
    std::string_view layout;
};

// Codes of two bits end in 00 or 01 and those of five in 10 or 11, so at most one row fits a
// block, and the order of the rows doesn't matter.
constexpr HdrMode kHdrModes[] = {
    {0x00,
     2,
     true,
     true,
     10,
     {5, 5, 5},
     "gy44by44bz44rw90gw90bw90rx40gz44gy30gx40bz00gz30bx40bz11by30ry40bz22rz40bz33"},
    {0x01,
     2,
     true,
     true,
     7,
     {6, 6, 6},
     "gy55gz44gz55rw60bz00bz11by44gw60by55bz22gy44bw60bz33bz55bz44rx50gy30gx50gz30bx50by30ry50rz50"},
    {0x02, 5, true, true, 11, {5, 4, 4}, "rw90gw90bw90rx40rwaagy30gx30gwaabz00gz30bx30bwaabz11by30ry40bz22rz40bz33"},
    {0x06,
     5,
     true,
     true,
     11,
     {4, 5, 4},
     "rw90gw90bw90rx30rwaagz44gy30gx40gwaagz30bx30bwaabz11by30ry30bz00bz22rz30gy44bz33"},
    {0x0A,
     5,
     true,
     true,
     11,
     {4, 4, 5},
     "rw90gw90bw90rx30rwaaby44gy30gx30gwaabz00gz30bx40bwaaby30ry30bz11bz22rz30bz44bz33"},
    {0x0E, 5, true, true, 9, {5, 5, 5}, "rw80by44gw80gy44bw80bz44rx40gz44gy30gx40bz00gz30bx40bz11by30ry40bz22rz40bz33"},
    {0x12, 5, true, true, 8, {6, 5, 5}, "rw70gz44by44gw70bz22gy44bw70bz33bz44rx50gy30gx40bz00gz30bx40bz11by30ry50rz50"},
    {0x16,
     5,
     true,
     true,
     8,
     {5, 6, 5},
     "rw70bz00by44gw70gy55gy44bw70gz55bz44rx40gz44gy30gx50gz30bx40bz11by30ry40bz22rz40bz33"},
    {0x1A,
     5,
     true,
     true,
     8,
     {5, 5, 6},
     "rw70bz11by44gw70by55gy44bw70bz55bz44rx40gz44gy30gx40bz00gz30bx50by30ry40bz22rz40bz33"},
    {0x1E,
     5,
     true,
     false,
     6,
     {6, 6, 6},
     "rw50gz44bz00bz11by44gw50gy55by55bz22gy44bw50gz55bz33bz55bz44rx50gy30gx50gz30bx50by30ry50rz50"},
    {0x03, 5, false, false, 10, {10, 10, 10}, "rw90gw90bw90rx90gx90bx90"},
    {0x07, 5, false, true, 11, {9, 9, 9}, "rw90gw90bw90rx80rwaagx80gwaabx80bwaa"},
    {0x0B, 5, false, true, 12, {8, 8, 8}, "rw90gw90bw90rx70rwabgx70gwabbx70bwab"},
    {0x0F, 5, false, true, 16, {4, 4, 4}, "rw90gw90bw90rx30rwafgx30gwafbx30bwaf"},
};

// Hexadecimal, with small letters only: a is 10 and f is 15.
constexpr uint32_t Digit(char digit) {
    return static_cast<uint32_t>(digit <= '9' ? digit - '0' : digit - 'a' + 10);
}

// Moves the sign bit to the top and back, which copies it downwards: 30 in five bits becomes -2.
// Needs 1 to 32 bits, as a shift by 32 is undefined.
constexpr int32_t SignExtended(uint32_t value, uint32_t bits) {
    return static_cast<int32_t>(value << (32 - bits)) >> (32 - bits);
}

// To the whole range of 16 bits.
int32_t Unquantized(int32_t value, uint32_t bits, bool isSigned) {
    if (!isSigned) {
        if (bits >= 15 || value == 0) return value;
        // The highest value is set apart so that it reaches 0xFFFF. Others land in the middle of
        // their step: 512 in ten bits gives ((512 << 16) + 0x8000) >> 10 = 32800.
        return value == (1 << bits) - 1 ? 0xFFFF : ((value << 16) + 0x8000) >> bits;
    }
    if (bits >= 16 || value == 0) return value;
    const int32_t size = std::abs(value);
    // Works on the size alone, so that both signs are treated alike. The >= also catches the
    // lowest value, which has no positive twin: in ten bits, -512 and -511 both become -0x7FFF.
    const int32_t wide = size >= (1 << (bits - 1)) - 1 ? 0x7FFF : ((size << 15) + 0x4000) >> (bits - 1);
    return value < 0 ? -wide : wide;
}

// The bits of a half float, from a mixture of whole numbers.
float HalfOf(int32_t mixed, bool isSigned) {
    // The factor keeps the result among finite halves: 0xFFFF * 31 >> 6 is 0x7BFF, the largest of
    // them.
    if (!isSigned) return FromSmallFloat(static_cast<uint32_t>(mixed * 31 >> 6), 16);
    // A half float keeps its sign in a bit of its own, so the size is scaled first and 0x8000 is
    // added for negative values. 0x7FFF * 31 >> 5 is 0x7BFF again.
    const auto size = static_cast<uint32_t>(std::abs(mixed) * 31 >> 5);
    return FromSmallFloat(size | (mixed < 0 ? 0x8000 : 0), 16);
}

// Writes red, green and blue only. Alpha keeps what the caller put there, and so does the whole
// block when no mode fits it, so the texels should come in already set.
void DecodeBc6h(const Texel& block, bool isSigned, BlockTexels& texels) {
    const HdrMode* mode = std::ranges::find_if(
        kHdrModes, [&](const HdrMode& row) { return (block[0] & ((1u << row.codeBits) - 1)) == row.code; });
    if (mode == std::end(kHdrModes)) return;  // black

    BitReader bits(block);
    bits.Read(mode->codeBits);
    // Starts at zero because an end can be spread over several entries of the layout, which are
    // joined with |=.
    std::array<std::array<uint32_t, 3>, 4> raw{};
    for (size_t i = 0; i < mode->layout.size(); i += 4) {
        const size_t component = std::string_view("rgb").find(mode->layout[i]);
        const size_t end = std::string_view("wxyz").find(mode->layout[i + 1]);
        const uint32_t high = Digit(mode->layout[i + 2]), low = Digit(mode->layout[i + 3]);
        // In a reversed run the first bit read is the highest: ab puts it at bit 11 and the next
        // at bit 10. The counter is unsigned, so such a run must end above bit 0.
        if (high >= low)
            raw[end][component] |= bits.Read(high - low + 1) << low;
        else
            for (uint32_t bit = low; bit >= high; --bit) raw[end][component] |= bits.Read(1) << bit;
    }
    const uint32_t subsets = mode->hasTwoSubsets ? 2 : 1;
    // Five bits reach only the first 32 entries of the tables for two subsets.
    const uint32_t partition = mode->hasTwoSubsets ? bits.Read(5) : 0;

    std::array<std::array<int32_t, 3>, 4> ends{};
    for (uint32_t i = 0; i < subsets * 2; ++i) {
        for (uint32_t c = 0; c < 3; ++c) {
            uint32_t value = raw[i][c];
            // The sum wraps within endBits: with ten bits, a first end of 1020 and a difference of
            // 5 give 1025 & 1023 = 1. The sign must be extended after that, or it would be taken
            // from the wrong bits.
            if (mode->isDelta && i)
                value = (raw[0][c] + static_cast<uint32_t>(SignExtended(value, mode->deltaBits[c]))) &
                        ((1u << mode->endBits) - 1);
            const int32_t whole = isSigned ? SignExtended(value, mode->endBits) : static_cast<int32_t>(value);
            ends[i][c] = Unquantized(whole, mode->endBits, isSigned);
        }
    }
    // Two subsets leave room for 16 * 3 - 2 = 46 bits of indices, one subset for 16 * 4 - 1 = 63.
    const uint32_t indexBits = subsets == 2 ? 3 : 4;
    const std::array<uint32_t, 16> indices = ReadIndices(bits, subsets, partition, indexBits);
    for (uint32_t i = 0; i < 16; ++i) {
        const uint32_t subset = SubsetOf(subsets, partition, i);
        const auto weight = static_cast<int32_t>(WeightOf(indices[i], indexBits));
        for (uint32_t c = 0; c < 3; ++c) {
            // The ends are mixed before they become half floats, so the steps between them are
            // even in the bits of the half and not in its value.
            const int32_t mixed = (ends[2 * subset][c] * (64 - weight) + ends[2 * subset + 1][c] * weight + 32) >> 6;
            texels[i][c] = HalfOf(mixed, isSigned);
        }
    }
}

}  // namespace

// Returns false and leaves the texels alone for other formats. Both BC7 codes give the same
// numbers, since DecodeBc7 isn't told which one it was; for BC6H, the code decides whether the
// ends have signs.
bool DecodeWideBlock(uint16_t formatCode, const Texel& block, BlockTexels& texels) {
    switch (formatCode) {
        case kBc7:
        case kBc7Srgb:
            DecodeBc7(block, texels);
            return true;
        case kBc6hSigned:
        case kBc6hUnsigned:
            DecodeBc6h(block, formatCode == kBc6hSigned, texels);
            return true;
        default:
            return false;
    }
}

}  // namespace host
