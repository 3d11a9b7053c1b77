// What kernels look up about their unordered-access views.
#pragma once

#include "driver/core/hardware/commands/encoding.h"

namespace CORE {

// A row for each view that the compiled program asks about.
struct UavParameters {
    uint32_t tileMode = 0;
    uint32_t width = 1;
    uint32_t height = 1;
    uint32_t depth = 1;  // or slices
    GpuAddress address = 0;

    constexpr std::array<uint32_t, 6> Dwords() const {
        return {tileMode, width - 1, height - 1, depth - 1, LowHalf(address), HighHalf(address)};
    }
};

}  // namespace CORE
