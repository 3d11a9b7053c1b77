// Flushes, invalidations and stalls that are written once and then known to be done until the next primitive.
#pragma once

#include "driver/core/device/device.h"

namespace CORE {

enum class Barrier : uint8_t {
    CsStall,
    DepthStall,
    RenderTargetFlush,
    DepthCacheFlush,
    DataCacheFlush,
    FullCacheFlush,
    ReadCacheInvalidate,
    VertexFetchInvalidate,
    TextureInvalidate,
    TargetStates,  // Kin11, by FlushTargetStateCache
};

// What one barrier may take of the stream, with what has to come before it.
inline constexpr uint32_t kBarrierBytes = 72;

// Writes the barrier unless CommandBuffer::pendingFlushBits says that it is already done.
void EmitBarrier(Device& device, Barrier barrier);

// Writes it whatever was written before.
void ForceBarrier(Device& device, Barrier barrier);

// Before commands that read memory: what this batch has written there leaves the caches, and what readers have kept of
// the old contents is forgotten. Room for two barriers must be there.
void FlushWrites(Device& device, GpuAllocation& memory);

// After a primitive or a walker, no earlier barrier counts any more.
inline void ForgetBarriers(Device& device) {
    device.commands.pendingFlushBits = 0;
}

// Values that the GPU stores once the work before them is done.
void EmitImmediateWrite(Device& device, GpuAllocation& target, uint32_t offset, uint64_t value);
void EmitDepthCountWrite(Device& device, GpuAllocation& target, uint32_t offset);
void EmitTimestampWrite(Device& device, GpuAllocation& target, uint32_t offset);

}  // namespace CORE
