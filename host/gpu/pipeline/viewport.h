// Where a draw's pixels may lie.
#pragma once

#include "host/gpu/surfaces/surface.h"

#include <optional>

namespace host {

struct Viewport {
    std::array<float, 3> scale = {1, 1, 1}, offset{};  // from clip space to pixels
    std::array<float, 4> guardBand{};                  // in clip space: left, right, top, bottom
    PixelRectangle area;                               // of viewport, scissor and drawing rectangle
    float minimumDepth = 0, maximumDepth = 1;
};

// Pixels whose centres lie behind an edge.
int32_t FirstPixel(float edge);

// From corners that both lie inside, y in the high half.
PixelRectangle InclusiveRectangle(uint32_t minimum, uint32_t maximum);

// What a viewport and its scissor leave.
PixelRectangle ViewportArea(const GpuContext& gpu, uint32_t index);

// Read when a primitive first names them.
class Viewports {
public:
    explicit Viewports(const GpuContext& gpu) : gpu_(gpu) {}

    const Viewport& operator[](uint32_t index);

private:
    const GpuContext& gpu_;
    std::array<std::optional<Viewport>, 16> viewports_;
};

}  // namespace host
