#include "driver/core/cmdbuf/barriers.h"

#include "driver/core/bindings/bindings.h"
#include "driver/core/hardware/commands/pipe_control.h"
#include "driver/core/memory/gpu_access.h"
#include "kernel_driver/adapter_fields.h"

#include <algorithm>

namespace CORE {
namespace {

struct BarrierRow {
    uint32_t flags;
    uint32_t done;  // beside what the barrier is for
};

// One that stores a value is known to be complete once the value is there.
constexpr uint32_t kFlush = CsStall | WriteImmediate, kFlushDone = StallDone | WriteDone;

// In the order of Barrier.
constexpr BarrierRow kBarriers[] = {
    // clang-format off
    {CsStall | StallAtPixelScoreboard, 0},
    {DepthStall | DepthCacheFlush, DepthFlushDone},
    {kFlush | RenderTargetFlush, kFlushDone},
    {kFlush | DepthCacheFlush, kFlushDone},
    {kFlush | DataCacheFlush, kFlushDone},
    {kFlush | RenderTargetFlush | DepthCacheFlush | DataCacheFlush, kFlushDone},
    {StateInvalidate | ConstantInvalidate | VertexFetchInvalidate | TextureInvalidate | InstructionInvalidate, 0},
    {VertexFetchInvalidate, 0},
    {TextureInvalidate, 0},
    {RenderTargetFlush | StallAtPixelScoreboard | WriteImmediate, 0},
    // clang-format on
};
static_assert(std::size(kBarriers) == kDoneWith.size());

// Some adapters want more than the table.
BarrierRow RowFor(const AdapterInfo& info, Barrier barrier) {
    BarrierRow row = kBarriers[static_cast<size_t>(barrier)];
    if constexpr (kFamily == Family::Kin11) {
        const bool isFlush = row.flags & CsStall && row.flags & (RenderTargetFlush | DepthCacheFlush);
        if (isFlush && info.Has(adapter_info::kFlushesTileCache)) {
            row.flags |= TileCacheFlush | RenderTargetFlush | DepthCacheFlush;
            row.done |= TargetFlushDone | DepthFlushDone;
        }
    } else if (row.flags & VertexFetchInvalidate && info.Has(adapter_info::kInvalidatesWithWrite)) {
        row.flags |= WriteImmediate | (info.GpuUsesCpuAddresses() ? CsStall | RenderTargetFlush : 0);
    }
    return row;
}

[[gnu::always_inline]] inline void EmitPostSyncWrite(Device& device, uint32_t flags, GpuAllocation& target,
                                                     uint32_t offset, uint64_t value) {
    ReferenceAllocation(device, target, true);
    device.commands.stream.Write(
        PipeControl{flags, AddressOf(target, offset), value, IsGlobalAddress(device, MemoryUsage::PostSyncWrite)});
}

}  // namespace

void ForceBarrier(Device& device, Barrier barrier) {
    CommandBuffer& commands = device.commands;
    const AdapterInfo& info = device.info;
    const BarrierRow row = RowFor(info, barrier);
    if (barrier == Barrier::ReadCacheInvalidate) EmitBarrier(device, Barrier::CsStall);
    if (kFamily == Family::Kin9 && row.flags & VertexFetchInvalidate && info.Has(adapter_info::kInvalidatesAfterEmpty))
        commands.stream.Write(PipeControl{});
    // What a flush brings to memory, readers that were invalidated before may have fetched meanwhile.
    if (row.flags & (RenderTargetFlush | DepthCacheFlush | DataCacheFlush))
        commands.doneBarriers &= ~AllReadCachesInvalidated;
    commands.doneBarriers |= kDoneWith[static_cast<size_t>(barrier)] | row.done;

    if (row.flags & WriteImmediate)
        EmitPostSyncWrite(device, row.flags, commands.markers, FlushMarker, 0);
    else
        commands.stream.Write(PipeControl{row.flags});
}

void FlushWriteCaches(Device& device, GpuAllocation& memory) {
    // Draws and dispatches go on writing to a part of it while others are read.
    const Bindings& bindings = device.bindings;
    memory.isInWriteCaches = std::ranges::count(bindings.outputs.memory, &memory) != 0 ||
                             bindings.outputs.uavs.Has(memory) || bindings.computeUavs.Has(memory);
    if (memory.lastWriteFence != device.commands.batchFence) return;
    device.commands.lateCopies.stream = {};
    EmitBarrier(device, Barrier::FullCacheFlush);
    EmitBarrier(device, Barrier::ReadCacheInvalidate);
}

namespace {

// Commands that read a value wait for it with a stall or a full flush. What was done before it doesn't count.
constexpr uint32_t kWaitsForValues = StallDone | DepthFlushDone;

// Behind compute work, some adapters need a stall of its own.
[[gnu::noinline]] void StoreBehindWork(Device& device, uint32_t flags, GpuAllocation& target, uint32_t offset,
                                       uint64_t value = 0) {
    if (device.commands.pipeline == Pipeline::Gpgpu && device.info.Has(adapter_info::kStallsComputeForValues))
        device.commands.stream.Write(PipeControl{CsStall});
    EmitPostSyncWrite(device, flags, target, offset, value);
    device.commands.doneBarriers &= ~kWaitsForValues;
}

uint32_t StallToMeasure(const Device& device) {
    return device.info.Has(adapter_info::kStallsToMeasure) ? CsStall : 0u;
}

// Performance tools want the time at which all work before is done.
uint32_t StallsForTime(const Device& device) {
    return StallToMeasure(device) | (device.metrics ? CsStall | StallAtPixelScoreboard : 0u) |
           (device.info.Has(adapter_info::kStallsDepthForTimes) ? DepthStall : 0u);
}

}  // namespace

void EmitImmediateWrite(Device& device, GpuAllocation& target, uint32_t offset, uint64_t value) {
    StoreBehindWork(device, WriteImmediate, target, offset, value);
}

void EmitDepthCountWrite(Device& device, GpuAllocation& target, uint32_t offset) {
    StoreBehindWork(device, DepthStall | WriteDepthCount | StallToMeasure(device), target, offset);
}

void EmitTimestampWrite(Device& device, GpuAllocation& target, uint32_t offset) {
    StoreBehindWork(device, WriteTimestamp | StallsForTime(device), target, offset);
}

}  // namespace CORE
