// What every batch begins with, and what follows when its heaps move.
#pragma once

#include "driver/core/device/device.h"

namespace CORE {

// Registers, bases, pools and shares that every batch begins with. The GPU keeps nothing else from the batch before.
void EmitStartState(Device& device);

// Where the GPU saves the threads of kernels that it stops, and how. Nothing on adapters that never do.
inline constexpr uint32_t kThreadSavingBytes = 6 * sizeof(uint32_t);
void EmitThreadSaving(Device& device);

// Tells the GPU where the heaps begin, after any of them has moved.
inline constexpr uint32_t kHeapBasesBytes = 512;
void EmitHeapBases(Device& device);

// Every window of the surface heap begins with the surface that unbound slots lead to.
void WriteNullSurfaces(Device& device);

// The pools of the resource streamer, which serves drawing alone.
void SwitchPoolsOn(Device& device);
void SwitchPoolsOff(Device& device);

}  // namespace CORE
