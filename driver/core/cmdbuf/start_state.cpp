/*
 * Writes what a batch needs before its first draw or dispatch: registers, heap bases, null
 * surfaces, push constant shares and pools. These depend on the batch's memory alone, so they are
 * written when that memory is first used, and later batches in it just take over the recorded
 * sizes and flags. The mark and the commands for saving threads are written for every batch.
 * EmitHeapBases also serves in the middle of a batch, when a heap goes on in another window, and
 * so it has to deal with work under way, with either pipeline and with active pools.
 */
#include "driver/core/cmdbuf/start_state.h"

#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/batch.h"
#include "driver/core/cmdbuf/batch_memory.h"
#include "driver/core/hardware/commands/bindings.h"
#include "driver/core/hardware/commands/compute.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/hardware/commands/pipe_control.h"
#include "driver/core/hardware/commands/vertex_input.h"
#include "driver/core/hardware/records/surface_state.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/shaders/compiler/system_routine.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

constexpr uint64_t kRangeSize = 1ull << 32;  // of kernels and of scratch memory

// Surface and dynamic state begin at the current windows and move with them, while kernels and
// scratch memory lie in 4 GB ranges that belong to the device. Indirect objects share the dynamic
// heap.
StateBaseAddress HeapBases(const Device& device) {
    const CommandBuffer& commands = device.commands;
    const auto base = [&](GpuAddress address, MemoryUsage usage) {
        return StateBase{address, MemoryControl(device, usage), true};
    };
    return {
        .general = base(device.memory.generalStateBase, MemoryUsage::Scratch),
        .surfaceState = base(commands.surfaceHeap.Address(), MemoryUsage::SurfaceStateHeap),
        .dynamicState = base(commands.dynamicHeap.Address(), MemoryUsage::DynamicStateHeap),
        .indirectObject = base(commands.dynamicHeap.Address(), MemoryUsage::IndirectObjects),
        .instruction = base(device.memory.instructionBase, MemoryUsage::InstructionHeap),
        .statelessMemoryControl = MemoryControl(device, MemoryUsage::StatelessAccess),
        .generalSize = kRangeSize,
        .dynamicStateSize = commands.dynamicHeap.size,
        .indirectObjectSize = commands.dynamicHeap.size,
        .instructionSize = kRangeSize,
    };
}

void EmitStartRegisters(Device& device) {
    const AdapterInfo& info = device.info;
    const auto load = [&](Register target, uint32_t value) {
        // Work under way must have ended before a register changes beneath it.
        EmitBarrier(device, Barrier::CsStall);
        device.commands.stream.Write(MiLoadRegisterImm{target, value});
    };
    if constexpr (kFamily == Family::Kin9) {
        load(Register::Reg7004, info.Has(adapter_info::kStartRegister7004Bit6) ? kStart7004WithBit6 : kStart7004);
    } else {
        if (info.Has(adapter_info::kStartRegister7300) && info.Has(adapter_info::kStartRegister7300Also))
            load(Register::Reg7300, kStart7300);
        if (info.Has(adapter_info::kStartRegister7308) && !info.Has(adapter_info::kNoStartRegister7308))
            load(Register::Reg7308, kStart7308);
    }
}

// The tables of the resource streamer keep what an earlier device left in them.
void ClearHardwareTables(Device& device) {
    constexpr auto kOrder =
        ByFamily(std::array{Stage::Pixel, Stage::Vertex, Stage::Geometry, Stage::Hull, Stage::Domain},
                 std::array{Stage::Vertex, Stage::Geometry, Stage::Hull, Stage::Pixel, Stage::Domain});
    for (const Stage stage : kOrder) device.commands.stream.Write(BindingTableEdits{stage, 0, kAllBlocks});
}

}  // namespace

// --- pools ---------------------------------------------------------------------------------------------------------

void SwitchPoolsOn(Device& device) {
    CommandBuffer& commands = device.commands;
    const DeviceTraits& traits = device.traits;
    if (!traits.HasTablePool()) return;

    if (traits.hardwareTables) commands.stream.Write(MiRsControl{true});
    const StateHeap& tables = commands.bindingTablePool;
    commands.stream.Write(
        BindingTablePoolAlloc{tables.Address(), tables.size, MemoryControl(device, MemoryUsage::BindingTablePool)});
    // An adapter may have a table pool without hardware tables. It gets the pool's address and no
    // more, and since poolsActive isn't set, SwitchPoolsOff has nothing to undo there.
    if (!traits.hardwareTables) return;

    if (traits.gatherPool) {
        const StateHeap& gather = commands.gatherPool;
        commands.stream.Write(
            GatherPoolAlloc{gather.Address(), gather.size, MemoryControl(device, MemoryUsage::GatherPool)});
    }
    commands.poolsActive = true;
}

void SwitchPoolsOff(Device& device) {
    CommandBuffer& commands = device.commands;
    // Callers needn't know whether the pools are on, as a second call writes nothing.
    if (!commands.poolsActive) return;
    commands.poolsActive = false;
    commands.stream.Write(MiRsControl{false}, BindingTablePoolAlloc{});
    if (!device.traits.gatherPool) return;
    commands.stream.Write(GatherPoolAlloc{});
    if constexpr (kFamily == Family::Kin9) commands.stream.Write(PipeControl{CsStall | IndirectStatePointersDisable});
}

// --- heaps ---------------------------------------------------------------------------------------------------------

void EmitHeapBases(Device& device) {
    CommandBuffer& commands = device.commands;
    const bool onGpgpu = commands.pipeline == Pipeline::Gpgpu;
    const bool bySwitching = onGpgpu && device.info.Has(adapter_info::kBaseAddressOn3D);

    // A base other than 0 means that a window has moved within its memory, so earlier commands may
    // still be using the old one. While both are 0, the flush is spared.
    if (commands.surfaceHeap.base != 0 || commands.bindingTablePool.base != 0)
        EmitBarrier(device, Barrier::FullCacheFlush);
    // The caches may hold what was read through the old bases, and the same offsets now lead to
    // other records.
    commands.stream.Write(PipeControl{StateInvalidate | TextureInvalidate});
    if (onGpgpu) commands.stream.Write(MediaStateFlush{.onGpgpu = true});
    // These adapters take the bases on the 3D pipeline only. The detour ends right behind them, so
    // commands.pipeline can stay as it is.
    if (bySwitching) commands.stream.Write(PipelineSelect{Pipeline::ThreeD});
    // The pools go off before the bases change and on again behind them, which also tells the
    // hardware where the table pool's window now begins. On the compute pipeline they stay off.
    SwitchPoolsOff(device);
    commands.stream.Write(HeapBases(device));
    if (bySwitching) commands.stream.Write(PipelineSelect{Pipeline::Gpgpu});
    if (!onGpgpu) SwitchPoolsOn(device);
}

// Sets the fill level outright instead of taking room, so it must come before anything else in a
// window; records already there would be overwritten.
void WriteNullSurfaces(Device& device) {
    StateHeap& heap = device.commands.surfaceHeap;
    const auto write = [&](const SurfaceState& surface, uint32_t offset) {
        // The record is put together on the stack and stored in one go, because the heap's memory
        // is write-combined.
        StoreDwords(reinterpret_cast<uint32_t*>(heap.cpu + offset), surface.Dwords());
        heap.used = offset + sizeof surface;
    };
    SurfaceState surface;
    write(surface, kNullSurface);
    if (kFamily == Family::Kin9 && device.info.Has(adapter_info::kSecondNullSurface)) {
        surface.Set<surface::kTileMode>(TileMode::TileY);
        write(surface, kTiledNullSurface);
    }
}

// --- a new batch ---------------------------------------------------------------------------------------------------

namespace {

// Only the heaps decide about this, so it is written once into their memory and stays there.
void BeginMemory(Device& device, BatchMemory::Beginning& beginning) {
    // Later batches in this memory run these commands again as they are, so nothing may be added
    // here that differs from batch to batch, such as a fence value.
    CommandBuffer& commands = device.commands;
    const uint32_t start = commands.stream.Offset();
    EmitStartRegisters(device);
    EmitHeapBases(device);
    WriteNullSurfaces(device);
    PartitionPushConstants(device, kAllGraphicsStages);
    commands.stream.Write(VfStatistics{true});  // but for internal passes
    // Beside the sizes, this keeps the barriers and the pool flag as they stand behind these
    // commands. A batch that skips the code above couldn't know them otherwise.
    beginning = {commands.stream.Offset() - start, commands.surfaceHeap.used, commands.doneBarriers,
                 commands.poolsActive};
}

void GoOnBehind(const BatchMemory::Beginning& beginning, CommandBuffer& commands) {
    // If the first batch wrote 600 bytes here, the next one passes over 600 bytes and writes
    // behind them. For that, whatever EmitStartState writes ahead of the beginning must take the
    // same number of bytes each time.
    commands.stream.Keep(beginning.commandBytes);
    commands.surfaceHeap.used = beginning.surfaceBytes;
    commands.doneBarriers = beginning.doneBarriers;
    commands.poolsActive = beginning.poolsActive;
}

}  // namespace

// Ties the number in the header to the commands themselves, so that room asked for by it is
// enough.
static_assert(SizeOf<StateSip, GpgpuCsrBaseAddress> == kThreadSavingBytes);
void EmitThreadSaving(Device& device) {
    CommandBuffer& commands = device.commands;
    PointToSystemRoutine(device);
    if (!commands.contextSaveArea) return;
    // The reference and the content flag belong to one submission and not to the memory, so they
    // can't be part of what BeginMemory leaves behind.
    ReferenceAllocation(device, commands.contextSaveArea, true);
    commands.stream.Write(GpgpuCsrBaseAddress{AddressOf(commands.contextSaveArea)});
    commands.submitData.content |= kContentContextSave;
}

void EmitStartState(Device& device) {
    CommandBuffer& commands = device.commands;
    EmitMark(device, commands.markers, BatchBegunMarker, commands.batchFence);
    BatchMemory::Beginning& beginning = commands.batches->sets.back()->beginning;
    // No bytes means that no batch has begun in this memory yet. BeginMemory always writes some,
    // so it runs once for each set.
    beginning.commandBytes == 0 ? BeginMemory(device, beginning) : GoOnBehind(beginning, commands);
    // Needed only until this device has submitted something. It stands behind the recorded
    // beginning, so later batches in this memory don't repeat it.
    if (!commands.submittedOnce && device.traits.EditsTables()) ClearHardwareTables(device);
    EmitThreadSaving(device);
}

}  // namespace CORE
