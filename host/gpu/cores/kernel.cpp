/*
 * Copies a kernel's header, code, literals and phases out of GPU memory and refuses it when a
 * size, register or jump target doesn't fit. LoadKernel reads the header first, compares its
 * counts with the length it announces, copies the parts and then checks each instruction and
 * phase. The checks look at the copies, so later writes to GPU memory can't undo them.
 */
#include "host/gpu/cores/kernel.h"

namespace host {
namespace {

using isa::File;

// Leaves the range to the caller: LoadKernel compares the sizes before it copies. With a count of
// zero, the position may be the span's very end, where indexing isn't allowed, so nothing is
// touched.
template <class Part>
std::vector<Part> CopyOf(std::span<const std::byte> bytes, size_t at, uint32_t count) {
    std::vector<Part> parts(count);
    if (count) std::memcpy(parts.data(), &bytes[at], count * sizeof(Part));
    return parts;
}

void CheckIndex(const Kernel& kernel, const isa::Index& index) {
    if (index.IsRelative() && index.Register() >= kernel.header.temporaries)
        throw Refusal{"a kernel's index adds a register that it doesn't have"};
}

// With 4 temporaries, base 3 passes and base 4 is refused. What a relative index adds is known
// only when the kernel runs, so just the fixed part is compared here.
void CheckOperand(const Kernel& kernel, const isa::Operand& operand) {
    if (operand.file >= File::Count) throw Refusal{"a kernel names a register file that is none"};
    CheckIndex(kernel, operand.index);
    CheckIndex(kernel, operand.second);
    const bool isThere = operand.file != File::Temporary || operand.index.base < kernel.header.temporaries;
    if (!isThere) throw Refusal{"a kernel uses more temporary registers than it announces"};
}

void CheckInstruction(const Kernel& kernel, const isa::Instruction& instruction) {
    if (instruction.op >= isa::Op::Count || instruction.type >= isa::Type::Count)
        throw Refusal{"a kernel holds an instruction that is none"};
    for (const auto& operand : instruction.to) CheckOperand(kernel, operand);
    for (const auto& operand : instruction.from) CheckOperand(kernel, operand);
    CheckIndex(kernel, instruction.surface.entry);
    CheckIndex(kernel, instruction.sampler);
    // Targets count instructions, so the code has to be copied before this runs: of 10
    // instructions, 9 is the last valid target.
    const bool jumps = instruction.op == isa::Op::Jump || instruction.op == isa::Op::Call;
    if (jumps && instruction.target >= kernel.code.size()) throw Refusal{"a kernel jumps behind its end"};
}

}  // namespace

bool IsApplicationKernel(const GpuContext& gpu, uint64_t address) {
    return gpu.Load<uint32_t>(address) == isa::kMagic;
}

Kernel LoadKernel(const GpuContext& gpu, uint64_t address, isa::Stage stage) {
    if (!IsApplicationKernel(gpu, address)) throw Refusal{"no kernel begins at " + Hex(address)};
    Kernel kernel{.header = gpu.Load<isa::KernelHeader>(address)};
    const isa::KernelHeader& header = kernel.header;
    if (header.stage != stage) throw Refusal{"the kernel at " + Hex(address) + " belongs to another stage"};
    constexpr uint32_t kMostBytes = 1 << 28;  // below this, no size overflows
    const uint64_t codeBytes = uint64_t{header.instructions} * sizeof(isa::Instruction);
    const uint64_t restBytes = uint64_t{header.literals} * sizeof(isa::Literal) + uint64_t{header.phases} * 8;
    // The order counts: Size() is asked only once the limit holds. A kernel without instructions
    // is refused too.
    if (!header.instructions || codeBytes + restBytes > kMostBytes || header.Size() > header.bytes)
        throw Refusal{"the kernel at " + Hex(address) + " is longer than it says"};

    const std::span<const std::byte> bytes = gpu.At(address, header.bytes);
    kernel.code = CopyOf<isa::Instruction>(bytes, sizeof header, header.instructions);
    kernel.literals = CopyOf<isa::Literal>(bytes, header.LiteralsAt(), header.literals);
    kernel.phases = CopyOf<isa::Phase>(bytes, header.PhasesAt(), header.phases);
    for (const isa::Instruction& instruction : kernel.code) CheckInstruction(kernel, instruction);
    for (const isa::Phase& phase : kernel.phases)
        if (phase.start >= header.instructions) throw Refusal{"a phase begins behind its kernel's end"};
    return kernel;
}

}  // namespace host
