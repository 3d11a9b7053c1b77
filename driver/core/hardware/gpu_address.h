// An address that the GPU sees; 48 bits count.
#pragma once

#include "driver/core/family.h"

namespace CORE {

using GpuAddress = uint64_t;

inline constexpr uint32_t kPage = 4096;  // of both the GPU's memory and the CPU's

// Where commands count from when they name kernels or scratch memory: each range holds nothing else and is 4 GiB large.
inline constexpr GpuAddress kInstructionBase = 0x1'0000'0000;
inline constexpr GpuAddress kGeneralStateBase = 0x2'0000'0000;

}  // namespace CORE
