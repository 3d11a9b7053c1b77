/*
 * Does on the host what built-in compute kernels would do on the shader cores, and finds them by
 * the number at the kernel's address. The one in the table turns records of indirect draw
 * arguments into primitive commands in GPU memory.
 */
#include "host/gpu/passes/compute_kernels.h"

#include "host/gpu/passes/kernels.h"
#include "kernel_driver/builtin_kernels.h"

#include <algorithm>

namespace host {
namespace {

// Writes one primitive for each record of indirect arguments, and a batch end after the last.
void RunIndirectDraw(GpuContext& gpu, ThreadGroups groups, ConstantData constants) {
    if (constants.size < sizeof(IndirectDrawArguments)) throw Refusal{"the kernel's constant data is too short", 2};
    const auto arguments = gpu.Load<IndirectDrawArguments>(constants.address, 3);
    const uint32_t wanted = arguments.countFromBuffer
                                ? std::min(gpu.Load<uint32_t>(arguments.count), arguments.drawCount)
                                : arguments.drawCount;
    // Multiplied in 64 bits, so that a large group count can't wrap and refuse draws that fit.
    if (wanted > uint64_t{groups.x} * kIndirectDrawsPerGroup) throw Refusal{"too few thread groups for the draws", 7};

    constexpr uint32_t kLongestPrimitive = 10, kLongestRecord = 5;
    const uint32_t dwords = AnnouncedLength(arguments.primitiveHeader);
    const uint32_t recordSize = arguments.recordDwords * 4;
    // These limits keep both copies below inside their arrays of 5 and 10 dwords.
    if (dwords > kLongestPrimitive || arguments.recordDwords > kLongestRecord)
        throw Refusal{"the kernel's constant data describes no primitive", 3};
    uint64_t output = arguments.output;
    for (uint32_t draw = 0; draw < wanted; ++draw, output += dwords * 4) {
        std::array<uint32_t, kLongestRecord> record{};
        const uint64_t from = arguments.arguments + uint64_t{draw} * arguments.stride;
        std::memcpy(record.data(), gpu.At(from, recordSize).data(), recordSize);
        const auto [vertices, instances, start, third, fourth] = record;
        // An indexed record has the base vertex in its fourth dword and the start instance in its
        // fifth. One without indices has the start instance in the fourth; if it ends there, the
        // fifth stays zero.
        const uint32_t startInstance = arguments.indexed ? fourth : third;
        const uint32_t baseVertex = arguments.indexed ? third : 0;
        const std::array<uint32_t, kLongestPrimitive> primitive = {
            arguments.primitiveHeader, arguments.indexed << 8, vertices, start, instances, startInstance, baseVertex};
        std::memcpy(gpu.At(output, dwords * 4).data(), primitive.data(), dwords * 4);
    }
    // Three primitives of 7 dwords move the output by 84 bytes, and the end goes there. Without
    // draws it goes to the very start.
    gpu.Store(output, kBatchEnd);
}

constexpr ComputeKernel kComputeKernels[] = {
    {KernelNumber::IndirectDraw, RunIndirectDraw},
};

}  // namespace

const ComputeKernel* FindComputeKernel(const GpuContext& gpu, uint64_t address) {
    return FindKernel(gpu, address, kComputeKernels);
}

}  // namespace host
