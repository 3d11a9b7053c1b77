#include "driver/core/blt/builtin_kernels.h"

#include "ddi/kernel_driver.h"

namespace CORE {
namespace {

// Stands in for a binary of this size.
template <KernelNumber kNumber, uint32_t kBytes>
constexpr std::array<uint32_t, kBytes / 4> kCode = {static_cast<uint32_t>(kNumber)};

}  // namespace

const BuiltinKernel kClearTargetKernel = {
    KernelId::ClearTarget,
    {{{}, {kCode<KernelNumber::ClearTarget, 64>, 6}, {}}},
};

}  // namespace CORE
