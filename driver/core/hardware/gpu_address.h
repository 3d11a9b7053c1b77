// An address that the GPU sees; 48 bits count.
#pragma once

#include "driver/core/family.h"

namespace CORE {

using GpuAddress = uint64_t;

inline constexpr uint32_t kPage = 4096;  // of both the GPU's memory and the CPU's

// Where commands count from when they name kernels or scratch memory: each range holds nothing else and is 4 GiB large.
inline constexpr GpuAddress kInstructionBase = 0x1'0000'0000;
inline constexpr GpuAddress kGeneralStateBase = 0x2'0000'0000;

// Where other memory lies. A page table holds pages of one size, so they lie apart.
struct AddressRange {
    GpuAddress minimum;
    GpuAddress maximum;
    GpuAddress base = 0;  // what commands count from
};
inline constexpr AddressRange kLargePages{0x4'0000'0000, 0x4000'0000'0000};  // of 64 KiB and more
inline constexpr AddressRange kSmallPages{0x4000'0000'0000, 0x7F00'0000'0000};

}  // namespace CORE
