// Draws and dispatches that find their arguments in a buffer.
#pragma once

#include "driver/core/cmdbuf/indirect_draws.h"
#include "driver/core/hardware/registers.h"

#include <span>

namespace CORE {

// What a command can read of a buffer from an offset on; nothing without a buffer. What waits for it is carried out.
BufferRest RestOf(Device& device, D3D10DDI_HRESOURCE hBuffer, uint64_t offset);

// Registers that a primitive or a walker takes its arguments from, loaded from a record that lies whole in its buffer.
void LoadArguments(Device& device, const BufferRest& record, std::span<const Register> registers);

// One draw. A record that doesn't lie whole in the buffer draws nothing.
void DrawIndirect(Device& device, D3D10DDI_HRESOURCE hBuffer, uint64_t offset, bool isIndexed);

}  // namespace CORE
