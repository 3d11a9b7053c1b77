/*
 * Decodes one compressed block, or a pair of texels, into colours held as float bits. DecodeBlock
 * first lets the pair encoding go its own way, then offers the block to DecodeWideBlock, and hands
 * what that declines to DecodeNarrow. The decoders write into shared texels that start as opaque
 * black, so a channel that a format lacks keeps that value. The step from sRGB to linear comes
 * last, on the finished mixtures.
 */
#include "host/gpu/surfaces/block_formats.h"

#include "host/gpu/surfaces/srgb.h"
#include "host/gpu/surfaces/wide_block_formats.h"

#include <algorithm>
#include <bit>

namespace host {
namespace {

uint64_t Half(const Texel& block, int half) {
    return block[2 * half] | uint64_t{block[2 * half + 1]} << 32;
}

// Two colours of 5, 6 and 5 bits, and for each texel a mixture of them. Where the first isn't the greater one, there is
// one mixture less, and black without alpha; only the first format uses that.
void DecodeColors(uint64_t block, bool hasBlack, BlockTexels& texels) {
    const auto color = [](uint32_t packed) {
        return std::array<float, 4>{static_cast<float>(packed >> 11 & 31) / 31,
                                    static_cast<float>(packed >> 5 & 63) / 63, static_cast<float>(packed & 31) / 31, 1};
    };
    const auto first = static_cast<uint32_t>(block & 0xFFFF), second = static_cast<uint32_t>(block >> 16 & 0xFFFF);
    // The packed numbers are compared, not the colours, because their order is what selects the
    // mode.
    const bool hasFour = !hasBlack || first > second;
    const auto low = color(first), high = color(second);
    for (int i = 0; i < 16; ++i) {
        // Indices of two bits follow the two colours: texel 3 has bits 38 and 39.
        const auto index = static_cast<uint32_t>(block >> (32 + 2 * i) & 3);
        if (!hasFour && index == 3) {
            texels[i] = {0, 0, 0, 0};
            continue;
        }
        constexpr std::array<float, 4> kParts = {0, 1, 1.0f / 3, 2.0f / 3};
        // With four colours, index 2 lies a third of the way from low to high and index 3 two
        // thirds; with three, index 2 is the middle.
        const float part = hasFour || index < 2 ? kParts[index] : 0.5f;
        for (int c = 0; c < 4; ++c) texels[i][c] = low[c] + (high[c] - low[c]) * part;
    }
}

// Two values of 8 bits and mixtures of them: six, or four with both ends of the range.
void DecodeValues(uint64_t block, bool isSigned, int component, BlockTexels& texels) {
    const auto value = [&](uint32_t byte) {
        // The byte -128 would give less than -1, so it is raised to the same value as -127.
        return isSigned ? std::max(static_cast<float>(static_cast<int8_t>(byte)) / 127, -1.0f)
                        : static_cast<float>(byte) / 255;
    };
    const float first = value(block & 0xFF), second = value(block >> 8 & 0xFF);
    for (int i = 0; i < 16; ++i) {
        // Indices of three bits follow the two values: texel 2 starts at bit 22.
        const auto index = static_cast<uint32_t>(block >> (16 + 3 * i) & 7);
        float& decoded = texels[i][component];
        if (index < 2)
            decoded = index ? second : first;
        else if (first > second)
            decoded = first + (second - first) * static_cast<float>(index - 1) / 7;
        else if (index < 6)
            decoded = first + (second - first) * static_cast<float>(index - 1) / 5;
        else
            decoded = index == 7 ? 1 : isSigned ? -1 : 0;
    }
}

void DecodePlainAlpha(uint64_t block, BlockTexels& texels) {
    for (int i = 0; i < 16; ++i) texels[i][3] = static_cast<float>(block >> 4 * i & 15) / 15;
}

void DecodeNarrow(uint16_t code, const Texel& block, BlockTexels& texels) {
    const uint64_t low = Half(block, 0), high = Half(block, 1);
    switch (code) {
        case kBc1:
        case kBc1Srgb:
            return DecodeColors(low, true, texels);
        case kBc2:
        case kBc2Srgb:
            // Colours go first: DecodeColors writes the fourth component as well, and would
            // overwrite alpha decoded before it.
            DecodeColors(high, false, texels);
            return DecodePlainAlpha(low, texels);
        case kBc3:
        case kBc3Srgb:
            DecodeColors(high, false, texels);
            return DecodeValues(low, false, 3, texels);
        default:
            DecodeValues(low, code == kBc4Signed || code == kBc5Signed, 0, texels);
            if (code == kBc5 || code == kBc5Signed) DecodeValues(high, code == kBc5Signed, 1, texels);
    }
}

// Each of the two has its own green. They share red and blue.
void DecodePair(const SurfaceFormat& format, const Texel& element, BlockTexels& texels) {
    constexpr uint8_t kGreen = 1;
    uint32_t at = 0, greens = 0;
    for (const auto [component, bits] : format.channels) {
        const uint32_t highest = (1u << bits) - 1;
        // Channels are packed from the lowest bit up. The value is taken from a single dword, so a
        // channel must not cross into the next one.
        const float value = static_cast<float>(element[at / 32] >> at % 32 & highest) / static_cast<float>(highest);
        at += bits;
        if (component == kGreen)
            texels[greens++][kGreen] = value;
        else
            texels[0][component] = texels[1][component] = value;
    }
}

}  // namespace

std::array<Color, 16> DecodeBlock(const SurfaceFormat& format, const Texel& block) {
    BlockTexels texels;
    texels.fill({0, 0, 0, 1});
    if (format.encoding == Encoding::Pair)
        DecodePair(format, block, texels);
    else if (!DecodeWideBlock(format.code, block, texels))
        DecodeNarrow(format.code, block, texels);
    // The range test relies on the three sRGB codes being consecutive. Alpha is linear in these
    // formats and stays as it is.
    const bool isSrgb = (format.code >= kBc1Srgb && format.code <= kBc3Srgb) || format.code == kBc7Srgb;
    std::array<Color, 16> colors;
    for (int i = 0; i < 16; ++i)
        for (int c = 0; c < 4; ++c)
            colors[i][c] =
                std::bit_cast<uint32_t>(isSrgb && c < 3 ? static_cast<float>(FromSrgb(texels[i][c])) : texels[i][c]);
    return colors;
}

}  // namespace host
