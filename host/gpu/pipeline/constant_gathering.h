// Constants that the GPU collects from bound buffers, so that a kernel finds them in its registers.
#pragma once

#include "host/gpu/context.h"

namespace host {

// What commands have asked for since the last draw.
void GatherConstants(GpuContext& gpu);

}  // namespace host
