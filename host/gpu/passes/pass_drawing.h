// Primitives of internal passes: rectangles whose pixels a built-in kernel fills.
#pragma once

#include "host/gpu/passes/pixel_kernels.h"
#include "host/gpu/pipeline/draw.h"

namespace host {

void DrawPass(GpuContext&, CommandDwords command, const DrawCounts&, const PixelKernel&);

}  // namespace host
