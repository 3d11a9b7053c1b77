// The steps in a batch's life. Whoever only wants it submitted needs flush.h.
#pragma once

#include "driver/core/device/device.h"

namespace CORE {

// Whether a flush would have nothing to submit.
bool IsEmpty(const CommandBuffer& commands);

// For whoever needs the batch's fence: a flush submits it then, even without commands.
inline void AwaitBatch(CommandBuffer& commands) {
    commands.startStateEnd = 0;
}

// Begins the batch of CommandBuffer::batchFence in the memory at hand.
void StartBatch(Device& device);

// Ends the batch for one with the heaps that are wanted now. What holds no commands yet just begins again.
HRESULT RenewBatch(Device& device);

// What was sent and pointed into heaps that are gone.
void LoseState(Device& device, StateMask groups);

// A value that tells whoever looks into the memory how far the GPU has come.
void EmitMark(Device& device, GpuAllocation& memory, uint64_t offset, uint64_t value,
              MemoryUsage access = MemoryUsage::FenceStore);

}  // namespace CORE
