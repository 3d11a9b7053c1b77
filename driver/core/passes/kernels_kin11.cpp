/*
 * Defines, in builds for family 11 alone, the constant kernels with which internal passes clear
 * targets, write depth and stencil, copy texels and join depth with stencil.
 */
#if CORE_FAMILY == 11
#include "driver/core/passes/builtin_kernels.h"

namespace CORE {

const BuiltinKernel kClearTargetKernel = KernelOf<KernelNumber::ClearTarget, 0, 64>();
const BuiltinKernel kWriteDepthStencilKernel = KernelOf<KernelNumber::WriteDepthStencil, 0, 64>();
const BuiltinKernel kCopyTexelsKernel = KernelOf<KernelNumber::CopyTexels, 64, 64, 192>();
const BuiltinKernel kJoinDepthStencilKernel = KernelOf<KernelNumber::JoinDepthStencil, 192, 128>();

}  // namespace CORE
#endif
