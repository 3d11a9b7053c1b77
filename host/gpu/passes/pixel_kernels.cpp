#include "host/gpu/passes/pixel_kernels.h"

#include "host/gpu/commands/state_codes.h"

namespace host {
namespace {

// --- whole rectangles ------------------------------------------------------------------------------------------------

// Attribute 1 of the vertices is the colour.
void ClearTarget(PassRectangle& pass) {
    const Surface& target = pass.surfaces.At(0);
    const Color& color = pass.CommonAttribute(1);
    if (target.type == SurfaceType::Null) return;
    SurfaceImage& image = pass.surfaces.Target(0, pass.slice);
    const PixelRectangle area = pass.area.Cut(image.Extent());
    if (!area.IsEmpty()) image.Fill(area, EncodeTexel(*target.format, color));
}

// For passes that write depth and stencil alone.
void WriteNothing(PassRectangle&) {}

// --- one pixel at a time ---------------------------------------------------------------------------------------------

// Calls the kernel for each pixel, or for each sample of it where 3DSTATE_PS_EXTRA says so.
template <void (*kShade)(PassPixel&)>
void EachPixel(PassRectangle& pass) {
    const bool perSample = Bits(pass.gpu.Remembered(code::kPsExtra)[1], 6, 6);
    const uint32_t samples = 1u << Bits(pass.gpu.Remembered(code::kMultisample)[1], 3, 1);
    for (int32_t y = pass.area.top; y < pass.area.bottom; ++y) {
        for (int32_t x = pass.area.left; x < pass.area.right; ++x) {
            for (uint32_t sample = 0; sample < (perSample ? samples : 1); ++sample) {
                PassPixel pixel(pass, x, y, perSample ? std::optional(sample) : std::nullopt);
                kShade(pixel);
            }
        }
    }
}

// Attribute 1 says where the texel lies in the source.
void CopyTexel(PassPixel& pixel) {
    const auto [x, y] = pixel.TexelAt(1);
    pixel.Write(0, pixel.Fetch(1, x, y, 0, pixel.Sample()));
}

// A target of one component has the stencil value in its highest byte, one of two in the second.
void JoinDepthStencil(PassPixel& pixel) {
    const auto [x, y] = pixel.TexelAt(1);
    const uint32_t depth = pixel.Fetch(1, x, y, 0, pixel.Sample())[0];
    const uint32_t stencil = pixel.Fetch(2, x, y, 0, pixel.Sample())[0];
    const bool isWide = pixel.ComponentsOf(0) > 1;
    pixel.Write(0, isWide ? Color{depth, stencil} : Color{(depth & 0xFFFFFF) | stencil << 24});
}

constexpr PixelKernel kKernels[] = {
    {KernelNumber::ClearTarget, ClearTarget},
    {KernelNumber::WriteDepthStencil, WriteNothing},
    {KernelNumber::CopyTexels, EachPixel<CopyTexel>},
    {KernelNumber::JoinDepthStencil, EachPixel<JoinDepthStencil>},
};

}  // namespace

const PixelKernel* FindPixelKernel(const GpuContext& gpu, uint64_t address) {
    return FindKernel(gpu, address, kKernels);
}

}  // namespace host
