/*
 * Holds back a draw whose commands give a stage too little memory: what the kernel needs is
 * compared with what the command's bits grant, and a shortfall throws a Refusal that names both
 * numbers.
 */
#include "host/gpu/pipeline/stage_memory.h"

#include "host/gpu/commands/state_codes.h"

namespace host {

void CheckVertexSpace(const GpuContext& gpu, isa::Stage stage, uint32_t slots) {
    constexpr uint32_t kSlotsOfUnit = 4;
    const uint16_t code = stage == isa::Stage::Vertex   ? code::kVertexSpaceVs
                          : stage == isa::Stage::Hull   ? code::kVertexSpaceHs
                          : stage == isa::Stage::Domain ? code::kVertexSpaceDs
                                                        : code::kVertexSpaceGs;
    const CommandDwords share = gpu.Remembered(code);
    // The field holds the entry size less one, in units of four slots: 2 means (2 + 1) * 4 = 12
    // slots, enough for 12 but not for 13.
    const uint32_t entrySlots = (Bits(share[1], 24, 16) + 1) * kSlotsOfUnit;
    if (!Bits(share[1], 15, 0) || entrySlots < slots)
        throw Refusal{std::string(FindCommand(code << 16)->name) + " gives entries of " + std::to_string(entrySlots) +
                      " slots where the kernel writes " + std::to_string(slots)};
}

void CheckScratch(const GpuContext& gpu, const Kernel& kernel, CommandDwords command, uint32_t at) {
    const uint32_t needed = kernel.header.scratchBytes;
    if (!needed) return;
    // The field is a power of two above 1024 bytes: 3 gives 1024 << 3 = 8192 bytes a thread.
    const uint32_t given = 1024u << Bits(command[at], 3, 0);
    if (given < needed)
        throw Refusal{"the kernel needs " + std::to_string(needed) + " bytes of scratch memory a thread, " +
                      FindCommand(command[0])->name + " gives " + std::to_string(given)};
    gpu.At(gpu.generalState + AddressIn(command, at, 10), given);
}

}  // namespace host
