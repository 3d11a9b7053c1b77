// The depth and stencil surfaces that commands have set.
#pragma once

#include "host/gpu/surfaces/surface_image.h"

namespace host {

// One slice of them, of the view's first one on. What isn't set is empty.
//
// Depths are compared and stored as codes: the nearest number that the format has for a depth. Codes are ordered as
// their depths are.
struct DepthStencilImage {
    DepthStencilImage(GpuContext& gpu, uint32_t slice);

    uint32_t CodeOf(float value) const;
    uint32_t Depth(uint32_t x, uint32_t y, uint32_t sample) const { return depth->Read(x, y, sample)[0]; }
    uint8_t Stencil(uint32_t x, uint32_t y, uint32_t sample) const {
        return static_cast<uint8_t>(stencil->Read(x, y, sample)[0]);
    }

    std::optional<SurfaceImage> depth, stencil;
    const SurfaceFormat* depthFormat = nullptr;
    PixelRectangle extent;
    uint32_t sampleCount = 1;
    bool depthWritable = false, stencilWritable = false;  // as 3DSTATE_DEPTH_BUFFER allows
};

}  // namespace host
