// Buffers that the input assembler fetches vertices or indices from.
#pragma once

#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/resource.h"

namespace CORE {

// As commands name it, from some offset on. There is nothing behind its end.
struct FetchedBuffer {
    uint8_t memoryControl;
    GpuAddress address;
    uint32_t size;
};

// The batch uses the buffer from here on.
[[gnu::always_inline]] inline FetchedBuffer FetchFrom(Device& device, Resource& buffer, uint32_t offset,
                                                      MemoryUsage usage, StateGroup group) {
    ReferenceAllocation(device, buffer.main, false);
    buffer.boundMask |= AllOf(group);
    const uint32_t size = buffer.desc.ByteSize();
    const uint32_t first = std::min(offset, size);
    return {MemoryControl(device, buffer.main, usage), AddressOf(buffer.main, buffer.currentOffset + first),
            size - first};
}

}  // namespace CORE
