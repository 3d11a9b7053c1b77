// SAMPLER_STATE: how a texture is sampled.
#pragma once

#include "driver/core/hardware/commands/encoding.h"
#include "driver/core/stage.h"

namespace CORE {

enum class TexelFilter : uint8_t { Point = 0, Linear = 1, Anisotropic = 2, Monochrome = 6 };
enum class MipFilter : uint8_t { None = 0, Point = 1, Linear = 3 };
enum class Reduction : uint8_t { Standard = 0, Comparison = 1, Minimum = 2, Maximum = 3 };

// By the runtime's address modes.
inline constexpr std::array<uint8_t, 6> kAddressMode = {
    // clang-format off
    0,  // unused
    0,  // wrap
    1,  // mirror
    2,  // clamp
    4,  // border
    5,  // mirror once
    // clang-format on
};

// By the runtime's comparisons; the depth tests have other codes.
inline constexpr std::array<uint8_t, 9> kShadowFunction = {
    // clang-format off
    0,  // unused
    0,  // never
    4,  // less
    6,  // equal
    2,  // less or equal
    7,  // greater
    3,  // not equal
    5,  // greater or equal
    1,  // always
    // clang-format on
};

// From 1 to 16 samples along the longer side; two levels share a ratio.
constexpr uint32_t AnisotropyCode(uint32_t level) {
    return (level + 1) / 2 - 1;
}

// Records lie at multiples of 16 in a table, whose size is a multiple of four of them. As it stands it is the sampler
// of internal passes that copy single texels.
struct SamplerRecord {
    bool disabled = false;
    uint32_t extension = 0;  // a driver extension's value
    MipFilter mip = MipFilter::None;
    TexelFilter magnify = TexelFilter::Point;
    TexelFilter minify = TexelFilter::Point;
    bool anisotropicAlgorithm = kFamily == Family::Kin9;
    float lodBias = 0;  // levels of detail are clamped by whoever fills the record
    float minimumLod = 0;
    float maximumLod = 14;
    uint32_t shadowFunction = 0;  // kShadowFunction
    bool application = false;
    uint32_t borderColor = 0;  // offset in the dynamic-state heap, a multiple of 64
    Reduction reduction = Reduction::Standard;
    uint32_t anisotropy = 0;                                // AnisotropyCode
    std::array<uint32_t, 3> address{};                      // kAddressMode of U, V, W
    std::array<bool, 3> roundAddress = {true, true, true};  // R, V, U

    using Ready = std::array<uint32_t, 4>;

    constexpr Ready Dwords() const {
        const bool reduces = reduction == Reduction::Minimum || reduction == Reduction::Maximum;
        return {Bit<31>(disabled) | Bits<26, 22>(extension) | Bits<21, 20>(mip) | Bits<19, 17>(magnify) |
                    Bits<16, 14>(minify) | Bits<13, 1>(Fixed(lodBias)) | Bit<0>(anisotropicAlgorithm),
                Bits<31, 20>(Fixed(minimumLod)) | Bits<19, 8>(Fixed(maximumLod)) | Bits<3, 1>(shadowFunction) | 1,
                Bits<23, 6>(borderColor / 64) | Bit<0>(application),
                Bits<23, 22>(reduction) | Bits<21, 19>(anisotropy) | Bits<18, 17>(roundAddress[0] ? 3 : 0) |
                    Bits<16, 15>(roundAddress[1] ? 3 : 0) | Bits<14, 13>(roundAddress[2] ? 3 : 0) | Bit<9>(reduces) |
                    Bits<8, 6>(address[0]) | Bits<5, 3>(address[1]) | Bits<2, 0>(address[2])};
    }

    // The border colour moves with every batch.
    static constexpr void SetBorderColor(Ready& ready, uint32_t offset) { SetBits<23, 6>(ready[2], offset / 64); }

private:
    static constexpr int32_t Fixed(float level) { return static_cast<int32_t>(level * 256); }
};
static_assert(Encodes(SamplerRecord{}, ByFamily(1, 0), 0x000E0001, 0, 0x0007E000));
static_assert(SamplerRecord{.magnify = TexelFilter::Linear, .minify = TexelFilter::Linear}.Dwords()[0] ==
              ByFamily(0x00024001, 0x00024000));
static_assert(SamplerRecord{.anisotropicAlgorithm = false, .lodBias = -1}.Dwords()[0] == 0x3E00);

// What stands in a table where nothing is bound. The compute stage has the Kin9 form on both families.
constexpr SamplerRecord::Ready UnboundSampler(Stage stage) {
    return {stage == Stage::Compute ? 1 : ByFamily(1u, 0u), 1, 0, 0};
}

}  // namespace CORE
