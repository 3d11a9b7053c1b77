// How a compiled program becomes the commands of its stage.
#pragma once

#include "driver/core/family.h"

#include <array>

namespace CORE {

struct Device;
struct PlacedProgram;

// What binding copies for a program, ready but for what depends on other state.
struct StageCommands {
    std::array<uint32_t, 40> dwords{};
};

// Fills `commands` when the kernels have their place in memory, on the thread that compiled them. It may look at the
// program and the adapter, and at nothing that draws change.
void PrepareCommands(const Device& device, PlacedProgram& program);

}  // namespace CORE
