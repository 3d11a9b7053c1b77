/*
 * Ties each kernel number to the sizes of its binaries and to the pass commands that supply what
 * the kernel reads. Passes take a kernel from here and choose a binary by how many pixels run at
 * once. A kernel only refers to its commands, so those have to be constants that last as long as
 * the program, like the ones below.
 */
#include "driver/core/passes/builtin_kernels.h"

namespace CORE {
namespace {

// A kernel always knows its own pixel, and what all corners of a rectangle carry alike: kPlainPass is enough for that.
// Those that read an attribute at each pixel, as a rule the texel that belongs there, have it interpolated.
constexpr PassCommands kInterpolating{{.wm = {.barycentrics = kPerspectivePixel}}};
// The kernel runs once for each sample instead of once for each pixel, so every sample can get a
// value of its own.
constexpr PassCommands kForEachSample{{
    .wm = {.barycentrics = kPerspectivePixel},
    .pixelExtra = {.perSample = true},
}};
// Pixels go different ways, by what their blocks are.
constexpr PassCommands kOfCompressed{{
    .wm = {.barycentrics = kPerspectivePixel},
    .pixel = {.singleProgramFlow = false},
}};
// These kernels may also drop pixels, which the pixel stage has to be told beforehand.
constexpr PassCommands kOntoClear{{
    .wm = {.barycentrics = kPerspectivePixel},
    .pixelExtra = {.killsPixels = true},
    .pixel = {.singleProgramFlow = false},
}};
// For a kernel that reads nothing from the corners of its rectangle.
constexpr PassCommands kWithoutAttribute{{.hasAttribute = false}};

}  // namespace

// The sizes are bytes for 8, 16 and 32 pixels. Here 0 means no binary for 8, and the 64 bytes for
// 16 are 16 dwords; the one for 32 is left out and so is empty too.
const BuiltinKernel kClearTargetKernel = KernelOf<KernelNumber::ClearTarget, 0, 64>(kPlainPass);
const BuiltinKernel kWriteDepthStencilKernel = KernelOf<KernelNumber::WriteDepthStencil, 0, 64>(kWithoutAttribute);
// Besides the resolves, only this kernel has a binary for 32 pixels.
const BuiltinKernel kCopyTexelsKernel = KernelOf<KernelNumber::CopyTexels, 64, 64, 192>(kInterpolating);
const BuiltinKernel kCopySamplesKernel = KernelOf<KernelNumber::CopySamples, 128, 128>(kForEachSample);
const BuiltinKernel kJoinDepthStencilKernel = KernelOf<KernelNumber::JoinDepthStencil, 192, 128>(kInterpolating);
// Has the sizes of kJoinDepthStencilKernel, but runs for each sample.
const BuiltinKernel kJoinSamplesKernel = KernelOf<KernelNumber::JoinSamples, 192, 128>(kForEachSample);

const BuiltinKernel kReduceTexelsKernel = KernelOf<KernelNumber::ReduceTexels, 64, 64>(kInterpolating);
const BuiltinKernel kReduceSlicesKernel = KernelOf<KernelNumber::ReduceSlices, 128, 128>(kInterpolating);
const BuiltinKernel kCompareTexelsKernel = KernelOf<KernelNumber::CompareTexels, 192, 192>(kInterpolating);
const BuiltinKernel kSeparateChannelsKernel = KernelOf<KernelNumber::SeparateChannels, 192, 320>(kInterpolating);

const BuiltinKernel kReadTileSamplesKernel = KernelOf<KernelNumber::ReadTileSamples, 384, 448>(kInterpolating);
// Writing goes sample by sample, whereas the reading kernel above runs once per pixel.
const BuiltinKernel kWriteTileSamplesKernel = KernelOf<KernelNumber::WriteTileSamples, 128, 192>(kForEachSample);

// Three groups of four, each in the order 2, 4, 8 and 16 samples: plain, compressed, onto clear.
// ResolveCompressed8 is therefore at 4 + 2 = 6. Anything that finds a kernel by its place depends
// on this order.
const std::array<BuiltinKernel, 12> kResolveKernels = {
    KernelOf<KernelNumber::Resolve2, 320, 320, 640>(kInterpolating),
    KernelOf<KernelNumber::Resolve4, 448, 512, 1024>(kInterpolating),
    KernelOf<KernelNumber::Resolve8, 768, 896, 1792>(kInterpolating),
    KernelOf<KernelNumber::Resolve16, 1344, 1600, 3200>(kInterpolating),
    KernelOf<KernelNumber::ResolveCompressed2, 512, 576, 1152>(kOfCompressed),
    KernelOf<KernelNumber::ResolveCompressed4, 832, 960, 1920>(kOfCompressed),
    KernelOf<KernelNumber::ResolveCompressed8, 1472, 1728, 3456>(kOfCompressed),
    KernelOf<KernelNumber::ResolveCompressed16, 2752, 3264, 6528>(kOfCompressed),
    KernelOf<KernelNumber::ResolveOntoClear2, 576, 704, 1408>(kOntoClear),
    KernelOf<KernelNumber::ResolveOntoClear4, 896, 1088, 2176>(kOntoClear),
    KernelOf<KernelNumber::ResolveOntoClear8, 1536, 1856, 3712>(kOntoClear),
    KernelOf<KernelNumber::ResolveOntoClear16, 2816, 3392, 6784>(kOntoClear),
};

}  // namespace CORE
