// Draws whose arguments lie in buffers: one, or as many as an application has asked for at once.
#pragma once

#include "driver/core/cmdbuf/indirect_draws.h"

namespace CORE {

// A number of primitives that the CPU has to know. Waits for the GPU; what can't be read is 0.
uint32_t ReadForDraw(Device& device, GpuAllocation& memory, uint64_t offset, ErrorSite site);

// Carries out the request that waits, if there is one, and answers whether there was.
bool RunMultiDraw(Device& device);

}  // namespace CORE
