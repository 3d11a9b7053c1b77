// Constant buffers, as whoever else uses them has to know.
#pragma once

#include "driver/core/resources/resource.h"

namespace CORE {

// For the end of a buffer that may still be bound.
void ForgetConstantBuffer(Device& device, Resource& buffer);

// For dispatches that run as one: lets the kernel read on behind the bound constants, where the next dispatches have
// theirs. The caller has made room for a surface.
void LengthenComputeConstants(Device& device, uint32_t slot, uint32_t bytes);

}  // namespace CORE
