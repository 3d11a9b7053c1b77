// The road to the library that measures the GPU for performance tools.
#pragma once

#include "driver/core/family.h"

namespace CORE {

struct MetricsLink {};

}  // namespace CORE
