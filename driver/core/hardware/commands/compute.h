// Compute work on the GPGPU pipeline.
#pragma once

#include "driver/core/hardware/commands/encoding.h"

namespace CORE {

// MEDIA_VFE_STATE: thread set-up of a compute shader. As it stands it is the dummy state of pipeline switches.
struct MediaVfeState {
    GpuAddress scratch = 0;     // relative to the general-state base
    uint32_t scratchBytes = 0;  // per thread
    uint32_t lastThread = 0;    // threads that may run at once, less one on Kin11
    uint32_t urbEntries = 1;
    uint32_t urbEntrySize = 0;
    bool resetGatewayTimer = false;  // Kin9
    uint32_t sliceDisable = 0;       // Kin9: 0, 1 above 64 MiB of scratch, 3 above 128 MiB

    constexpr std::array<uint32_t, 9> Dwords() const {
        return {0x70000007,
                (LowHalf(scratch) & ~0x3FFu) | Bits<3, 0>(ScratchCode(scratchBytes)),
                HighHalf(scratch),
                Bits<31, 16>(lastThread) | Bits<15, 8>(urbEntries) | FamilyBit(),
                ByFamily(Bits<1, 0>(sliceDisable), 0u),
                Bits<31, 16>(urbEntrySize) | 0x1DF,
                0,
                0,
                0};
    }

private:
    constexpr uint32_t FamilyBit() const { return kFamily == Family::Kin9 ? Bit<7>(resetGatewayTimer) : Bit<2>(true); }
};
static_assert(Encodes(MediaVfeState{}, 0x70000007, 0, 0, ByFamily(0x100, 0x104), 0, 0x1DF, 0, 0, 0));

// MEDIA_INTERFACE_DESCRIPTOR_LOAD: points to an INTERFACE_DESCRIPTOR_DATA in the dynamic-state heap.
struct MediaInterfaceDescriptorLoad {
    uint32_t size = 32;
    uint32_t offset = 0;  // a multiple of 64

    constexpr std::array<uint32_t, 4> Dwords() const { return {0x70020002, 0, Bits<16, 0>(size), offset}; }
};

// MEDIA_STATE_FLUSH
struct MediaStateFlush {
    bool onGpgpu = false;  // at the start of a batch and after a new dynamic-state window

    constexpr std::array<uint32_t, 2> Dwords() const { return {0x70040000, Bit<7>(onGpgpu)}; }
};

// GPGPU_WALKER: dispatches thread groups.
struct GpgpuWalker {
    Simd simd = Simd::k8;
    uint32_t lanesPerGroup = 8;
    std::array<uint32_t, 3> groups{};
    bool groupsFromRegisters = false;  // Register::DispatchX to DispatchZ; `groups` stays 0
    bool predicated = false;
    uint32_t interfaceDescriptor = 0;
    uint32_t constantsSize = 0;
    uint32_t constantsOffset = 0;  // in the dynamic-state heap, a multiple of 64

    constexpr std::array<uint32_t, 15> Dwords() const {
        const uint32_t lanes = LanesOf(simd);
        const uint32_t lanesOfLast = lanesPerGroup % lanes ? lanesPerGroup % lanes : lanes;
        return {0x7105000D | Bit<10>(groupsFromRegisters) | Bit<8>(predicated),
                Bits<5, 0>(interfaceDescriptor),
                Bits<16, 0>(constantsSize),
                constantsOffset,
                Bits<31, 30>(simd) | Bits<13, 8>((lanesPerGroup + lanes - 1) / lanes - 1),
                0,
                0,
                groups[0],
                0,
                0,
                groups[1],
                0,
                groups[2],
                ~0u,
                ~0u >> (32 - lanesOfLast)};
    }
};
static_assert(Encodes(GpgpuWalker{Simd::k16, 100, {3, 4, 5}}, 0x7105000D, 0, 0, 0, 0x40000600, 0, 0, 3, 0, 0, 4, 0, 5,
                      0xFFFFFFFF, 0x0000000F));
static_assert(GpgpuWalker{Simd::k16, 64}.Dwords()[14] == 0xFFFF);

}  // namespace CORE
