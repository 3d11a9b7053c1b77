// The way of a draw to its primitive.
#pragma once

#include "driver/core/device/device.h"
#include "driver/core/hardware/commands/primitive.h"

namespace CORE {

// Room for a primitive and all that belongs to it, beside the bound state.
inline constexpr uint32_t kPrimitiveBytes = 512;

// Brings all that the application has bound into the batch, as far as it isn't there yet. False when nothing can be
// drawn; failures are already reported. `hasOneInstance`: for certain.
[[nodiscard]] bool ValidateDrawState(Device& device, bool hasOneInstance);

// The primitive as it has to be for what is bound now.
Primitive AsBound(const Device& device, Primitive primitive);

// For after every primitive, and after recorded dispatches that had to run: ends a batch that is as good as full, and
// gives a GPU that runs dry its next work.
void FinishDraw(Device& device);

}  // namespace CORE
