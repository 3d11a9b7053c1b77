// The room in which vertices and patches wait on their way from stage to stage. The stages in use share it.
#pragma once

#include "driver/core/hardware/commands/geometry_stages.h"
#include "driver/core/stage.h"

struct CompiledProgram;

namespace CORE {

struct Device;

// What an entry of the program's stage has to hold, in slots of 16 bytes: a vertex, a patch, or all that an instance of
// a geometry shader writes. 0 for pixel programs.
uint32_t VertexSlotsOf(const CompiledProgram& program);

// Whether the room has to be divided again when a stage's entries hold other than before.
bool ChangesVertexSpace(const Device& device, Stage stage, uint32_t slotsBefore, uint32_t slots);

// Divides the room among the bound programs. The caller has made room for the commands.
inline constexpr uint32_t kVertexSpaceBytes = 4 * SizeOf<UrbAllocation>;
void DivideVertexSpace(Device& device);

}  // namespace CORE
