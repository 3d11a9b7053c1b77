// The pixel kernels of internal passes. The GPU knows them by number, and each is a small function here: most work on
// one pixel at a time,
//
//     void CopyTexel(PassPixel& pixel) {
//         const auto [x, y] = pixel.TexelAt(1);
//         pixel.Write(0, pixel.Fetch(1, x, y));
//     }
//
// A new one is that function and its row in kPixelKernels.
#pragma once

#include "host/gpu/passes/kernels.h"
#include "host/gpu/passes/pass_pixel.h"

namespace host {

struct PixelKernel {
    KernelNumber number;
    void (*draw)(PassRectangle&);
};

// Null for an application's kernel.
const PixelKernel* FindPixelKernel(const GpuContext& gpu, uint64_t address);

}  // namespace host
