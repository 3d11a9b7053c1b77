// Which bound shaders have to choose their programs again. An application that binds another one marks it too
// (NoteShader).
#pragma once

#include "driver/core/device/device.h"

namespace CORE {

// Marks the shaders for which a draw of this kind may want another program than the last one did.
void MarkForDraw(Device& device, bool drawsOneInstance);

// For each new batch: the marks of bound shaders that may have got better programs meanwhile.
StateMask ImprovableShaders(const Device& device);

// Whether the next draw may find better programs than this one though nothing changes meanwhile.
bool AwaitsPrograms(const Device& device);

}  // namespace CORE
