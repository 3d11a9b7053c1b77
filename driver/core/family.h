// Which render-core family this compilation of the core serves. The build compiles every source below driver/core
// twice and sets CORE_FAMILY to 9 or 11 and CORE to kin9 or kin11.
#pragma once

#include "kernel_driver/adapter_info.h"

#include <cstdint>

namespace CORE {

inline constexpr Family kFamily = CORE_FAMILY == 9 ? Family::Kin9 : Family::Kin11;

// A value that differs between the families; a step that differs is an `if constexpr` on kFamily.
template <class Value>
constexpr Value ByFamily(Value kin9, Value kin11) {
    return kFamily == Family::Kin9 ? kin9 : kin11;
}

}  // namespace CORE
