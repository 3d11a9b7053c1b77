// The pixel kernels of internal passes: binaries of the driver's own. Each family has a file with its set.
#pragma once

#include "driver/core/hardware/commands/encoding.h"
#include "kernel_driver/builtin_kernels.h"

#include <span>

namespace CORE {

enum class KernelId : uint8_t { ClearTarget, Count };

// Stands in for a binary of this size: the GPU here goes by the number.
template <KernelNumber kNumber, uint32_t kBytes>
inline constexpr std::array<uint32_t, kBytes / 4> kCode = {static_cast<uint32_t>(kNumber)};

struct KernelBinary {
    std::span<const uint32_t> code;  // empty: not built for so many pixels
    uint32_t grfStart = 0;           // the register where its constants and attributes begin
};

struct BuiltinKernel {
    KernelId id;
    std::array<KernelBinary, 3> binaries;  // for 8, 16 and 32 pixels at a time

    const KernelBinary& For(Simd simd) const { return binaries[static_cast<uint32_t>(simd)]; }
};

extern const BuiltinKernel kClearTargetKernel;  // writes attribute 1 of the vertices

// Where a device has them in its instruction heap; 0 until they are first used.
using KernelOffsets = std::array<uint32_t, static_cast<size_t>(KernelId::Count)>;

}  // namespace CORE
