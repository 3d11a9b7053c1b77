// Lays surfaces out: pitches, distances and sizes from a request. Where texels lie inside follows from
// host/placement.
#pragma once

#include "companions/surface_layout.h"
#include "host/placement/surface_placement.h"

#include <optional>

namespace host {

// Nothing when the request asks for something that no surface state could describe.
std::optional<SurfaceLayout> LayOut(const LayoutRequest& request);

// One plane of a laid-out surface, as a surface state of it would say.
SurfaceShape ShapeOf(const SurfaceLayout& layout, uint32_t plane = 0);

// Array slices with their cube faces, or depth slices of a mip.
uint32_t SliceCount(const LayoutRequest& request, uint32_t mip);

}  // namespace host
