// Kin9 keeps vertices that it has fetched, whatever is written to their memory meanwhile.
#pragma once

#include "driver/core/bindings/bindings.h"
#include "driver/core/cmdbuf/barriers.h"

namespace CORE {

// Once a batch is enough: what the CPU writes is there before the batch runs, and FlushWrites looks after the GPU.
inline void ForgetOldVertices(Device& device) {
    const uint64_t batch = device.commands.batchFence;
    if (std::exchange(device.bindings.vertexFetchBatch, batch) != batch)
        EmitBarrier(device, Barrier::VertexFetchInvalidate);
}

}  // namespace CORE
