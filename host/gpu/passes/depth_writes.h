// What internal passes do to depth and stencil: by drawing rectangles, and by operations on whole blocks.
#pragma once

#include "host/gpu/passes/pass_pixel.h"

namespace host {

// Fixed-function work of a rectangle, beside its kernel.
void WriteDepthStencil(const PassRectangle& pass);

}  // namespace host
