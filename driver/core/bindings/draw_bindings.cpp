/*
 * Brings a draw's constant buffers, surface tables and register constants into the command stream,
 * stage by stage. PrepareBindings has to run first, since it may lose state; then the needs are
 * added up, the late stages are written, and EmitBindings writes the rest. The stages share the
 * dirty marks of the device: what has been written clears its bits, so that a later draw skips it.
 */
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

// An upper bound: an unready stage counts even when its constants are not due. Two such stages
// take 2 * kLateConstantBytes.
uint32_t BytesOfLateBindings(const Device& device, StageMask on) {
    return std::popcount(device.bindings.unreadyStages & on) * kLateConstantBytes;
}

void EmitLateBindings(Device& device, StageMask on) {
    StateMarks& marks = device.marks;
    const StageMask late = marks.DueConstants() & device.bindings.unreadyStages & on;
    ForEachStage(late, [&](Stage stage) { EmitLateConstants(device, stage); });
    // Without this, EmitBindings would find these stages due and write their constants a second
    // time.
    marks.cbRangesDirty &= ~late;
    marks.driverConstantsDirty &= ~late;
}

namespace {

template <Stage stage>
[[gnu::always_inline]] inline void EmitBindingsOf(Device& device, StageMask on, StageMask constants) {
    constexpr StageMask kMask = MaskOf(stage);
    StageBindings& bindings = device.bindings.At(stage);
    // This goes before the test of bindingTableDirty, because new entries for constant buffers
    // have to be in the table when it is emitted.
    if (on & kMask && bindings.LacksConstants()) PutConstantBuffers(device, stage);
    if (device.marks.bindingTableDirty & on & kMask) {
        bindings.table.Emit(device, stage);
        if (kFamily == Family::Kin11 && stage == Stage::Pixel) FlushTargetStateCache(device);
    }
    if (constants & kMask) EmitPushConstants<stage>(device);
}

}  // namespace

// Stages that are off have no constants in registers, and the GPU wants to know even that.
void EmitBindings(Device& device, StageMask on) {
    StateMarks& marks = device.marks;
    // Read once ahead of the stages, so that the bits cleared at the end are the ones that were
    // acted on.
    const StageMask constants = marks.DueConstants();
    EmitBindingsOf<Stage::Pixel>(device, on, constants);
    EmitBindingsOf<Stage::Vertex>(device, on, constants);
    if ((constants | on) & kInnerStages) [[unlikely]] {
        EmitBindingsOf<Stage::Geometry>(device, on, constants);
        EmitBindingsOf<Stage::Hull>(device, on, constants);
        EmitBindingsOf<Stage::Domain>(device, on, constants);
    }
    marks.bindingTableDirty &= ~on;
    marks.cbRangesDirty &= ~constants;
    marks.driverConstantsDirty &= ~constants;
}

}  // namespace CORE
