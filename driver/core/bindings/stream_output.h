// Buffers that take vertices on their way to the rasterizer. Beside each, the GPU keeps how many bytes it has filled:
// appending goes on from there, and DrawAuto draws as much.
#pragma once

#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/resource.h"

namespace CORE {

// Where a buffer that can take stream output has this number.
inline GpuAddress FilledSizeAddress(Device& device, Resource& buffer, bool write) {
    ReferenceAllocation(device, buffer.filledSize->memory, write);
    return AddressOf(buffer.filledSize->memory);
}

}  // namespace CORE
