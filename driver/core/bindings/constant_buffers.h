// Constant buffers. To set one for drawing writes nothing: each draw brings those that have changed, as far as its
// programs read them. So a buffer that is discarded for every draw costs its surface state, and no call of the runtime.
#pragma once

#include "driver/core/cmdbuf/space.h"
#include "driver/core/resources/resource.h"

namespace CORE {

// The CPU has given new contents to a buffer that is bound for drawing, maybe in another place.
void NoteNewConstants(Device& device, const Resource& buffer);

// For draws (draw_bindings.h). Carries out what waits for the buffers that these stages read, and waits for what the
// GPU writes and the CPU copies, unless that is little: then the stages stay unready. May lose state, as any flush.
HRESULT PrepareConstants(Device& device, StageMask stages);

// Puts what a stage's table lacks of them there. The need is that of whatever is bound.
SpaceNeed ConstantBufferNeed(const Device& device, Stage stage);
void PutConstantBuffers(Device& device, Stage stage);

// For the end of a buffer that may still be bound.
void ForgetConstantBuffer(Device& device, Resource& buffer);

// For dispatches that run as one: lets the kernel read on behind the bound constants, where the next dispatches have
// theirs. The caller has made room for a surface.
void LengthenComputeConstants(Device& device, uint32_t slot, uint32_t bytes);

}  // namespace CORE
