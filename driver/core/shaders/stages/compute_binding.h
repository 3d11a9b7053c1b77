// The compute stage's program. It is bound when recorded calls run.
#pragma once

#include "driver/core/device/device.h"

namespace CORE {

// Before a dispatch, once all else is bound: takes the program that fits the bound constants best, of those that are
// compiled. False when the state of the dispatch has to be set again, which has been asked for.
[[nodiscard]] bool FitComputeProgram(Device& device);

// After that, for a shader that has an `unscaled` program: dispatches whose groups the GPU counts can't run another one
// that scales them.
[[nodiscard]] bool FitToGroups(Device& device, bool areCountedByGpu);

}  // namespace CORE
