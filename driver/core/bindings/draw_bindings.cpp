#include "driver/core/bindings/draw_bindings.h"

#include "driver/core/bindings/constant_buffers.h"
#include "driver/core/bindings/target_states.h"

namespace CORE {

HRESULT PrepareBindings(Device& device, StageMask on) {
    return PrepareConstants(device, device.bindings.unreadyStages & on);
}

SpaceNeed NeedOfBindings(const Device& device, Stage stage) {
    SpaceNeed need = BindingTableNeed(device, stage);
    need += ConstantBufferNeed(device, stage);
    need += PushConstantNeed(device, stage);
    return need;
}

// Stages that are off have no constants in registers, and the GPU wants to know even that.
void EmitBindings(Device& device, StageMask on) {
    StateMarks& marks = device.marks;
    const StageMask constants = marks.DueConstants();
    ForEachStage(constants | (marks.bindingTableDirty & on), [&](Stage stage) {
        const StageMask mask = MaskOf(stage);
        if (on & mask) PutConstantBuffers(device, stage);
        if (marks.bindingTableDirty & on & mask) {
            device.bindings.At(stage).table.Emit(device, stage);
            if (kFamily == Family::Kin11 && stage == Stage::Pixel) FlushTargetStateCache(device);
        }
        if (constants & mask) EmitPushConstants(device, stage);
    });
    marks.bindingTableDirty &= ~on;
    marks.cbRangesDirty &= ~constants;
    marks.driverConstantsDirty &= ~constants;
}

}  // namespace CORE
