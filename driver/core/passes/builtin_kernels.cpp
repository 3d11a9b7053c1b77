#include "driver/core/passes/builtin_kernels.h"

namespace CORE {

const BuiltinKernel kClearTargetKernel = KernelOf<KernelNumber::ClearTarget, 0, 64>();
const BuiltinKernel kWriteDepthStencilKernel = KernelOf<KernelNumber::WriteDepthStencil, 0, 64>();
const BuiltinKernel kCopyTexelsKernel = KernelOf<KernelNumber::CopyTexels, 64, 64, 192>();
const BuiltinKernel kCopySamplesKernel = KernelOf<KernelNumber::CopySamples, 128, 128>();
const BuiltinKernel kJoinDepthStencilKernel = KernelOf<KernelNumber::JoinDepthStencil, 192, 128>();
const BuiltinKernel kJoinSamplesKernel = KernelOf<KernelNumber::JoinSamples, 192, 128>();

const BuiltinKernel kReduceTexelsKernel = KernelOf<KernelNumber::ReduceTexels, 64, 64>();
const BuiltinKernel kReduceSlicesKernel = KernelOf<KernelNumber::ReduceSlices, 128, 128>();
const BuiltinKernel kCompareTexelsKernel = KernelOf<KernelNumber::CompareTexels, 192, 192>();
const BuiltinKernel kSeparateChannelsKernel = KernelOf<KernelNumber::SeparateChannels, 192, 320>();

const BuiltinKernel kReadTileSamplesKernel = KernelOf<KernelNumber::ReadTileSamples, 384, 448>();
const BuiltinKernel kWriteTileSamplesKernel = KernelOf<KernelNumber::WriteTileSamples, 128, 192>();

const std::array<BuiltinKernel, 12> kResolveKernels = {
    KernelOf<KernelNumber::Resolve2, 320, 320, 640>(),
    KernelOf<KernelNumber::Resolve4, 448, 512, 1024>(),
    KernelOf<KernelNumber::Resolve8, 768, 896, 1792>(),
    KernelOf<KernelNumber::Resolve16, 1344, 1600, 3200>(),
    KernelOf<KernelNumber::ResolveCompressed2, 512, 576, 1152>(),
    KernelOf<KernelNumber::ResolveCompressed4, 832, 960, 1920>(),
    KernelOf<KernelNumber::ResolveCompressed8, 1472, 1728, 3456>(),
    KernelOf<KernelNumber::ResolveCompressed16, 2752, 3264, 6528>(),
    KernelOf<KernelNumber::ResolveOntoClear2, 576, 704, 1408>(),
    KernelOf<KernelNumber::ResolveOntoClear4, 896, 1088, 2176>(),
    KernelOf<KernelNumber::ResolveOntoClear8, 1536, 1856, 3712>(),
    KernelOf<KernelNumber::ResolveOntoClear16, 2816, 3392, 6784>(),
};

}  // namespace CORE
