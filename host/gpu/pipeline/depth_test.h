// Depth and stencil tests of single samples.
#pragma once

#include "host/gpu/surfaces/depth_stencil.h"

#include <map>

namespace host {

class DepthTest {
public:
    explicit DepthTest(GpuContext& gpu);

    // True when the sample passes. Writes depth and stencil as the state says.
    bool Run(uint32_t slice, uint32_t x, uint32_t y, uint32_t sample, float depth, bool isFront,
             std::optional<uint8_t> reference = {});

    // The least step of the bound format, near a depth; 0 without a depth buffer.
    float StepNear(float depth) const;

private:
    struct Face {
        uint32_t function, fail, depthFail, pass;
        uint8_t testMask, writeMask, reference;
    };

    GpuContext& gpu_;
    bool testsDepth_, writesDepth_, testsStencil_, writesStencil_;
    uint32_t depthFunction_;
    std::array<Face, 2> faces_;  // front, back
    uint32_t depthFormat_;
    bool hasBuffer_;
    std::map<uint32_t, DepthStencilImage> images_;  // by slice
};

}  // namespace host
