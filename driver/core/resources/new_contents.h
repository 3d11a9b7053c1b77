// What follows from new contents of a resource, whoever has written them.
#pragma once

#include "driver/core/bindings/constant_buffers.h"

namespace CORE {

// Where a buffer is bound, it is sent again.
inline void NoteNewContents(Device& device, Resource& buffer) {
    if (IsAnyMarked(buffer.boundMask, kConstantsOfDraws)) return NoteNewConstants(device, buffer);
    device.marks.stateDirty |= buffer.boundMask;
}

// After every write to a resource: where it is bound, the pipeline may have read the old contents already, or have it
// settled. Passes note it themselves.
inline void NoteWritten(Device& device, Resource& resource) {
    resource.onlyTexel.reset();
    if (resource.depth) resource.depth->NoteWrittenBeneath();
    NoteNewContents(device, resource);
}

}  // namespace CORE
