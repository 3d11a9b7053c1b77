// From clip space to pixels: clipper, line and point set-up, rasterizer and samples. As they stand they are what
// internal passes write, whose vertices are in pixels already.
#pragma once

#include "driver/core/hardware/commands/encoding.h"

namespace CORE {

// 3DSTATE_CLIP
struct ClipState {
    bool clipping = false;
    bool statistics = false;
    bool positionsInPixels = true;
    bool nonPerspective = false;  // the pixel shader interpolates without perspective
    bool firstSliceOnly = true;   // no stage chooses the slice of the target
    uint32_t lastViewport = 0;    // 15 when a stage chooses the viewport

    using Ready = std::array<uint32_t, 4>;

    constexpr Ready Dwords() const {
        const uint32_t pointWidths = Bits<27, 17>(1) | Bits<16, 6>(2047);  // 0.125 to 255.875
        return {0x78120002, 0x00040000 | Bit<10>(statistics),
                0x40000001 | (clipping ? 0x94000000 : 0) | Bit<9>(positionsInPixels) | Bit<8>(nonPerspective),
                pointWidths | Bit<5>(firstSliceOnly) | Bits<3, 0>(lastViewport)};
    }

    // What depends on the bound shaders, in dwords that a rasterizer state has ready.
    static constexpr void FitShaders(Ready& ready, bool nonPerspective, bool firstSliceOnly, uint32_t lastViewport) {
        SetBits<8, 8>(ready[2], nonPerspective);
        SetBits<5, 5>(ready[3], firstSliceOnly);
        SetBits<3, 0>(ready[3], lastViewport);
    }
};
static_assert(Encodes(ClipState{}, 0x78120002, 0x00040000, 0x40000201, 0x0003FFE0));
inline constexpr ClipState kApplicationClip{
    .clipping = true, .statistics = true, .positionsInPixels = false, .lastViewport = 15};
static_assert(Encodes(kApplicationClip, 0x78120002, 0x00040400, 0xD4000001, 0x0003FFEF));

// 3DSTATE_SF
struct SetupState {
    bool viewportTransform = false;
    bool statistics = false;
    uint32_t lineWidth = 0;  // in 1/128 pixels

    using Ready = std::array<uint32_t, 4>;

    constexpr Ready Dwords() const {
        return {0x78130002, Bits<29, 12>(lineWidth) | Bit<10>(statistics) | Bit<1>(viewportTransform), 0x00020000,
                0x02004808};  // points of width 1 unless a shader says otherwise
    }
};
static_assert(Encodes(SetupState{true, true, 512}, 0x78130002, 0x00200402, 0x00020000, 0x02004808));
inline constexpr uint32_t kMultisampledLineWidth = 179;
inline constexpr uint32_t kAntialiasedLineWidth = 512;

// 3DSTATE_RASTER
enum class CullMode : uint8_t { None = 1, Front = 2, Back = 3 };
inline constexpr std::array<CullMode, 4> kCullMode = {
    // clang-format off
    CullMode::None,  // unused
    CullMode::None,
    CullMode::Front,
    CullMode::Back,
    // clang-format on
};

struct RasterState {
    bool depthClip = false;
    bool conservative = false;
    bool frontCounterClockwise = true;
    uint32_t forcedSamples = 0;
    CullMode cull = CullMode::None;
    bool multisample = false;
    bool depthOffset = false;  // all but internal passes, where the offset may still be 0
    bool wireframe = false;
    bool antialiasedLines = false;
    bool scissor = false;
    float offsetConstant = 0;
    float offsetScale = 0;
    float offsetClamp = 0;

    using Ready = std::array<uint32_t, 5>;

    constexpr Ready Dwords() const {
        const uint32_t samples = forcedSamples == 0 ? 0 : SampleCode(forcedSamples) + 1;
        return {0x78500003,
                Bit<26>(depthClip) | Bit<24>(conservative) | Bits<23, 22>(2) | Bit<21>(frontCounterClockwise) |
                    Bits<20, 18>(samples) | Bits<17, 16>(cull) | Bit<12>(multisample) |
                    Bits<9, 7>(depthOffset ? 7 : 0) | Bits<6, 5>(wireframe) | Bits<4, 3>(wireframe) |
                    Bit<2>(antialiasedLines) | Bit<1>(scissor) | Bit<0>(depthClip),
                FloatBits(offsetConstant), FloatBits(offsetScale), FloatBits(offsetClamp)};
    }
};
static_assert(Encodes(RasterState{}, 0x78500003, 0x00A10000, 0, 0, 0));
static_assert(RasterState{.frontCounterClockwise = false, .cull = CullMode::Back, .depthOffset = true}.Dwords()[1] ==
              0x00830380);

// 3DSTATE_MULTISAMPLE
struct MultisampleState {
    uint32_t samples = 1;

    constexpr std::array<uint32_t, 2> Dwords() const { return {0x780D0000, Bits<3, 1>(SampleCode(samples))}; }
};
static_assert(Encodes(MultisampleState{16}, 0x780D0000, 8) && Encodes(MultisampleState{3}, 0x780D0000, 0));

// 3DSTATE_SAMPLE_MASK
struct SampleMask {
    uint32_t mask = 0xFFFF;

    constexpr std::array<uint32_t, 2> Dwords() const { return {0x78180000, Bits<15, 0>(mask)}; }
};
static_assert(Encodes(SampleMask{}, 0x78180000, 0x0000FFFF));

// 3DSTATE_SAMPLE_PATTERN: where the samples lie in their pixel, for every count at once.
struct SamplePositions {
    std::array<uint32_t, 8> positions{};

    constexpr std::array<uint32_t, 9> Dwords() const {
        return {0x791C0007,   positions[0], positions[1], positions[2], positions[3],
                positions[4], positions[5], positions[6], positions[7]};
    }
};
inline constexpr SamplePositions kStandardPositions{
    {0xC75A7599, 0xB3DBAD36, 0x2C42816E, 0x10EFF408, 0xF1BF173D, 0x53D97B95, 0xAE2AE662, 0x008844CC}};
inline constexpr SamplePositions kCentrePositions{
    {0x88888888, 0x88888888, 0x88888888, 0x88888888, 0x88888888, 0x88888888, 0x88888888, 0x00888888}};

// 3DSTATE_DRAWING_RECTANGLE (Kin9): what internal passes may draw to. As it stands, everything.
struct DrawingRectangle {
    uint32_t right = 0x3FFF;
    uint32_t bottom = 0x3FFF;

    constexpr std::array<uint32_t, 4> Dwords() const { return {0x79000002, 0, bottom << 16 | right, 0}; }
};
static_assert(Encodes(DrawingRectangle{}, 0x79000002, 0, 0x3FFF3FFF, 0));

}  // namespace CORE
