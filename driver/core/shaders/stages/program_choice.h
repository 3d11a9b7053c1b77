// Which program of each bound shader the next draw runs.
#pragma once

#include "driver/core/device/device.h"

namespace CORE {

inline constexpr StateMask kShaderGroups = MaskOf(
    {StateGroup::PsShader, StateGroup::VsShader, StateGroup::GsShader, StateGroup::HsShader, StateGroup::DsShader});

// Marks the shaders for which a draw of this kind may want another program than the last one did.
void MarkForDraw(Device& device, bool drawsOneInstance);

// Whether the next draw may find better programs than this one though nothing changes meanwhile.
bool AwaitsPrograms(const Device& device);

// Has the runtime send the marked shaders again and chooses their programs, but writes no command. Stages whose
// commands aren't those in the batch any more are marked in StateMarks::stageDirty.
void ChoosePrograms(Device& device);

// The same for one stage, with its shader at hand.
void ChooseProgram(Device& device, Stage stage, D3D10DDI_HSHADER hShader);

}  // namespace CORE
