// Many draws whose arguments lie in GPU memory. A kernel turns them into a second-level batch of primitives, which then
// runs as if the device's own batch had them.
#pragma once

#include "driver/core/device/device.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/hardware/commands/primitive.h"

namespace CORE {

// The part of a buffer from an offset to its end.
struct BufferRest {
    GpuAllocation* memory = nullptr;
    uint64_t size = 0;  // of the whole buffer
    uint64_t offset = 0;

    // The GPU reads whole dwords at their own places.
    bool Has(uint64_t bytes) const {
        return offset % sizeof(uint32_t) == 0 && offset <= size && size - offset >= bytes;
    }
};

struct IndirectDraws {
    Primitive primitive;       // what they have in common
    BufferRest arguments;      // a record for each draw; draws whose record isn't all there are left out
    uint32_t stride = 0;       // from one record to the next
    BufferRest countInMemory;  // the number of draws, if the GPU has to read it
    uint32_t drawCount = 0;    // or the most that may be
};

// Fills the batch of primitives. Failures are already reported.
HRESULT PrepareIndirectDraws(Device& device, const IndirectDraws& draws);

// Runs what was prepared last, with the draw state in force. The caller has made room for the command.
void RunIndirectDraws(Device& device);

// The second-level batch that fills the others ends with the device's own.
void EndIndirectDraws(Device& device);

// Memory is written once and then left to the GPU. What is full makes way for another piece.
struct IndirectDrawHelper {
    GpuAllocation dispatchMemory;
    CommandStream dispatches;  // a second-level batch that runs the kernel, once or more
    bool isOpen = false;       // the device's own batch has jumped to it, and it has no end yet

    GpuAllocation primitiveMemory;
    uint32_t primitivesUsed = 0;
    uint32_t preparedAt = 0;  // in primitiveMemory

    uint32_t kernel = 0;  // in the instruction heap
};

}  // namespace CORE
