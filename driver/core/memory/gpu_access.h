// What a command has to say of the memory that it names: that the batch uses it, where it lies, and how it is cached.
#pragma once

#include "driver/core/device/device.h"

namespace CORE {

// The first use by a batch, or the first that writes. Use ReferenceAllocation.
void NoteUse(Device& device, GpuAllocation& allocation, bool write);

// Makes the memory resident for the batch being written and stamps its fences. Every command that names memory needs
// this first. When there is no memory left at all, the device is lost: nobody needs to ask for a result.
[[gnu::always_inline]] inline void ReferenceAllocation(Device& device, GpuAllocation& allocation, bool write) {
    const uint64_t noted = write ? allocation.lastWriteFence : allocation.lastUseFence;
    if (noted != device.commands.batchFence) [[unlikely]]
        NoteUse(device, allocation, write);
    allocation.isInWriteCaches |= write;
}

// The same for memory that the driver itself uses in one batch after another. From the first on it stays resident, and
// needs no place in the ring of what may be evicted.
void KeepResident(Device& device, GpuAllocation& allocation);
inline void ReferenceOwnMemory(Device& device, GpuAllocation& allocation) {
    if (!allocation.isResident) [[unlikely]]
        KeepResident(device, allocation);
    allocation.lastUseFence = allocation.lastWriteFence = device.commands.batchFence;
}

// How the GPU caches the memory that a command names: by what the command uses it for, or else by what it is.
inline uint8_t MemoryControl(const Device& device, MemoryUsage usage) {
    return device.memory.policies.cacheControl[static_cast<uint8_t>(usage)];
}
inline uint8_t MemoryControl(const Device& device, const GpuAllocation& allocation, MemoryUsage usage) {
    return MemoryControl(device, usage) | allocation.hasControlBit;
}
inline uint8_t MemoryControl(const Device& device, const GpuAllocation& allocation) {
    return MemoryControl(device, allocation, allocation.usage);
}

// Whether commands reach memory in the global address space for this access.
inline bool IsGlobalAddress(const Device& device, MemoryUsage access) {
    return device.memory.policies.isGlobal[static_cast<uint8_t>(access)];
}

// Whether the batch being written uses the memory: to wait for it would need a flush.
inline bool IsInBatch(const Device& device, const GpuAllocation& allocation) {
    return allocation.lastUseFence >= device.commands.batchFence;
}

// Whether the GPU has still to pass the batch of this fence. A refused one never runs, but what it would have used may
// be in use by the one before. Once that is over it stays so, whatever is submitted later.
inline bool IsPending(const Device& device, uint64_t fence) {
    const CommandBuffer& commands = device.commands;
    if (fence >= commands.batchFence) return true;
    const uint64_t completed = CompletedFence(device.memory);
    if (fence <= completed) return false;
    if (completed >= commands.skippedFence) [[likely]]
        return true;
    return fence > commands.passedFence && commands.lastSubmittedFence > completed;
}

// Whether the GPU is gone, though nobody may have heard of it yet: all fences show all ones then.
inline bool IsGone(const Device& device) {
    return device.removed || CompletedFence(device.memory) == UINT64_MAX;
}

// Whether the GPU may still use the memory.
inline bool IsBusy(const Device& device, const GpuAllocation& allocation) {
    return IsPending(device, allocation.lastUseFence);
}

// Lets the kernel driver take the memory away until a batch uses it again. The GPU must have passed its last use, and
// the caller holds Memory::residency.
HRESULT EvictAllocation(Device& device, GpuAllocation& allocation);

// The same for so many bytes of what no batch after `lastUse` has used, the oldest first; what is missing then stays in
// `bytes`. Waits for the GPU where it must, and other threads go on meanwhile.
HRESULT EvictOldest(Device& device, uint64_t lastUse, uint64_t& bytes);

}  // namespace CORE
