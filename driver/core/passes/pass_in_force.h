// The state of the last internal pass, and where the pass ended. A pass of the same kind that begins right there finds
// its state in force: of clears in a row, only the first has to write it.
#pragma once

#include "driver/core/passes/builtin_kernels.h"
#include "driver/core/stage.h"

namespace CORE {

struct PassCommands;

struct PassInForce {
    const BuiltinKernel* kernel = nullptr;
    Simd lanes{};
    const PassCommands* commands = nullptr;
    StageMask gatherOff = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t samples = 0;

    uint64_t batch = 0;
    const uint32_t* end = nullptr;  // in the command stream

    friend bool operator==(const PassInForce&, const PassInForce&) = default;
};

}  // namespace CORE
