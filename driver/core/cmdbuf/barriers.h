// Flushes, invalidations and stalls that are written once and then known to be done until there is more to wait for.
#pragma once

#include "driver/core/device/device.h"

#include <array>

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

// Bits of CommandBuffer::doneBarriers.
enum DoneBarrier : uint32_t {
    StallDone = 0x1,
    DepthStallDone = 0x2,
    WriteDone = 0x10,  // of a value that tells when the barrier is complete
    TargetFlushDone = 0x20,
    DepthFlushDone = 0x40,
    DataFlushDone = 0x80,
    AllFlushesDone = TargetFlushDone | DepthFlushDone | DataFlushDone,
    VertexFetchInvalidated = 0x400,
    TexturesInvalidated = 0x800,
    AllReadCachesInvalidated = 0x1F00,
    MayJoinDispatch = 0x10000,  // no barrier: no primitive came since the last dispatch for indirect draws
    NoWorkYet = 0x20000,        // no barrier: the batch has no primitives, walkers or copies by commands
};

// By Barrier: it is done when all of these are.
inline constexpr std::array<uint32_t, 10> kDoneWith = {
    StallDone,      DepthStallDone,           TargetFlushDone,        DepthFlushDone,      DataFlushDone,
    AllFlushesDone, AllReadCachesInvalidated, VertexFetchInvalidated, TexturesInvalidated, WriteDone,
};

// What one barrier may take of the stream, with what has to come before it.
inline constexpr uint32_t kBarrierBytes = 72;

// Writes it whatever was written before.
void ForceBarrier(Device& device, Barrier barrier);

// Writes it unless it is done already.
inline void EmitBarrier(Device& device, Barrier barrier) {
    const uint32_t bits = kDoneWith[static_cast<size_t>(barrier)];
    if ((device.commands.doneBarriers & bits) != bits) ForceBarrier(device, barrier);
}

// Before commands that read memory: what this batch has written there leaves the caches, and what readers have kept of
// the old contents is forgotten. Room for two barriers must be there.
void FlushWriteCaches(Device& device, GpuAllocation& memory);
inline void FlushWrites(Device& device, GpuAllocation& memory) {
    if (memory.isInWriteCaches) [[unlikely]]
        FlushWriteCaches(device, memory);
}

// After a primitive or a walker, no earlier barrier counts any more.
inline void ForgetBarriers(Device& device) {
    device.commands.doneBarriers = 0;
}

// Values that the GPU stores once the work before them is done.
void EmitImmediateWrite(Device& device, GpuAllocation& target, uint32_t offset, uint64_t value);
void EmitDepthCountWrite(Device& device, GpuAllocation& target, uint32_t offset);
void EmitTimestampWrite(Device& device, GpuAllocation& target, uint32_t offset);

}  // namespace CORE
