// Constant buffers, as whoever else uses them has to know.
#pragma once

#include "driver/core/resources/resource.h"

namespace CORE {

// For the end of a buffer that may still be bound.
void ForgetConstantBuffer(Device& device, Resource& buffer);

}  // namespace CORE
