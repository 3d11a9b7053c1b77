// The buffers that the driver allocates for itself.
#pragma once

#include "driver/core/memory/gpu_allocation.h"

namespace CORE {

enum class AllocationKind : uint32_t {
    CommandBuffer = 1,
    Scratch = 2,
    DynamicHeap = 4,
    SurfaceHeap = 8,
    ShaderKernel = 0x10,
    BindingTablePool = 0x20,
    GatherPool = 0x40,
    InstructionHeap = 0x100,
    VertexRing = 0x200,
    DataBlob = 0x400,
    SaveArea = 0x8000,
};

enum class MemorySource : uint8_t {
    KernelDriver,
    SystemMemory,  // the driver's own; Kin11 has no use for it and ignores it
};

// Creates a buffer that only the driver uses: laid out, allocated, mapped, and filled when there is initial data.
// Without a size nothing is created. On failure the allocation stays empty.
HRESULT CreateInternalAllocation(Device& device, AllocationKind kind, uint64_t size, GpuAllocation& allocation,
                                 const void* initialData = nullptr, MemorySource source = MemorySource::KernelDriver);

// Gives the allocation larger or smaller memory with other contents. On failure it keeps what it has.
HRESULT ResizeInternalAllocation(Device& device, AllocationKind kind, uint64_t size, GpuAllocation& allocation);

}  // namespace CORE
