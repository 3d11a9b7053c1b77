// The pixel kernels of internal passes: binaries of the driver's own. Both families have the same set.
#pragma once

#include "driver/core/passes/pass_commands.h"
#include "driver/core/passes/pass_in_force.h"
#include "kernel_driver/builtin_kernels.h"

#include <span>

namespace CORE {

struct KernelBinary {
    std::span<const uint32_t> code;  // empty: not built for so many pixels
    uint32_t grfStart = 0;           // the register where its constants and attributes begin
};

struct BuiltinKernel {
    KernelNumber number;
    std::array<KernelBinary, 3> binaries;  // for 8, 16 and 32 pixels at a time
    const PassCommands& commands;          // that bring it what it reads

    const KernelBinary& For(Simd simd) const { return binaries[static_cast<uint32_t>(simd)]; }
    uint32_t& OffsetIn(KernelOffsets& device, Simd simd) const {
        return device.offsets[static_cast<uint32_t>(number) % KernelOffsets::kKernels][static_cast<uint32_t>(simd)];
    }
};

// What each does stands beside its number.
extern const BuiltinKernel kClearTargetKernel;
extern const BuiltinKernel kWriteDepthStencilKernel;
extern const BuiltinKernel kCopyTexelsKernel;
extern const BuiltinKernel kCopySamplesKernel;
extern const BuiltinKernel kJoinDepthStencilKernel;
extern const BuiltinKernel kJoinSamplesKernel;
extern const BuiltinKernel kReduceTexelsKernel;
extern const BuiltinKernel kReduceSlicesKernel;
extern const BuiltinKernel kCompareTexelsKernel;
extern const BuiltinKernel kSeparateChannelsKernel;
extern const BuiltinKernel kReadTileSamplesKernel;
extern const BuiltinKernel kWriteTileSamplesKernel;
extern const std::array<BuiltinKernel, 12> kResolveKernels;

// --- for the files of the families -----------------------------------------------------------------------------------

// Stands in for a binary of this size: the GPU here goes by the number.
template <KernelNumber kNumber, uint32_t kBytes>
inline constexpr std::array<uint32_t, kBytes / 4> kCode = {{static_cast<uint32_t>(kNumber)}};
template <KernelNumber kNumber>
inline constexpr std::array<uint32_t, 0> kCode<kNumber, 0>{};

// By the bytes of its binaries for 8, 16 and 32 pixels; 0 where there is none.
template <KernelNumber kNumber, uint32_t k8, uint32_t k16, uint32_t k32 = 0>
constexpr BuiltinKernel KernelOf(const PassCommands& commands) {
    static_assert(static_cast<uint32_t>(kNumber) % 0x100 < KernelOffsets::kKernels);
    return {kNumber, {{{kCode<kNumber, k8>, 4}, {kCode<kNumber, k16>, 6}, {kCode<kNumber, k32>, 11}}}, commands};
}

}  // namespace CORE
