// Which program of each bound shader the next draw runs.
#pragma once

#include "driver/core/device/device.h"

namespace CORE {

// Chooses the programs of the marked shaders, but writes no command. Stages whose commands aren't those in the batch
// any more are marked in StateMarks::stageDirty.
void ChoosePrograms(Device& device);

// The same for one stage, with its shader at hand.
void ChooseProgram(Device& device, Stage stage, D3D10DDI_HSHADER hShader);

// Writes the commands of marked stages, and all else that their programs need. Those that are still marked then want
// another call. False: one of them can't be bound, which is reported already.
bool BindShaders(Device& device);

// For an inner stage that is off, as it was in the draw before (SentState::leftOut). The caller has made room.
void LeaveOutStage(Device& device, Stage stage);

}  // namespace CORE
