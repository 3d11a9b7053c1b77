#include "driver/core/bindings/binding_table.h"

#include "driver/core/bindings/target_states.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/space.h"

#include <bit>

namespace CORE {
namespace {

constexpr uint32_t kMemoryTableAlignment = ByFamily(32, 256);
constexpr uint32_t kHardwareTableAlignment = ByFamily(64, 256);
constexpr uint32_t kHardwareTableBytes = 512;

// In the order of the pipeline.
constexpr std::array kTableOrder = {Stage::Vertex, Stage::Hull, Stage::Domain, Stage::Geometry, Stage::Pixel};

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

}  // namespace

// --- one table -------------------------------------------------------------------------------------------------------

void BindingTable::Clear() {
    entries_.fill(0);
    changed_.fill(0);
    clearedBlocks_ = kAllBlocks;
}

bool BindingTable::SetReach(uint32_t first, uint32_t end) {
    first &= ~(kMemoryTableAlignment / sizeof entries_[0] - 1);
    const bool changes = first != first_ || end != end_;
    first_ = first;
    end_ = end;
    return changes;
}

void BindingTable::NoteOverwritten(uint32_t entries) {
    for (uint32_t index = 0; index < entries; ++index) Set(index, entries_[index]);
}

uint32_t BindingTable::ChangedCount() const {
    uint32_t count = 0;
    for (const uint32_t entries : changed_) count += std::popcount(entries);
    return count;
}

SpaceNeed BindingTable::Need(const Device& device, Stage stage) const {
    constexpr uint32_t kMemoryBytes = sizeof entries_ + kMemoryTableAlignment;
    constexpr uint32_t kPointer = SizeOf<BindingTablePointers>;
    if (IsKeptByGpu(device, stage)) {
        return {.commands = SizeOf<BindingTableEdits> + ChangedCount() * SizeOf<BindingTableEdit> + kPointer,
                .tables = kHardwareTableBytes + kHardwareTableAlignment};
    }
    if (IsPooled(device, stage)) return {.commands = kPointer, .tables = kMemoryBytes};
    return {.commands = kPointer, .surfaces = kMemoryBytes};
}

void BindingTable::WriteEdits(CommandStream& stream, Stage stage) {
    stream.Write(BindingTableEdits{stage, ChangedCount(), std::exchange(clearedBlocks_, 0)});
    for (uint32_t word = 0; word < changed_.size(); ++word) {
        for (uint32_t left = std::exchange(changed_[word], 0); left; left &= left - 1) {
            const uint32_t index = word * 32 + std::countr_zero(left);
            stream.Write(BindingTableEdit{index, entries_[index]});
        }
    }
}

// The table in memory begins before what is written of it, as far as the heap does.
BindingTablePointers BindingTable::WriteReached(Device& device, Stage stage) const {
    const uint32_t before = first_ * sizeof entries_[0];
    const std::span entries(entries_.data(), end_);
    if (HeapOf(device, stage).used < before) return WriteTableToMemory(device, stage, entries);
    BindingTablePointers pointers = WriteTableToMemory(device, stage, entries.subspan(first_));
    pointers.offset -= before;
    return pointers;
}

BindingTablePointers BindingTable::Write(Device& device, Stage stage) {
    if (!IsKeptByGpu(device, stage)) return WriteReached(device, stage);
    WriteEdits(device.commands.stream, stage);
    return StoreEditedTable(device, stage);
}

BindingTablePointers WriteTableToMemory(Device& device, Stage stage, std::span<const uint32_t> entries) {
    const HeapSpace table =
        HeapOf(device, stage).Take(static_cast<uint32_t>(entries.size_bytes()), kMemoryTableAlignment);
    CopyDwords(reinterpret_cast<uint32_t*>(table.cpu), entries.data(), entries.size());
    return {stage, table.offset};
}

BindingTablePointers StoreEditedTable(Device& device, Stage stage) {
    return {stage, device.commands.bindingTablePool.Take(kHardwareTableBytes, kHardwareTableAlignment).offset, true};
}

// --- those of the device ---------------------------------------------------------------------------------------------

void SetTableEntry(Device& device, Stage stage, uint32_t index, uint32_t surfaceState) {
    device.bindings.At(stage).table.Set(index, surfaceState);
    device.marks.bindingTableDirty |= MaskOf(stage);
}

void SetTableReach(Device& device, Stage stage, uint32_t first, uint32_t end) {
    if (device.bindings.At(stage).table.SetReach(first, end)) device.marks.bindingTableDirty |= MaskOf(stage);
}

SpaceNeed BindingTableNeed(const Device& device, StageMask stages) {
    SpaceNeed need{.commands = kBarrierBytes};
    for (const Stage stage : kTableOrder)
        if (stages & device.marks.bindingTableDirty & MaskOf(stage))
            need += device.bindings.At(stage).table.Need(device, stage);
    return need;
}

void EmitBindingTables(Device& device, StageMask stages) {
    const StageMask due = stages & device.marks.bindingTableDirty;
    for (const Stage stage : kTableOrder)
        if (due & MaskOf(stage)) device.commands.stream.Write(device.bindings.At(stage).table.Write(device, stage));
    device.marks.bindingTableDirty &= ~due;
    if (kFamily == Family::Kin11 && due & MaskOf(Stage::Pixel)) FlushTargetStateCache(device);
}

}  // namespace CORE
