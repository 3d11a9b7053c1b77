// Kin9 keeps vertices that it has fetched, whatever is written to their memory meanwhile.
#pragma once

#include "driver/core/cmdbuf/barriers.h"

namespace CORE {

// Once a batch is enough: what the CPU writes is there before the batch runs, and FlushWrites looks after the GPU.
inline void ForgetOldVertices(Device& device) {
    if (std::exchange(device.commands.fetchesOldVertices, false)) EmitBarrier(device, Barrier::VertexFetchInvalidate);
}

}  // namespace CORE
