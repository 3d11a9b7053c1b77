// INTERFACE_DESCRIPTOR_DATA: what a dispatch runs, with its bindings.
#pragma once

#include "driver/core/hardware/commands/bindings.h"

namespace CORE {

struct InterfaceDescriptor {
    GpuAddress kernel = 0;        // relative to the instruction base, a multiple of 64
    bool alternateFloat = false;  // kSingleProgramFlow of the compiler's code, as the next one
    bool singleProgramFlow = false;
    bool noPreemption = false;  // Kin11
    uint32_t samplers = 0;      // offset of the table in the dynamic-state heap, a multiple of 32
    uint32_t bindingTable = 0;  // offset in the surface-state heap
    uint32_t constantReadLength = 0;
    uint32_t constantReadOffset = 0;
    uint32_t crossThreadConstants = 0;
    uint32_t threadsPerGroup = 1;
    bool barrier = false;
    uint32_t roundingMode = 0;
    uint32_t sharedMemory = 0;  // SharedMemoryCode

    constexpr std::array<uint32_t, 8> Dwords() const {
        return {
            LowHalf(kernel),
            HighHalf(kernel),
            Bit<20>(kFamily == Family::Kin11 && noPreemption) | Bit<18>(singleProgramFlow) | Bit<16>(alternateFloat),
            samplers & ~0x1Fu,
            TablePointer(bindingTable) & 0xFFE0,
            Bits<31, 16>(constantReadLength) | Bits<15, 0>(constantReadOffset),
            Bits<23, 22>(roundingMode) | Bit<21>(barrier) | Bits<20, 16>(sharedMemory) | Bits<9, 0>(threadsPerGroup),
            Bits<7, 0>(crossThreadConstants)};
    }
};

// 1 for 1 KiB, one more for each doubling.
constexpr uint32_t SharedMemoryCode(uint32_t bytes) {
    return bytes == 0 ? 0 : ScratchCode(bytes) + 1;
}
static_assert(SharedMemoryCode(1024) == 1 && SharedMemoryCode(65536) == 7);

}  // namespace CORE
