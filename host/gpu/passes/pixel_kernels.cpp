/*
 * Stands in for the pixel shaders of internal passes. A bound kernel's address is looked up in a
 * table of numbers and functions, and the function found draws a whole rectangle: with one fill,
 * with nothing at all, or with a loop that builds a PassPixel per pixel or sample and hands it to
 * a small kernel. The small kernels read surfaces by index, work on raw 32-bit components and
 * write to a target by index. Where they do arithmetic on colours, the bits go through bit_cast to
 * float and back.
 */
#include "host/gpu/passes/pixel_kernels.h"

#include "host/gpu/commands/state_codes.h"

#include <bit>
#include <cmath>

namespace host {
namespace {

// --- whole rectangles ------------------------------------------------------------------------------------------------

// Attribute 1 of the vertices is the colour.
void ClearTarget(PassRectangle& pass) {
    const Surface& target = pass.surfaces.At(0);
    const Color& color = pass.CommonAttribute(1);
    // A null target has nothing to fill, so leave before its format or image is used.
    if (target.type == SurfaceType::Null) return;
    SurfaceImage& image = pass.surfaces.Target(0, pass.slice);
    // The rectangle may reach past the image, so only the part inside is filled. The colour is
    // encoded once for the whole area.
    const PixelRectangle area = pass.area.Cut(image.Extent());
    if (!area.IsEmpty()) image.Fill(area, EncodeTexel(*target.format, color));
}

// For passes that write depth and stencil alone.
void WriteNothing(PassRectangle&) {}

// --- one pixel at a time ---------------------------------------------------------------------------------------------

// Calls the kernel for each pixel, or for each sample of it where 3DSTATE_PS_EXTRA says so.
template <void (*kShade)(PassPixel&)>
void EachPixel(PassRectangle& pass) {
    // Both values come from remembered commands and hold for the whole rectangle. The number of
    // samples is kept as a power of two: a field of 2 gives 1 << 2 = 4 samples.
    const bool perSample = Bits(pass.gpu.Remembered(code::kPsExtra)[1], 6, 6);
    const uint32_t samples = 1u << Bits(pass.gpu.Remembered(code::kMultisample)[1], 3, 1);
    for (int32_t y = pass.area.top; y < pass.area.bottom; ++y) {
        for (int32_t x = pass.area.left; x < pass.area.right; ++x) {
            for (uint32_t sample = 0; sample < (perSample ? samples : 1); ++sample) {
                // Without shading per sample the inner loop runs once, and the empty optional
                // tells the pixel that it stands for no sample in particular.
                PassPixel pixel(pass, x, y, perSample ? std::optional(sample) : std::nullopt);
                kShade(pixel);
            }
        }
    }
}

// The same for kernels that look at the block of each pixel first.
template <void (*kShade)(PassPixel&)>
void EachPixelByItsBlock(PassRectangle& pass) {
    // ResolveOntoClear skips some pixels and shades others, which threads of single program flow
    // could not do. Refusing here comes before the first pixel is written.
    if (Bits(pass.gpu.Remembered(code::kPs)[3], 31, 31))
        throw Refusal{"with single program flow, all pixels of a thread go the same way"};
    EachPixel<kShade>(pass);
}

// Attribute 1 says where the texel lies in the source.
void CopyTexel(PassPixel& pixel) {
    const auto [x, y] = pixel.TexelAt(1);
    pixel.Write(0, pixel.Fetch(1, x, y, 0, pixel.Sample()));
}

// The target's column picks the sample. With 4 samples in the source, columns 0 to 3 read samples
// 0 to 3 and column 4 starts again at sample 0. The remainder keeps the number within the source's
// samples; attribute 1 has to stay on one texel for the length of such a run.
void ReadTileSample(PassPixel& pixel) {
    const auto [x, y] = pixel.TexelAt(1);
    pixel.Write(0, pixel.Fetch(1, x, y, 0, pixel.X() % pixel.SamplesOf(1)));
}

// The way back from ReadTileSample: the samples of a texel lie side by side in the source. With 4
// samples in the target, sample 2 of texel x = 5 comes from column 5 * 4 + 2 = 22. This needs a
// pass that runs per sample, as only the sample number tells these columns apart.
void WriteTileSample(PassPixel& pixel) {
    const auto [x, y] = pixel.TexelAt(1);
    pixel.Write(0, pixel.Fetch(1, static_cast<int32_t>(x * pixel.SamplesOf(0) + pixel.Sample()), y));
}

// A target of one component has the stencil value in its highest byte, one of two in the second.
void JoinDepthStencil(PassPixel& pixel) {
    const auto [x, y] = pixel.TexelAt(1);
    const uint32_t depth = pixel.Fetch(1, x, y, 0, pixel.Sample())[0];
    const uint32_t stencil = pixel.Fetch(2, x, y, 0, pixel.Sample())[0];
    const bool isWide = pixel.ComponentsOf(0) > 1;
    // The mask keeps whatever lies above the 24 bits of depth from mixing with stencil: depth
    // 0xABCDEF and stencil 0x12 become 0x12ABCDEF. The wide form passes both on unchanged.
    pixel.Write(0, isWide ? Color{depth, stencil} : Color{(depth & 0xFFFFFF) | stencil << 24});
}

// Takes the four components as floats and averages each by itself: 1.0 and 3.0 give 2.0. The sum
// is a double, so that little is lost before the one rounding to float at the end. The list must
// not be empty, or 0 / 0 would give NaN.
Color MeanOf(const std::vector<Color>& colors) {
    Color mean;
    for (int i = 0; i < 4; ++i) {
        double sum = 0;
        for (const Color& color : colors) sum += std::bit_cast<float>(color[i]);
        mean[i] = std::bit_cast<uint32_t>(static_cast<float>(sum / static_cast<double>(colors.size())));
    }
    return mean;
}

// The averaging is left to Filter, which gets the unrounded coordinates. r and q are there because
// a structured binding has to name all four components.
void ReduceTexels(PassPixel& pixel) {
    const auto [u, v, r, q] = pixel.Attribute(1);
    pixel.Write(0, pixel.Filter(1, u, v));
}

// Two surfaces are read at the same coordinates and count equally: 0.25 and 0.75 give 0.5.
void ReduceSlices(PassPixel& pixel) {
    const auto [u, v, r, q] = pixel.Attribute(1);
    pixel.Write(0, MeanOf({pixel.Filter(1, u, v), pixel.Filter(2, u, v)}));
}

// The surface of earlier results is as large as the target.
void CompareTexels(PassPixel& pixel) {
    const auto number = [](uint32_t bits) { return std::bit_cast<float>(bits); };
    const auto [x, y] = pixel.TexelAt(1);
    const Color color = pixel.Fetch(1, x, y);
    // The Rec. 709 weights of red, green and blue. They add up to 1, so white of 1.0 keeps a
    // brightness of 1.0.
    const float brightness = 0.2126f * number(color[0]) + 0.7152f * number(color[1]) + 0.0722f * number(color[2]);
    // The earlier result is looked up by attribute 0, the source by attribute 1, because the two
    // surfaces may differ in size.
    const auto [ownX, ownY] = pixel.TexelAt(0);
    const float change = std::abs(brightness - number(pixel.Fetch(2, ownX, ownY)[0]));
    pixel.Write(0, {std::bit_cast<uint32_t>(brightness), std::bit_cast<uint32_t>(change)});
}

// Attribute 1 is in the middle of the neighbours. Each target takes a byte of every one, side by side.
void SeparateChannels(PassPixel& pixel) {
    // The count comes from the constants of the pass. Every neighbour takes 8 bits of a 32-bit
    // result, so there is room for 4.
    const auto neighbours = static_cast<int32_t>(pixel.Constant(0));
    const auto [x, y] = pixel.TexelAt(1);
    for (uint32_t channel = 0; channel < 3; ++channel) {
        uint32_t bytes = 0;
        // With 4 neighbours and x = 10, columns 8 to 11 are read; column 8 ends up in bits 0 to 7,
        // column 11 in bits 24 to 31. For channel 1, a texel of 0x00332211 contributes 0x22.
        for (int32_t i = 0; i < neighbours; ++i)
            bytes |= (pixel.Fetch(0, x - neighbours / 2 + i, y)[0] >> 8 * channel & 0xFF) << 8 * i;
        // Surface 0 is the source in this pass, so the three channels go to 1, 2 and 3.
        pixel.Write(channel + 1, {bytes});
    }
}

// Integers have no mean that anybody would want.
template <uint32_t kSamples>
void Resolve(PassPixel& pixel) {
    const auto [x, y] = pixel.TexelAt(1);
    std::vector<Color> samples;
    for (uint32_t sample = 0; sample < kSamples; ++sample) samples.push_back(pixel.Fetch(1, x, y, 0, sample));
    // For integers sample 0 stands for the whole pixel.
    pixel.Write(0, pixel.HoldsIntegers(1) ? samples[0] : MeanOf(samples));
}

// Pixels that still count as cleared in the source are not written at all, so the target must
// already hold the right colour for them when the pass begins.
template <uint32_t kSamples>
void ResolveOntoClear(PassPixel& pixel) {
    const auto [x, y] = pixel.TexelAt(1);
    if (!pixel.IsCleared(1, x, y)) Resolve<kSamples>(pixel);
}

// The functions here take a whole rectangle, so a kernel for one pixel needs a wrapper that loops.
// One kernel may serve several numbers: CopyTexels and CopySamples share CopyTexel, and the
// remembered state decides whether it runs per sample. Resolves have their sample count fixed by
// the row.
constexpr PixelKernel kPixelKernels[] = {
    {KernelNumber::ClearTarget, ClearTarget},
    {KernelNumber::WriteDepthStencil, WriteNothing},
    {KernelNumber::CopyTexels, EachPixel<CopyTexel>},
    {KernelNumber::JoinDepthStencil, EachPixel<JoinDepthStencil>},
    {KernelNumber::ReduceTexels, EachPixel<ReduceTexels>},
    {KernelNumber::ReduceSlices, EachPixel<ReduceSlices>},
    {KernelNumber::CompareTexels, EachPixel<CompareTexels>},
    {KernelNumber::SeparateChannels, EachPixel<SeparateChannels>},
    {KernelNumber::ReadTileSamples, EachPixel<ReadTileSample>},
    {KernelNumber::WriteTileSamples, EachPixel<WriteTileSample>},
    {KernelNumber::CopySamples, EachPixel<CopyTexel>},
    {KernelNumber::JoinSamples, EachPixel<JoinDepthStencil>},
    {KernelNumber::Resolve2, EachPixel<Resolve<2>>},
    {KernelNumber::Resolve4, EachPixel<Resolve<4>>},
    {KernelNumber::Resolve8, EachPixel<Resolve<8>>},
    {KernelNumber::Resolve16, EachPixel<Resolve<16>>},
    {KernelNumber::ResolveCompressed2, EachPixelByItsBlock<Resolve<2>>},
    {KernelNumber::ResolveCompressed4, EachPixelByItsBlock<Resolve<4>>},
    {KernelNumber::ResolveCompressed8, EachPixelByItsBlock<Resolve<8>>},
    {KernelNumber::ResolveCompressed16, EachPixelByItsBlock<Resolve<16>>},
    {KernelNumber::ResolveOntoClear2, EachPixelByItsBlock<ResolveOntoClear<2>>},
    {KernelNumber::ResolveOntoClear4, EachPixelByItsBlock<ResolveOntoClear<4>>},
    {KernelNumber::ResolveOntoClear8, EachPixelByItsBlock<ResolveOntoClear<8>>},
    {KernelNumber::ResolveOntoClear16, EachPixelByItsBlock<ResolveOntoClear<16>>},
};

}  // namespace

// A null result sends DrawPrimitive on to the application's pipeline.
const PixelKernel* FindPixelKernel(const GpuContext& gpu, uint64_t address) {
    return FindKernel(gpu, address, kPixelKernels);
}

}  // namespace host
