// BLEND_STATE and COLOR_CALC_STATE: how colours meet the render targets.
#pragma once

#include "driver/core/hardware/commands/blending.h"

namespace CORE {

// Packs the blend settings of eight render targets, and apart from them the blend factor, into the
// dwords that the GPU reads. BlendRecord calls Dwords on each BlendTarget, which holds one
// equation for colour and one for alpha, and lays the pairs behind a header dword. The packed
// array can then be patched in place for one target, without packing the rest again.
struct BlendEquation {
    BlendFactor source = BlendFactor::One;
    BlendFactor target = BlendFactor::One;
    BlendFunction function = BlendFunction::Add;

    friend bool operator==(const BlendEquation&, const BlendEquation&) = default;
};

struct BlendTarget {
    bool blend = false;
    BlendEquation color{};
    BlendEquation alpha{};
    uint32_t writeMask = 0xF;  // red 1, green 2, blue 4, alpha 8
    bool logicOperation = false;
    uint32_t logicFunction = 0;  // kLogicFunction
    bool clampBefore = true;     // to the target's range
    bool clampAfter = true;

    constexpr std::array<uint32_t, 2> Dwords() const {
        // The low bits of the first dword switch channels off, so the mask goes in inverted. Red
        // lands in bit 2 and blue in bit 0, the reverse of their order in the mask.
        return {Bit<31>(blend) | Bits<30, 26>(color.source) | Bits<25, 21>(color.target) |
                    Bits<20, 18>(color.function) | Bits<17, 13>(alpha.source) | Bits<12, 8>(alpha.target) |
                    Bits<7, 5>(alpha.function) | Bit<3>(!(writeMask & 8)) | Bit<2>(!(writeMask & 1)) |
                    Bit<1>(!(writeMask & 2)) | Bit<0>(!(writeMask & 4)),
                Bit<31>(logicOperation) | Bits<30, 27>(logicFunction) | Bits<3, 2>(2) | Bit<1>(clampBefore) |
                    Bit<0>(clampAfter)};
    }
};
static_assert(Encodes(BlendTarget{}, 0x04202100, 0x0000000B));
// Red alone is written: the bits for alpha, green and blue are set, 8 + 2 + 1 = 0xB.
static_assert(BlendTarget{.writeMask = 0x1}.Dwords()[0] == 0x0420210B);

struct BlendRecord {
    bool alphaToCoverage = false;
    bool independentAlpha = true;
    std::array<BlendTarget, 8> targets{};

    using Ready = std::array<uint32_t, 17>;

    constexpr Ready Dwords() const {
        Ready dwords = {Bit<31>(alphaToCoverage) | Bit<30>(independentAlpha)};
        for (uint32_t i = 0; i < targets.size(); ++i) {
            const auto target = targets[i].Dwords();
            // Target 7 fills dwords 15 and 16, the last ones. DontClampBefore relies on this same
            // layout.
            dwords[1 + 2 * i] = target[0];
            dwords[2 + 2 * i] = target[1];
        }
        return dwords;
    }

    // Some adapters can't do it for every format of the target.
    static constexpr void DontClampBefore(Ready& ready, uint32_t target) { SetBits<1, 1>(ready[2 + 2 * target], 0); }
};

struct ColorCalcRecord {
    std::array<float, 4> blendFactor{};

    constexpr std::array<uint32_t, 6> Dwords() const {
        return {0,
                0x7F,
                FloatBits(blendFactor[0]),
                FloatBits(blendFactor[1]),
                FloatBits(blendFactor[2]),
                FloatBits(blendFactor[3])};
    }
};

}  // namespace CORE
