/*
 * Builds for family 9 get their target-clearing kernel here, spelled out field by field.
 */
#if CORE_FAMILY == 9
#include "driver/core/passes/builtin_kernels.h"

namespace CORE {

const BuiltinKernel kClearTargetKernel = {
    KernelId::ClearTarget,
    {{{}, {kCode<KernelNumber::ClearTarget, 64>, 6}, {}}},
};

}  // namespace CORE
#endif
