// The surface-layout library's way into the batch being written.
#pragma once

#include "ddi/types.h"
#include "driver/core/family.h"

namespace CORE {

struct Device;

// Lets the library write commands of its own.
HRESULT AttachToLayoutLibrary(Device& device);

}  // namespace CORE
