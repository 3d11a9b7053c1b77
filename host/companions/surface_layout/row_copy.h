// Copies between rows in plain memory, `pitch` bytes apart, and a surface of any tile mode.
#pragma once

#include "companions/surface_layout.h"

namespace host {

// False, and nothing copied, when the rectangle is not inside the surface.
bool CopyToSurface(const SurfaceLayout& layout, std::byte* surface, const LayoutRectangle& rectangle,
                   const std::byte* rows, uint32_t pitch);
bool CopyFromSurface(const SurfaceLayout& layout, const std::byte* surface, const LayoutRectangle& rectangle,
                     std::byte* rows, uint32_t pitch);

}  // namespace host
