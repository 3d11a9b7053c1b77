// The steps in a batch's life, for this folder alone.
#pragma once

#include "driver/core/device/device.h"

namespace CORE {

// Begins the batch of CommandBuffer::batchFence in the memory at hand.
void StartBatch(Device& device);

// Registers, bases, pools and shares that every batch begins with. The GPU keeps nothing else from the batch before.
void EmitStartState(Device& device);

// Tells the GPU where the heaps begin, after any of them has moved.
inline constexpr uint32_t kHeapBasesBytes = 512;
void EmitHeapBases(Device& device);

// The pools of the resource streamer, which serves drawing alone.
void SwitchPoolsOn(Device& device);
void SwitchPoolsOff(Device& device);

// Ends the batch for one with the heaps that are wanted now. What holds no commands yet just begins again.
HRESULT RenewBatch(Device& device);

// What was sent and pointed into heaps that are gone.
void LoseState(Device& device, StateMask groups);

// A value that tells whoever looks into the memory how far the GPU has come.
void EmitMark(Device& device, GpuAllocation& memory, uint64_t offset, uint64_t value);

// Lets the surface-layout library write commands of its own.
HRESULT AttachToLayoutLibrary(Device& device);

}  // namespace CORE
