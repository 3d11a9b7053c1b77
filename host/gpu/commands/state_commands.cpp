// Pipeline selection, base addresses, pools, and the state that draws and dispatches read.
#include "host/gpu/commands/execute.h"
#include "host/gpu/commands/state_codes.h"
#include "host/gpu/context.h"

#include <algorithm>

namespace host {
namespace {

// Records in the dynamic-state heap: what points to them, and their bytes.
struct StatePointer {
    uint16_t code;
    // How much memory has to lie behind the pointer when it is set.
    uint8_t bytes;
};

// Serves two ends: PointToState looks up a record's size here, and SetBaseAddresses forgets every
// command listed here when the heap moves.
constexpr StatePointer kStatePointers[] = {
    {code::kColorCalc, 24},  {code::kScissor, 8},     {code::kClipViewport, 64}, {code::kDepthViewport, 8},
    {code::kBlend, 68},      {code::kSamplersVs, 16}, {code::kSamplersHs, 16},   {code::kSamplersDs, 16},
    {code::kSamplersGs, 16}, {code::kSamplersPs, 16},
};

constexpr uint16_t CodeOf(CommandDwords command) {
    return static_cast<uint16_t>(command[0] >> 16);
}

// Takes a new base if its modify bit is set. True when it moved.
bool SetBase(CommandDwords command, uint32_t at, uint64_t& base) {
    // Without the modify bit the old base stays, and so do the pointers that depend on it.
    if (!(command[at] & 1)) return false;
    const uint64_t before = base;
    // The low 12 bits hold flags such as the modify bit and are masked off, so bases are multiples
    // of 4096.
    base = AddressIn(command, at, 12);
    return base != before;
}

void ForgetBindingTables(GpuContext& gpu) {
    // After this, Remembered refuses to give out a table pointer until a new one is written.
    for (uint16_t table = code::kBindingTableVs; table <= code::kBindingTablePs; ++table) gpu.Forget(table);
}

}  // namespace

void Remember(GpuContext& gpu, CommandDwords command) {
    gpu.Remember(command);
}

// Its commands have to be among kStatePointers, for the lookup takes a match for granted.
void PointToState(GpuContext& gpu, CommandDwords command) {
    const StatePointer& pointer = *std::ranges::find(kStatePointers, CodeOf(command), &StatePointer::code);
    constexpr uint32_t kValid = 1;
    // Called for its check alone: it throws when the record is not wholly in memory, and the
    // pointer is then not remembered. With the heap at 0x10000, a pointer 0x41 leads to 0x10040.
    gpu.At(gpu.dynamicState + (command[1] & ~kValid), pointer.bytes, 1);
    gpu.Remember(command);
}

void SelectPipeline(GpuContext& gpu, CommandDwords command) {
    const bool kin9 = gpu.family == Family::Kin9;
    const uint32_t selected = Bits(command[0], 1, 0);
    // Bits 15 to 4 have to hold the family's fixed pattern; the last four are left out because the
    // pipeline's number is among them. On Kin9, 0x69041312 passes and selects 2.
    if ((command[0] & 0xFFF0) != (kin9 ? 0x1310 : 0x0300))
        throw Refusal{kin9 ? "Kin9 writes 0x6904131n" : "Kin11 writes 0x6904030n"};
    if (selected != 0 && selected != 2) throw Refusal{"pipeline 0 draws, 2 computes; there is no other"};
    gpu.onCompute = selected == 2;
}

void SetBaseAddresses(GpuContext& gpu, CommandDwords command) {
    // For this base and the instructions' it doesn't matter here whether they moved: no remembered
    // pointer is dropped for them.
    SetBase(command, 1, gpu.generalState);
    SetBase(command, 10, gpu.instructions);
    // Pointers into a heap are offsets from its base: when that moves, they lead nowhere.
    if (SetBase(command, 4, gpu.surfaceState)) ForgetBindingTables(gpu);
    // Writing the same base again is no move and keeps the pointers.
    if (SetBase(command, 6, gpu.dynamicState))
        for (const StatePointer& pointer : kStatePointers) gpu.Forget(pointer.code);
}

void ControlTableEdits(GpuContext& gpu, CommandDwords command) {
    gpu.tableEdits.on = command[0] & 1;
}

// Switching the pool off and on again, as around compute work, keeps the pointers into it.
void SetBindingTablePool(GpuContext& gpu, CommandDwords command) {
    gpu.poolEnabled = Bits(command[1], 11, 11);
    // The pool's address stays as it was, so that switching on again can compare with it.
    if (!gpu.poolEnabled) return;
    const uint64_t pool = AddressIn(command, 1, 12);
    // The size is in the upper 20 bits of dword 3, in steps of 4096 bytes. It is checked before
    // the new address is taken over.
    gpu.At(pool, command[3] & ~0xFFFu, 1);
    if (pool != gpu.bindingTablePool) ForgetBindingTables(gpu);
    gpu.bindingTablePool = pool;
}

// While edits are on, a pointer says where the GPU may keep its own table; else a table lies there.
void PointToBindingTable(GpuContext& gpu, CommandDwords command) {
    if (gpu.tableEdits.on && !gpu.poolEnabled)
        throw Refusal{"binding tables are edited without a pool to write them to"};
    // Notes for each stage which kind of table it uses, as the edits may be switched on or off
    // later. The index runs from 0 to 4.
    gpu.tableEdits.inUse[CodeOf(command) - code::kBindingTableVs] = gpu.tableEdits.on;
    gpu.Remember(command);
}

void EditBindingTable(GpuContext& gpu, CommandDwords command) {
    TableEdits::Table& table = gpu.tableEdits.tables[CodeOf(command) - code::kTableEditVs];
    constexpr uint32_t kBlock = 16;
    // Bits 31 to 16 of dword 1 each clear 16 entries: bit 18 clears entries 32 to 47. This comes
    // before the edits, so that one command can clear a block and fill entries in it.
    for (uint32_t block = 0; block < table.size() / kBlock; ++block)
        if (command[1] >> (16 + block) & 1) std::fill_n(table.begin() + block * kBlock, kBlock, 0);
    // The index has 8 bits and so fits the 256 entries. An edit 0x00050040 puts 0x0040 into entry
    // 5.
    for (const uint32_t edit : command.subspan(2)) table[Bits(edit, 23, 16)] = static_cast<uint16_t>(edit);
}

void SetVertexBuffers(GpuContext& gpu, CommandDwords command) {
    // Four dwords for each buffer: index and stride, two of address, and the size. Buffers that
    // the command doesn't name keep their values.
    for (uint32_t at = 1; at < command.size(); at += 4) {
        const uint32_t index = Bits(command[at], 31, 26);
        // The index has 6 bits and could reach 63.
        if (index >= gpu.vertexBuffers.size()) throw Refusal{"there are 33 vertex buffers", at};
        const VertexBuffer buffer{AddressIn(command, at + 1), command[at + 3], Bits(command[at], 11, 0)};
        // An empty buffer may have any address, since no memory is read through it.
        if (buffer.size) gpu.At(buffer.address, buffer.size, at + 1);
        gpu.vertexBuffers[index] = buffer;
    }
}

void SetVertexElements(GpuContext& gpu, CommandDwords command) {
    // Two dwords for each element behind the first dword: a command of 9 dwords sets 4.
    gpu.vertexElementCount = (command.size() - 1) / 2;
    if (gpu.vertexElementCount > gpu.vertexElements.size()) throw Refusal{"there are 34 vertex elements"};
    for (uint32_t i = 0; i < gpu.vertexElementCount; ++i) {
        const uint32_t at = 1 + 2 * i;
        // Checked here so that the buffer index in a stored element is within vertexBuffers.
        if (Bits(command[at], 31, 26) >= gpu.vertexBuffers.size()) throw Refusal{"there are 33 vertex buffers", at};
        gpu.vertexElements[i] = {command[at], command[at + 1]};
    }
}

void SetInstancing(GpuContext& gpu, CommandDwords command) {
    // Six bits reach 63, but there are 34 elements.
    const uint32_t element = Bits(command[1], 5, 0);
    if (element >= gpu.instancing.size()) throw Refusal{"there are 34 vertex elements", 1};
    gpu.instancing[element] = {Bits(command[1], 8, 8) != 0, command[2]};
}

void SetIndexBuffer(GpuContext& gpu, CommandDwords command) {
    // With size 0 the address isn't checked, and the command is remembered all the same.
    if (command[4]) gpu.At(AddressIn(command, 2), command[4], 2);
    gpu.Remember(command);
}

void SetInputStatistics(GpuContext& gpu, CommandDwords command) {
    gpu.countsInput = command[0] & 1;
}

void SetOutputBuffer(GpuContext& gpu, CommandDwords command) {
    constexpr uint32_t kAppend = ~0u;
    const bool isEnabled = Bits(command[1], 31, 31), hasRecord = Bits(command[1], 20, 20);
    // Two bits, so the index is within the four buffers.
    OutputBuffer& buffer = gpu.outputBuffers[Bits(command[1], 30, 29)];
    // Cleared first, so that a disabled buffer has no address and nothing is left of its former
    // record or offset.
    buffer = {};
    if (!isEnabled) return;
    buffer.address = AddressIn(command, 2);
    // The dword holds the number of dwords less one: 0 means 4 bytes. Adding in 64 bits keeps
    // 0xFFFFFFFF from wrapping to 0.
    buffer.size = (command[4] + uint64_t{1}) * 4;
    gpu.At(buffer.address, buffer.size, 2);
    buffer.record = hasRecord ? AddressIn(command, 5) : 0;
    if (hasRecord) gpu.At(buffer.record, 4, 5);
    // To append, the offset is read from the record, so there has to be one.
    if (command[7] == kAppend && !hasRecord)
        throw Refusal{"an output buffer appends behind an offset that it doesn't have", 7};
    buffer.offset = command[7] == kAppend ? gpu.Load<uint32_t>(buffer.record, 5) : command[7];
}

void SetOutputDeclarations(GpuContext& gpu, CommandDwords command) {
    // A copy, so that the declarations outlast the batch they came from.
    gpu.outputDeclarations.assign(command.begin(), command.end());
}

void SetGatherPool(GpuContext& gpu, CommandDwords command) {
    const bool isEnabled = Bits(command[1], 11, 11);
    gpu.gatherPool = isEnabled ? AddressIn(command, 1, 12) : 0;
    if (isEnabled) gpu.At(gpu.gatherPool, command[3] & ~0xFFFu, 1);
}

// The short form takes the entries of the last long one to another place.
void SetConstantGathering(GpuContext& gpu, CommandDwords command) {
    ConstantGathering& gathering = gpu.gatherings[CodeOf(command) - code::kGatherVs];
    const bool isShort = Bits(command[2], 3, 3);
    // Any bit in dword 1 makes the gathering due; 0 switches it off for the stage.
    gathering.isDue = command[1] != 0;
    gathering.buffers = Bits(command[1], 31, 16);
    // Bits 22 to 6, so the offset is a multiple of 64.
    gathering.poolOffset = command[2] & 0x7FFFC0;
    if (isShort) return;
    gathering.entries.clear();
    // Two entries in each dword, the lower half first: 0x00020001 adds 1, then 2.
    for (const uint32_t pair : command.subspan(3))
        gathering.entries.insert(gathering.entries.end(),
                                 {static_cast<uint16_t>(pair), static_cast<uint16_t>(pair >> 16)});
}

}  // namespace host
