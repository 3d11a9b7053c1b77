/*
 * Brings a stage's table of surface-state offsets to the GPU, either by writing it into a heap and
 * pointing the stage to it, or by sending edits for a table that the GPU keeps. Setting an entry
 * marks its block as unknown to the GPU, and NoteTable marks the stage dirty if its program
 * reaches such a block. Emit then sends what is missing and notes it as known, so entries have to
 * be set before it runs. When the surface states are lost, all tables start again from empty.
 */
#include "driver/core/bindings/binding_table.h"

#include "driver/core/bindings/bindings.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/commands/mi.h"

#include <bit>

namespace CORE {
namespace {

constexpr uint32_t kMemoryTableAlignment = ByFamily(32, 256);
constexpr uint32_t kHardwareTableAlignment = ByFamily(64, 256);
constexpr uint32_t kHardwareTableBytes = 512;
// A block is 64 bytes, so a single CopyLine moves it.
constexpr uint32_t kBlockEntries = 16;
constexpr uint32_t kBlockBytes = kBlockEntries * sizeof(uint32_t);

// Compute work runs while the pools are off, and has its tables beside the surface states.
bool IsKeptByGpu(const Device& device, Stage stage) {
    return device.traits.EditsTables() && stage != Stage::Compute;
}
bool IsPooled(const Device& device, Stage stage) {
    return kFamily == Family::Kin11 && device.traits.HasTablePool() && stage != Stage::Compute;
}
StateHeap& HeapOf(Device& device, Stage stage) {
    return IsPooled(device, stage) ? device.commands.bindingTablePool : device.commands.surfaceHeap;
}

uint32_t WriteToMemory(Device& device, Stage stage, std::span<const uint32_t> entries) {
    const auto bytes = static_cast<uint32_t>(entries.size_bytes());
    const HeapSpace table = HeapOf(device, stage).Take(bytes, kMemoryTableAlignment);
    CopyDwords(reinterpret_cast<uint32_t*>(table.cpu), entries.data(), entries.size());
    return table.offset;
}

// The resource streamer takes a pointer as the place for a table of its own, unless it stands still.
void PointToMemory(Device& device, Stage stage, uint32_t offset) {
    CommandStream& stream = device.commands.stream;
    const BindingTablePointers pointer{stage, offset};
    if (device.commands.poolsActive)
        stream.Write(MiRsControl{false}, pointer, MiRsControl{true});
    else
        stream.Write(pointer);
}

// Need counts on this size for both forms of PointToMemory; the pointer alone is shorter and fits
// as well.
static_assert(SizeOf<MiRsControl, BindingTablePointers, MiRsControl> == kTablePointerBytes);

}  // namespace

// --- one table -------------------------------------------------------------------------------------------------------

void BindingTable::Clear() {
    entries_.fill(0);
    changed_.fill(0);
    // The next edits carry this mask in their header, so older bits in changed_ can go: only
    // entries set from now on have to be sent one by one.
    cleared_ = kAllBlocks;
    known_ = 0;
}

void BindingTable::NoteOverwritten(uint32_t entries) {
    // Setting an entry to its own value marks it as changed. With 20 entries, changed_[0] becomes
    // 0xFFFF, changed_[1] gains 0x000F, and blocks 0 and 1 are no longer known, so the next edits
    // restore them.
    for (uint32_t index = 0; index < entries; ++index) Set(index, entries_[index]);
}

// Counts the worst case, not what is due now: all 256 entries edited, or the whole table written.
// WriteReached stays within that, since its front gap and its reached bytes together end at 1024
// bytes at most.
SpaceNeed BindingTable::Need(const Device& device, Stage stage) const {
    constexpr uint32_t kMemoryBytes = sizeof entries_ + kMemoryTableAlignment;
    constexpr uint32_t kEditBytes = SizeOf<BindingTableEdits> + kEntries * SizeOf<BindingTableEdit>;
    if (IsKeptByGpu(device, stage))
        return {.commands = kEditBytes + kTablePointerBytes, .tables = kHardwareTableBytes + kHardwareTableAlignment};
    if (IsPooled(device, stage)) return {.commands = kTablePointerBytes, .tables = kMemoryBytes};
    return {.commands = kTablePointerBytes, .surfaces = kMemoryBytes};
}

void BindingTable::WriteEdits(CommandStream& stream, Stage stage) {
    const TableBlocks behind = kAllBlocks & ~known_;
    uint32_t count = 0;
    // The header carries the number of edits, so they are counted before the first is written.
    // Both loops must go over the same blocks.
    for (TableBlocks left = behind; left; left &= left - 1) count += std::popcount(changed_[std::countr_zero(left)]);
    stream.Write(BindingTableEdits{stage, count, std::exchange(cleared_, 0)});
    for (TableBlocks blocks = behind; blocks; blocks &= blocks - 1) {
        const uint32_t block = std::countr_zero(blocks);
        // Taking the bits out marks the entries as sent. Bit 5 of block 2 stands for entry 2 * 16
        // + 5 = 37.
        for (uint32_t left = std::exchange(changed_[block], 0); left; left &= left - 1) {
            const uint32_t index = block * kBlockEntries + std::countr_zero(left);
            stream.Write(BindingTableEdit{index, entries_[index]});
        }
    }
}

void BindingTable::SetReach(TableBlocks blocks) {
    if (blocks == reached_) return;
    constexpr uint32_t kBlocksOfAlignment = std::max(kMemoryTableAlignment / kBlockBytes, 1u);
    const uint32_t end = std::bit_width(blocks);
    // The begin is rounded down so that the table's start stays aligned after it is subtracted.
    // For blocks 5 and 6 and an alignment of 256, end is 7 and begin is 4, which gives 256 and 192
    // bytes; with 32 it stays at 5, giving 320 and 128. For no blocks at all, std::min turns the
    // 32 of countr_zero into 0.
    const uint32_t begin = std::min<uint32_t>(std::countr_zero(blocks), end) & ~(kBlocksOfAlignment - 1);
    reached_ = blocks;
    reachBegin_ = begin * kBlockBytes;
    reachBytes_ = (end - begin) * kBlockBytes;
}

// The table begins before the first block that is written, as far as the heap does.
uint32_t BindingTable::WriteReached(Device& device, Stage stage) {
    StateHeap& heap = HeapOf(device, stage);
    // The returned offset lies reachBegin_ before the first written block and must not fall below
    // the heap's start. If too little of the heap is used, the gap is taken as well. Otherwise,
    // with reachBegin_ 256 and space at 1024, the table starts at 768 and block 4 lands at 1024.
    const uint32_t missing = reachBegin_ > heap.used ? reachBegin_ : 0;
    const HeapSpace space = heap.Take(missing + reachBytes_, kMemoryTableAlignment);
    std::byte* const table = space.cpu + missing - reachBegin_;
    for (uint32_t left = reached_; left != 0; left &= left - 1) {
        const uint32_t block = std::countr_zero(left);
        CopyLine(table + block * kBlockBytes, &entries_[block * kBlockEntries]);
    }
    // Replaces the mask instead of adding to it: blocks known from an earlier table are not in
    // this one. A wider reach later makes IsBehind true again.
    known_ = reached_;
    return space.offset + missing - reachBegin_;
}

void BindingTable::Emit(Device& device, Stage stage) {
    if (!IsKeptByGpu(device, stage)) return PointToMemory(device, stage, WriteReached(device, stage));
    WriteEdits(device.commands.stream, stage);
    EmitEditedTable(device, stage);
    // WriteEdits has gone through all blocks that were behind, reached or not, so a wider reach
    // needs no new edits here.
    known_ = kAllBlocks;
}

uint32_t BindingTable::WriteForCompute(Device& device) {
    return WriteReached(device, Stage::Compute);
}

void EmitTableInMemory(Device& device, Stage stage, std::span<const uint32_t> entries) {
    PointToMemory(device, stage, WriteToMemory(device, stage, entries));
}

void EmitEditedTable(Device& device, Stage stage) {
    const HeapSpace place = device.commands.bindingTablePool.Take(kHardwareTableBytes, kHardwareTableAlignment);
    device.commands.stream.Write(BindingTablePointers{stage, place.offset, true});
}

// --- those of the device ---------------------------------------------------------------------------------------------

StageMask Bindings::LoseSurfaces() {
    ++surfacePlace;
    StageMask withOwn = 0;
    // This has to look at the entries before Clear sets them to 0.
    for (uint32_t i = 0; i < kGraphicsStages; ++i) {
        const BindingTable& table = stages[i].table;
        if (table[kImmediateConstantsIndex] | table[kInterfaceDataIndex] | table[kToolBufferIndex]) withOwn |= 1u << i;
    }
    // The pixel stage's program brings the system routine's data for all of them.
    if (At(Stage::Vertex).table[kNullTargetIndex] != 0) withOwn |= MaskOf(Stage::Pixel);
    for (StageBindings& stage : stages) {
        stage.table.Clear();
        stage.changedConstants = kAllConstantSlots;
    }
    return withOwn;
}

void Bindings::DoubtConstants() {
    for (StageBindings& stage : stages) stage.unreadyConstants = kAllConstantSlots;
    unreadyStages = kAllGraphicsStages;
}

void SetTableEntry(Device& device, Stage stage, uint32_t index, uint32_t surfaceState) {
    BindingTable& table = device.bindings.At(stage).table;
    // An equal offset leaves the block known, which saves sending the table again.
    if (table[index] == surfaceState) return;
    table.Set(index, surfaceState);
    NoteTable(device, stage);
}

void NoteTable(Device& device, Stage stage) {
    if (device.bindings.At(stage).table.IsBehind()) device.marks.bindingTableDirty |= MaskOf(stage);
}

void SetTableReach(Device& device, Stage stage, TableBlocks blocks) {
    // The reach comes first, since IsBehind looks only at reached blocks.
    device.bindings.At(stage).table.SetReach(blocks);
    NoteTable(device, stage);
}

SpaceNeed BindingTableNeed(const Device& device, Stage stage) {
    SpaceNeed need = device.bindings.At(stage).table.Need(device, stage);
    need.commands += kBarrierBytes;
    return need;
}

}  // namespace CORE
