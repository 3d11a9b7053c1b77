#include "driver/core/bindings/binding_table.h"

#include "driver/core/bindings/bindings.h"
#include "driver/core/bindings/target_states.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/commands/mi.h"

#include <bit>

namespace CORE {
namespace {

constexpr uint32_t kMemoryTableAlignment = ByFamily(32, 256);
constexpr uint32_t kHardwareTableAlignment = ByFamily(64, 256);
constexpr uint32_t kHardwareTableBytes = 512;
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

static_assert(SizeOf<MiRsControl, BindingTablePointers, MiRsControl> == kTablePointerBytes);

}  // namespace

// --- one table -------------------------------------------------------------------------------------------------------

void BindingTable::Clear() {
    entries_.fill(0);
    changed_.fill(0);
    cleared_ = kAllBlocks;
    known_ = 0;
}

void BindingTable::NoteOverwritten(uint32_t entries) {
    for (uint32_t index = 0; index < entries; ++index) Set(index, entries_[index]);
}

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
    for (TableBlocks left = behind; left; left &= left - 1) count += std::popcount(changed_[std::countr_zero(left)]);
    stream.Write(BindingTableEdits{stage, count, std::exchange(cleared_, 0)});
    for (TableBlocks blocks = behind; blocks; blocks &= blocks - 1) {
        const uint32_t block = std::countr_zero(blocks);
        for (uint32_t left = std::exchange(changed_[block], 0); left; left &= left - 1) {
            const uint32_t index = block * kBlockEntries + std::countr_zero(left);
            stream.Write(BindingTableEdit{index, entries_[index]});
        }
    }
}

// The table begins before the first block that is written, as far as the heap does.
uint32_t BindingTable::WriteReached(Device& device, Stage stage) {
    constexpr uint32_t kBlocksOfAlignment = std::max(kMemoryTableAlignment / kBlockBytes, 1u);
    StateHeap& heap = HeapOf(device, stage);
    const uint32_t end = std::bit_width(reached_);
    uint32_t begin = std::min<uint32_t>(std::countr_zero(reached_), end) & ~(kBlocksOfAlignment - 1);
    if (begin * kBlockBytes > heap.used) begin = 0;
    const HeapSpace space = heap.Take((end - begin) * kBlockBytes, kMemoryTableAlignment);
    for (uint32_t left = reached_; left != 0; left &= left - 1) {
        const uint32_t block = std::countr_zero(left);
        CopyLine(space.cpu + (block - begin) * kBlockBytes, &entries_[block * kBlockEntries]);
    }
    known_ = reached_;
    return space.offset - begin * kBlockBytes;
}

void BindingTable::Emit(Device& device, Stage stage) {
    if (!IsKeptByGpu(device, stage)) return PointToMemory(device, stage, WriteReached(device, stage));
    WriteEdits(device.commands.stream, stage);
    EmitEditedTable(device, stage);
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

void SetTableEntry(Device& device, Stage stage, uint32_t index, uint32_t surfaceState) {
    BindingTable& table = device.bindings.At(stage).table;
    if (table[index] == surfaceState) return;
    table.Set(index, surfaceState);
    if (table.IsBehind()) device.marks.bindingTableDirty |= MaskOf(stage);
}

void SetTableReach(Device& device, Stage stage, TableBlocks blocks) {
    BindingTable& table = device.bindings.At(stage).table;
    table.SetReach(blocks);
    if (table.IsBehind()) device.marks.bindingTableDirty |= MaskOf(stage);
}

SpaceNeed BindingTableNeed(const Device& device, StageMask stages) {
    SpaceNeed need{.commands = kBarrierBytes};
    ForEachStage(stages & device.marks.bindingTableDirty,
                 [&](Stage stage) { need += device.bindings.At(stage).table.Need(device, stage); });
    return need;
}

void EmitBindingTables(Device& device, StageMask stages) {
    const StageMask due = stages & device.marks.bindingTableDirty;
    ForEachStage(due, [&](Stage stage) { device.bindings.At(stage).table.Emit(device, stage); });
    device.marks.bindingTableDirty &= ~due;
    if (kFamily == Family::Kin11 && due & MaskOf(Stage::Pixel)) FlushTargetStateCache(device);
}

}  // namespace CORE
