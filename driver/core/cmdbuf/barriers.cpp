#include "driver/core/cmdbuf/barriers.h"

#include "driver/core/hardware/commands/pipe_control.h"
#include "driver/core/memory/gpu_access.h"

namespace CORE {
namespace {

// A barrier is done when all `skip` bits of CommandBuffer::pendingFlushBits are set; writing it sets its own. One that
// stores a value is known to be complete once the value is there.
struct BarrierRow {
    uint32_t skip;
    uint32_t set;
    uint32_t flags;
};

constexpr uint32_t kFlush = CsStall | WriteImmediate;

// In the order of Barrier.
constexpr BarrierRow kBarriers[] = {
    // clang-format off
    {0x0001, 0x0005, CsStall | StallAtPixelScoreboard},
    {0x0002, 0x0042, DepthStall | DepthCacheFlush},
    {0x0020, 0x0031, kFlush | RenderTargetFlush},
    {0x0040, 0x0051, kFlush | DepthCacheFlush},
    {0x0080, 0x0091, kFlush | DataCacheFlush},
    {0x00E0, 0x00F1, kFlush | RenderTargetFlush | DepthCacheFlush | DataCacheFlush},
    {0x1F00, 0x1F00, StateInvalidate | ConstantInvalidate | VertexFetchInvalidate | TextureInvalidate | InstructionInvalidate},
    {0x0400, 0x0400, VertexFetchInvalidate},
    {0x0800, 0x0800, TextureInvalidate},
    {0x0010, 0x0010, RenderTargetFlush | StallAtPixelScoreboard | WriteImmediate},
    // clang-format on
};
static_assert(std::size(kBarriers) == static_cast<size_t>(Barrier::TargetStates) + 1);

// Some adapters want more than the table.
BarrierRow RowFor(const AdapterInfo& info, Barrier barrier) {
    BarrierRow row = kBarriers[static_cast<size_t>(barrier)];
    if constexpr (kFamily == Family::Kin11) {
        const bool isFlush = row.flags & CsStall && row.flags & (RenderTargetFlush | DepthCacheFlush);
        if (isFlush && info.Has(adapter_info::kFlushesTileCache)) {
            row.flags |= TileCacheFlush | RenderTargetFlush | DepthCacheFlush;
            row.set |= 0x60;
        }
    } else if (row.flags & VertexFetchInvalidate && info.Has(adapter_info::kInvalidatesWithWrite)) {
        row.flags |= WriteImmediate | (info.GpuUsesCpuAddresses() ? CsStall | RenderTargetFlush : 0);
    }
    return row;
}

void EmitPostSyncWrite(Device& device, uint32_t flags, GpuAllocation& target, uint32_t offset, uint64_t value) {
    ReferenceAllocation(device, target, true);
    device.commands.stream.Write(
        PipeControl{flags, AddressOf(target, offset), value, IsGlobalAddress(device, MemoryUsage::PostSyncWrite)});
}

}  // namespace

void EmitBarrier(Device& device, Barrier barrier) {
    CommandBuffer& commands = device.commands;
    const uint32_t skip = kBarriers[static_cast<size_t>(barrier)].skip;
    if ((commands.pendingFlushBits & skip) == skip) return;
    const AdapterInfo& info = device.adapter.info;
    const BarrierRow row = RowFor(info, barrier);
    if (barrier == Barrier::ReadCacheInvalidate) EmitBarrier(device, Barrier::CsStall);
    if (kFamily == Family::Kin9 && row.flags & VertexFetchInvalidate && info.Has(adapter_info::kInvalidatesAfterEmpty))
        commands.stream.Write(PipeControl{});
    commands.pendingFlushBits |= row.set;

    if (row.flags & WriteImmediate)
        EmitPostSyncWrite(device, row.flags, commands.markers, FlushMarker, 0);
    else
        commands.stream.Write(PipeControl{row.flags});
}

void ForceBarrier(Device& device, Barrier barrier) {
    device.commands.pendingFlushBits &= ~kBarriers[static_cast<size_t>(barrier)].skip;
    EmitBarrier(device, barrier);
}

void FlushWrites(Device& device, GpuAllocation& memory) {
    if (!std::exchange(memory.isInWriteCaches, false) || memory.lastWriteFence != device.commands.batchFence) return;
    EmitBarrier(device, Barrier::FullCacheFlush);
    EmitBarrier(device, Barrier::ReadCacheInvalidate);
}

void EmitImmediateWrite(Device& device, GpuAllocation& target, uint32_t offset, uint64_t value) {
    EmitPostSyncWrite(device, WriteImmediate, target, offset, value);
}

void EmitDepthCountWrite(Device& device, GpuAllocation& target, uint32_t offset) {
    EmitPostSyncWrite(device, DepthStall | WriteDepthCount, target, offset, 0);
}

void EmitTimestampWrite(Device& device, GpuAllocation& target, uint32_t offset) {
    EmitPostSyncWrite(device, WriteTimestamp, target, offset, 0);
}

}  // namespace CORE
