// An address that the GPU sees; 48 bits count.
#pragma once

#include "driver/core/family.h"

namespace CORE {
using GpuAddress = uint64_t;
}
