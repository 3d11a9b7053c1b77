// Code that the GPU runs by itself when it stops a compute kernel in the middle, to save its threads.
#pragma once

#include "driver/core/memory/gpu_allocation.h"

namespace CORE {

// Empty allocations: there is no such code, or it needs no data.
struct SystemRoutineMemory {
    bool isPrepared = false;  // the library was asked, whatever it said
    GpuAllocation code;
    GpuAllocation data;  // which kernels of all stages find in their tables
};

// For every use of a compute shader, on the device's thread. Adapters that never stop a kernel need no routine, and
// without memory there is none either.
void PrepareSystemRoutine(Device& device);

// Tells the GPU where the code lies, if there is any. The caller has made room.
void PointToSystemRoutine(Device& device);

}  // namespace CORE
