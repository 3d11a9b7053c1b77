#include "host/gpu/passes/pixel_kernels.h"

namespace host {
namespace {

// Attribute 1 of the vertices is the colour.
void ClearTarget(const PassRectangle& pass) {
    const Color& color = pass.Attribute(pass.corners[0], 1);
    for (const Vertex& corner : pass.corners)
        if (pass.Attribute(corner, 1) != color) throw Refusal{"the corners of a clear carry different colours"};
    FillRectangle(pass.gpu, pass.target, pass.slice, pass.area, EncodeTexel(*pass.target.format, color));
}

constexpr PixelKernel kKernels[] = {
    {KernelNumber::ClearTarget, ClearTarget},
};

}  // namespace

const PixelKernel* FindPixelKernel(const GpuContext& gpu, uint64_t address) {
    return FindKernel(gpu, address, kKernels);
}

}  // namespace host
