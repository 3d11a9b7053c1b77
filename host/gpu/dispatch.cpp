// Compute work: the kernels that the GPU knows by their number.
#include "host/gpu/commands/execute.h"
#include "host/gpu/commands/state_codes.h"
#include "host/gpu/context.h"
#include "host/gpu/passes/kernels.h"
#include "kernel_driver/builtin_kernels.h"

#include <algorithm>

namespace host {
namespace {

struct Groups {
    uint32_t x, y, z;
};

// Where its constant data lies, and how much there is.
struct ConstantData {
    uint64_t address;
    uint32_t size;
};

// Writes one primitive for each record of indirect arguments, and a batch end after the last.
void RunIndirectDraw(GpuContext& gpu, Groups groups, ConstantData constants) {
    if (constants.size < sizeof(IndirectDrawArguments)) throw Refusal{"the kernel's constant data is too short", 2};
    const auto arguments = gpu.Load<IndirectDrawArguments>(constants.address, 3);
    // With a count in a buffer, drawCount is the upper limit: a buffer that says 100 and a
    // drawCount of 64 give 64 draws.
    const uint32_t wanted = arguments.countFromBuffer
                                ? std::min(gpu.Load<uint32_t>(arguments.count), arguments.drawCount)
                                : arguments.drawCount;
    // Multiplied in 64 bits, so that a large group count can't wrap to a small product. Only x
    // counts; y and z play no part.
    if (wanted > uint64_t{groups.x} * kIndirectDrawsPerGroup) throw Refusal{"too few thread groups for the draws", 7};

    constexpr uint32_t kLongestPrimitive = 10, kLongestRecord = 5;
    const uint32_t dwords = AnnouncedLength(arguments.primitiveHeader);
    const uint32_t recordSize = arguments.recordDwords * 4;
    // Both limits are the sizes of the arrays below, so this has to come before the loop copies
    // into one and out of the other.
    if (dwords > kLongestPrimitive || arguments.recordDwords > kLongestRecord)
        throw Refusal{"the kernel's constant data describes no primitive", 3};
    uint64_t output = arguments.output;
    for (uint32_t draw = 0; draw < wanted; ++draw, output += dwords * 4) {
        // Cleared for each draw, so that what a shorter record lacks is zero instead of a value
        // from the draw before.
        std::array<uint32_t, kLongestRecord> record{};
        const uint64_t from = arguments.arguments + uint64_t{draw} * arguments.stride;
        std::memcpy(record.data(), gpu.At(from, recordSize).data(), recordSize);
        const auto [vertices, instances, start, third, fourth] = record;
        // Indexed records have the base vertex in fourth place, which moves the first instance to
        // the fifth. In others the first instance is the fourth and the base vertex is zero.
        const uint32_t startInstance = arguments.indexed ? fourth : third;
        const uint32_t baseVertex = arguments.indexed ? third : 0;
        const std::array<uint32_t, kLongestPrimitive> primitive = {
            arguments.primitiveHeader, arguments.indexed << 8, vertices, start, instances, startInstance, baseVertex};
        std::memcpy(gpu.At(output, dwords * 4).data(), primitive.data(), dwords * 4);
    }
    // By now the output is behind the last primitive. Without any draws it is still at the start,
    // so the batch ends there at once.
    gpu.Store(output, kBatchEnd);
}

struct ComputeKernel {
    KernelNumber number;
    void (*run)(GpuContext&, Groups, ConstantData);
};

// A new kernel needs a row here with its number and its function, or Dispatch can't find it.
constexpr ComputeKernel kKernels[] = {
    {KernelNumber::IndirectDraw, RunIndirectDraw},
};

}  // namespace

// Skips the work when the predicate forbids it or a group count is zero. Otherwise it follows the
// command to its interface descriptor, from there to the kernel's address, and runs the function
// that stands for that kernel.
void Dispatch(GpuContext& gpu, CommandDwords command) {
    if (Bits(command[0], 8, 8) && !gpu.Predicate()) return;
    const bool indirect = Bits(command[0], 10, 10);
    const Registers& registers = gpu.registers;
    const Groups groups =
        indirect ? Groups{registers.Get(reg::kGroupsX), registers.Get(reg::kGroupsY), registers.Get(reg::kGroupsZ)}
                 : Groups{command[7], command[10], command[12]};
    if (!groups.x || !groups.y || !groups.z) return;

    constexpr uint32_t kDescriptorSize = 32;
    const CommandDwords load = gpu.Remembered(code::kDescriptorLoad);
    const uint32_t place = Bits(command[1], 5, 0) * kDescriptorSize;
    // Descriptor 2 begins at byte 64; if just 64 bytes were loaded, only 0 and 1 exist and 2 is
    // refused.
    if (place >= Bits(load[2], 16, 0)) throw Refusal{"no interface descriptor was loaded there", 1};
    const auto descriptor = gpu.Load<std::array<uint32_t, 8>>(gpu.dynamicState + load[3] + place, 1);

    // The low six bits are not part of the address, so kernels begin at multiples of 64 bytes from
    // the instruction base.
    const uint64_t address = gpu.instructions + (descriptor[0] & ~0x3Fu);
    // When FindKernel returns null, the dispatch ends here without running anything.
    if (const auto* kernel = FindKernel(gpu, address, kKernels))
        kernel->run(gpu, groups, {gpu.dynamicState + command[3], Bits(command[2], 16, 0)});
}

}  // namespace host
