// What a device remembers of its internal passes.
#pragma once

#include "driver/core/hardware/commands/encoding.h"
#include "driver/core/stage.h"

namespace CORE {

struct BuiltinKernel;
struct GpuAllocation;
struct PassCommands;

// Where the built-in kernels lie in its instruction heap, by number and width; 0 until they are first used.
struct KernelOffsets {
    static constexpr uint32_t kKernels = 64;

    std::array<std::array<uint32_t, 3>, kKernels> offsets{};
};

// The state of the last pass, and where the pass ended. A pass of the same kind that begins right there finds its state
// in force: of clears in a row, only the first has to write it.
struct PassInForce {
    static constexpr uint32_t kMostSurfaces = 8;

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

    // Memory of each surface for which the passes have waited, and the first dword of its state: its form.
    struct Use {
        const GpuAllocation* memory = nullptr;
        uint32_t form = 0;
        friend bool operator==(const Use&, const Use&) = default;
    };
    std::array<Use, kMostSurfaces> waitedFor{};

    // The binding table leads to so many surfaces, which are the first of TargetStates.
    struct Table {
        uint32_t surfacePlace = 0;  // as in Bindings
        uint32_t surfaces = 0;
        friend bool operator==(const Table&, const Table&) = default;
    };
    Table table{};
};

}  // namespace CORE
