// Commands that point to a record in the dynamic-state heap.
#pragma once

#include "driver/core/hardware/commands/encoding.h"

namespace CORE {

template <uint32_t Header, uint32_t Flags = 0>
struct StatePointer {
    uint32_t offset = 0;

    constexpr std::array<uint32_t, 2> Dwords() const { return {Header, offset | Flags}; }
};

using ColorCalcPointer = StatePointer<0x780E0000, 1>;    // 3DSTATE_CC_STATE_POINTERS
using ScissorPointer = StatePointer<0x780F0000>;         // 3DSTATE_SCISSOR_STATE_POINTERS
using SfClipViewportPointer = StatePointer<0x78210000>;  // 3DSTATE_VIEWPORT_STATE_POINTERS_SF_CLIP
using CcViewportPointer = StatePointer<0x78230000>;      // 3DSTATE_VIEWPORT_STATE_POINTERS_CC
using BlendPointer = StatePointer<0x78240000, 1>;        // 3DSTATE_BLEND_STATE_POINTERS
static_assert(Encodes(BlendPointer{0x1240}, 0x78240000, 0x1241));

// Kin11 writes it, empty, after the CC viewport on devices that ask for it.
struct ExtraState {
    constexpr std::array<uint32_t, 6> Dwords() const { return {0x786C0004}; }
};

}  // namespace CORE
