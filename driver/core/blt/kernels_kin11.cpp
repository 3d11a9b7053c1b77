/*
 * Supplies the table entry of the ClearTarget kernel for family 11.
 */
#if CORE_FAMILY == 11
#include "driver/core/blt/builtin_kernels.h"

namespace CORE {

const BuiltinKernel kClearTargetKernel = {
    KernelId::ClearTarget,
    {{{}, {kCode<KernelNumber::ClearTarget, 64>, 6}, {}}},
};

}  // namespace CORE
#endif
