// Codes of blending, and what the pixel stage knows of it.
#pragma once

#include "driver/core/hardware/commands/encoding.h"

namespace CORE {

enum class BlendFactor : uint8_t {
    One = 0x01,
    SourceColor = 0x02,
    SourceAlpha = 0x03,
    TargetAlpha = 0x04,
    TargetColor = 0x05,
    SourceAlphaSaturated = 0x06,
    ConstantColor = 0x07,
    ConstantAlpha = 0x08,
    Source1Color = 0x09,
    Source1Alpha = 0x0A,
    Zero = 0x11,
    InverseSourceColor = 0x12,
    InverseSourceAlpha = 0x13,
    InverseTargetAlpha = 0x14,
    InverseTargetColor = 0x15,
    InverseConstantColor = 0x17,
    InverseConstantAlpha = 0x18,
    InverseSource1Color = 0x19,
    InverseSource1Alpha = 0x1A,
};

// By the runtime's factors. For alpha the blend factor's alpha counts.
struct BlendFactorPair {
    BlendFactor color, alpha;
};
inline constexpr std::array<BlendFactorPair, 20> kBlendFactor = {{
    // clang-format off
    {BlendFactor::Zero, BlendFactor::Zero},  // unused
    {BlendFactor::Zero, BlendFactor::Zero},
    {BlendFactor::One, BlendFactor::One},
    {BlendFactor::SourceColor, BlendFactor::SourceColor},
    {BlendFactor::InverseSourceColor, BlendFactor::InverseSourceColor},
    {BlendFactor::SourceAlpha, BlendFactor::SourceAlpha},
    {BlendFactor::InverseSourceAlpha, BlendFactor::InverseSourceAlpha},
    {BlendFactor::TargetAlpha, BlendFactor::TargetAlpha},
    {BlendFactor::InverseTargetAlpha, BlendFactor::InverseTargetAlpha},
    {BlendFactor::TargetColor, BlendFactor::TargetColor},
    {BlendFactor::InverseTargetColor, BlendFactor::InverseTargetColor},
    {BlendFactor::SourceAlphaSaturated, BlendFactor::SourceAlphaSaturated},
    {BlendFactor::Zero, BlendFactor::Zero},  // unused
    {BlendFactor::Zero, BlendFactor::Zero},
    {BlendFactor::ConstantColor, BlendFactor::ConstantAlpha},
    {BlendFactor::InverseConstantColor, BlendFactor::InverseConstantAlpha},
    {BlendFactor::Source1Color, BlendFactor::Source1Color},
    {BlendFactor::InverseSource1Color, BlendFactor::InverseSource1Color},
    {BlendFactor::Source1Alpha, BlendFactor::Source1Alpha},
    {BlendFactor::InverseSource1Alpha, BlendFactor::InverseSource1Alpha},
    // clang-format on
}};

enum class BlendFunction : uint8_t { Add = 0, Subtract = 1, ReverseSubtract = 2, Min = 3, Max = 4 };

// By the runtime's operations.
inline constexpr std::array<BlendFunction, 6> kBlendFunction = {
    // clang-format off
    BlendFunction::Add,  // unused
    BlendFunction::Add,
    BlendFunction::Subtract,
    BlendFunction::ReverseSubtract,
    BlendFunction::Min,
    BlendFunction::Max,
    // clang-format on
};

// Truth tables of the runtime's logic operations.
inline constexpr std::array<uint8_t, 16> kLogicFunction = {
    // clang-format off
    0x0,  // clear
    0xF,  // set
    0xC,  // copy
    0x3,  // copy inverted
    0xA,  // no operation
    0x5,  // invert
    0x8,  // and
    0x7,  // nand
    0xE,  // or
    0x1,  // nor
    0x6,  // xor
    0x9,  // equivalence
    0x4,  // and reverse
    0x2,  // and inverted
    0xD,  // or reverse
    0xB,  // or inverted
    // clang-format on
};

// 3DSTATE_PS_BLEND: what the pixel stage must know of the first target's blending.
struct PixelStageBlend {
    bool alphaToCoverage = false;
    bool writableTarget = true;
    bool blend = false;
    BlendFactor sourceAlpha = BlendFactor::One;
    BlendFactor targetAlpha = BlendFactor::One;
    BlendFactor source = BlendFactor::One;
    BlendFactor target = BlendFactor::One;
    bool independentAlpha = true;

    using Ready = std::array<uint32_t, 2>;

    constexpr Ready Dwords() const {
        return {0x784D0000, Bit<31>(alphaToCoverage) | Bit<30>(writableTarget) | Bit<29>(blend) |
                                Bits<28, 24>(sourceAlpha) | Bits<23, 19>(targetAlpha) | Bits<18, 14>(source) |
                                Bits<13, 9>(target) | Bit<7>(independentAlpha)};
    }

    // What depends on the bound shader and targets, in dwords that a blend state has ready.
    static constexpr void SetWritableTarget(Ready& ready, bool writable) { SetBits<30, 30>(ready[1], writable); }
};
static_assert(Encodes(PixelStageBlend{}, 0x784D0000, 0x41084280));

}  // namespace CORE
