// What a device remembers of its internal passes.
#pragma once

#include "driver/core/hardware/commands/encoding.h"
#include "driver/core/stage.h"

namespace CORE {

struct BuiltinKernel;
struct PassCommands;

// Where the built-in kernels lie in its instruction heap, by number and width; 0 until they are first used.
struct KernelOffsets {
    static constexpr uint32_t kKernels = 64;

    std::array<std::array<uint32_t, 3>, kKernels> offsets{};
};

// The state of the last pass, and where the pass ended. A pass of the same kind that begins right there finds its state
// in force: of clears in a row, only the first has to write it.
struct PassInForce {
    const BuiltinKernel* kernel = nullptr;
    Simd lanes{};
    const PassCommands* commands = nullptr;
    StageMask gatherOff = 0;
    uint32_t lastThread = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t samples = 0;

    uint64_t batch = 0;
    const uint32_t* end = nullptr;  // in the command stream

    friend bool operator==(const PassInForce&, const PassInForce&) = default;
};

}  // namespace CORE
