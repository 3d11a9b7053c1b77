/*
 * Runs or prints a batch by handing ReadBatch a callback that gets its commands one after another.
 * Running checks a command against the selected pipeline, then its addresses, before it executes
 * on the GpuContext, whose registers and state stay for the next batch. Printing follows the same
 * jumps but executes nothing. A BatchFault ends either walk: Run returns it, Print adds it to the
 * text.
 */
#include "host/gpu/gpu.h"

#include "host/gpu/commands/batch.h"
#include "host/gpu/commands/print.h"

#include <utility>

namespace host {
namespace {

constexpr uint16_t kBatchStart = 0x1880;
constexpr uint16_t kSetPredicate = 0x0080;

uint64_t JumpTarget(CommandDwords command, bool secondLevel) {
    constexpr uint32_t kSecondLevel = 1 << 22, kPerProcess = 1 << 8;
    if (secondLevel) throw Refusal{"a second-level batch starts no other"};
    if (!(command[0] & kSecondLevel)) throw Refusal{"without bit 22 the GPU never comes back from the jump"};
    if (!(command[0] & kPerProcess)) throw Refusal{"without bit 8 the address is not the process's"};
    return AddressIn(command, 1, 2);
}

void CheckPipeline(const GpuContext& gpu, const Command& command) {
    if (command.pipeline == Pipeline::Any || (command.pipeline == Pipeline::Compute) == gpu.onCompute) return;
    throw Refusal{std::string("stands on the ") + (gpu.onCompute ? "compute" : "3D") +
                  " pipeline; PIPELINE_SELECT comes first"};
}

void CheckAddresses(const GpuContext& gpu, const Command& command, CommandDwords dwords) {
    for (const Field& field : command.fields) {
        if (field.show != Show::Address) continue;
        // Zero counts as no address. For others one byte is asked for, so this says nothing about
        // the length that the command will touch.
        if (const uint64_t address = field.Value(dwords)) gpu.At(address, 1, field.dword);
    }
}

void RunBatch(GpuContext& gpu, uint64_t address, uint32_t length, bool secondLevel) {
    ++gpu.statistics.batches;
    ReadBatch(gpu.memory, gpu.core, address, length, [&](const Command& command, CommandDwords dwords, uint32_t) {
        ++gpu.statistics.commands;
        ++gpu.clock;
        gpu.statistics.bytes += dwords.size_bytes();
        CheckPipeline(gpu, command);
        CheckAddresses(gpu, command, dwords);
        // Has to stand before the predicate's return below: with a false predicate that would skip
        // the batch end, and this check with it.
        if (dwords[0] == kBatchEnd && !secondLevel && gpu.obeysPredicate)
            throw Refusal{"the commands of the next batch would obey the predicate as well"};
        // The command that sets the predicate gets through even while it is false, or the batch
        // could not leave the skipped stretch.
        if (gpu.obeysPredicate && !gpu.Predicate() && command.code != kSetPredicate) return;
        // The first-level walk goes on behind the jump once the recursion returns. JumpTarget
        // refuses a jump from the second level, so the depth stays at two.
        if (command.code == kBatchStart)
            return RunBatch(gpu, JumpTarget(dwords, secondLevel), kToEndOfAllocation, true);
        command.execute(gpu, dwords);
    });
}

void PrintBatch(GpuMemory& memory, Core core, uint64_t address, uint32_t length, bool secondLevel, std::string& text) {
    const std::string indent = secondLevel ? "    " : "";
    ReadBatch(memory, core, address, length, [&](const Command& command, CommandDwords dwords, uint32_t offset) {
        // Added before the jump is checked, so a refused jump still shows in the text.
        text += indent + Hex(address + offset) + "  " + TextOf(command, dwords, core) + "\n";
        if (command.code == kBatchStart)
            PrintBatch(memory, core, JumpTarget(dwords, secondLevel), kToEndOfAllocation, true, text);
    });
}

bool IsWide(const GpuContext& gpu, uint32_t offset) {
    const RegisterInfo* info = FindRegister(offset, gpu.core);
    return info && info->dwords > 1;
}

}  // namespace

std::string BatchFault::Text() const {
    return "GPU address " + Hex(address) + " (batch + " + Hex(offset) + "), dword " + Hex(dword) + ": " + what;
}

Gpu::Gpu(Family family, GpuMemory& memory) : context_(std::make_unique<GpuContext>(family, memory)) {}
// Stands here because unique_ptr needs the complete GpuContext to delete it, and the header just
// declares that type.
Gpu::~Gpu() = default;

std::optional<BatchFault> Gpu::Run(uint64_t address, uint32_t length) {
    context_->renderCache = {};  // the kernel driver flushes between batches
    try {
        RunBatch(*context_, address, length, false);
    } catch (BatchFault& fault) {
        return std::move(fault);
    }
    return std::nullopt;
}

std::string Gpu::Print(uint64_t address, uint32_t length) const {
    std::string text;
    try {
        PrintBatch(context_->memory, context_->core, address, length, false, text);
    } catch (const BatchFault& fault) {
        text += fault.Text() + "\n";
    }
    return text;
}

uint64_t Gpu::Register(uint32_t offset) const {
    return IsWide(*context_, offset) ? context_->registers.GetWide(offset) : context_->registers.Get(offset);
}

void Gpu::SetRegister(uint32_t offset, uint64_t value) {
    context_->registers.Set(offset, static_cast<uint32_t>(value));
    // 0x100000002 puts 2 at the offset and 1 at offset + 4. A register of 32 bits, or one that
    // FindRegister doesn't know, takes the low half alone.
    if (IsWide(*context_, offset)) context_->registers.Set(offset + 4, static_cast<uint32_t>(value >> 32));
}

const BatchStatistics& Gpu::Statistics() const {
    return context_->statistics;
}

}  // namespace host
