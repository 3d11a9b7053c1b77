/*
 * Carries out a recognised pixel kernel directly: a clear becomes a single rectangle fill.
 * FindPixelKernel looks an address up in the table of these functions.
 */
#include "host/gpu/pixel_kernels.h"

namespace host {
namespace {

// Attribute 1 of the vertices is the colour.
void ClearTarget(const PassRectangle& pass) {
    const uint32_t slot = pass.firstAttribute + 1;
    const Color& color = pass.corners[0].slots[slot];
    // One fill has one colour, so corners that differ can't be served.
    for (const Vertex& corner : pass.corners)
        if (corner.slots[slot] != color) throw Refusal{"the corners of a clear carry different colours"};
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
