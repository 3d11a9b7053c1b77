// What draws bring themselves, since most of them change it: constant buffers, the tables that lead to surfaces, and
// the constants in registers. Set functions only note what is other than before.
#pragma once

#include "driver/core/bindings/bindings.h"
#include "driver/core/device/device.h"
#include "driver/core/hardware/commands/constants.h"

namespace CORE {

// Whether the stages that are on have nothing to wait for. Else prepare, which may lose state, as any flush.
inline bool AreBindingsReady(const Device& device, StageMask on) {
    return (device.bindings.unreadyStages & on) == 0;
}
HRESULT PrepareBindings(Device& device, StageMask on);

// The most that a draw may need for a stage with the bound program, so that draws needn't count. A stage that is off
// takes kNeedOfStageOff.
SpaceNeed NeedOfBindings(const Device& device, Stage stage);
inline constexpr SpaceNeed kNeedOfStageOff{.commands = SizeOf<PushConstants, GatherConstants>};

// For stages that still aren't ready: they read constants that the GPU has yet to write. These come before the others.
uint32_t BytesOfLateBindings(const Device& device, StageMask on);  // of commands, beside the other needs
void EmitLateBindings(Device& device, StageMask on);

// Writes what has changed.
void EmitBindings(Device& device, StageMask on);

}  // namespace CORE
