// The way of a draw to its primitive.
#pragma once

#include "driver/core/bindings/set_functions.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/cmdbuf/primitive.h"
#include "driver/core/device/device.h"
#include "driver/core/shaders/profiler_link.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {

// Room for a primitive and all that belongs to it, beside the bound state.
inline constexpr uint32_t kPrimitiveBytes = 512;

// Brings all that the application has bound into the batch, as far as it isn't there yet. False when nothing can be
// drawn; failures are already reported. `hasOneInstance`: for certain.
[[nodiscard]] bool ValidateDrawState(Device& device, bool hasOneInstance);

// Whether the state that the last draw had is still that of the next one. Programs and bindings are another question.
[[gnu::always_inline]] inline bool KeepsState(const Device& device, bool hasOneInstance) {
    const DrawState& draws = device.draws;
    return !IsAnyMarked(device.marks.stateDirty, draws.next.state) && device.commands.pipeline == Pipeline::ThreeD &&
           hasOneInstance == device.shaders.drawsOneInstance && !IsRecordingCalls(device) && !draws.hasRequests;
}

// Whether the batch has all that a draw needs but its primitive. Then there is nothing to validate and to finish. Some
// draws are never so plain: NeedsMoreEachTime has the reasons.
[[gnu::always_inline]] inline bool IsPlainDraw(const Device& device, bool hasOneInstance) {
    const StateMarks& marks = device.marks;
    return !(marks.DueStages() | marks.DueConstants() | (marks.bindingTableDirty & device.shaders.on)) &&
           device.commands.stream.next < device.draws.next.plainUntil && KeepsState(device, hasOneInstance);
}

// The primitive as it has to be for what is bound now.
[[gnu::always_inline]] inline Primitive AsBound(const Device& device, Primitive primitive) {
    const StageMask users = device.shaders.accessUavs;
    const bool onlyBeforePixels = kFamily == Family::Kin11 && device.info.Has(adapter_info::kPixelUavsNeedNoCoherency);
    primitive.predicated = device.predicationEnabled;
    primitive.uavCoherency = onlyBeforePixels ? users && !(users & MaskOf(Stage::Pixel)) : users != 0;
    return primitive;
}

// Ends a batch that is as good as full, and gives a GPU that runs dry its next work. For after recorded dispatches that
// had to run; draws look now and then.
void LookAfterBatch(Device& device);

// For after every draw that was validated: now and then it looks after the batch, and ahead to the next draws.
void LookAhead(Device& device);
[[gnu::always_inline]] inline void FinishDraw(Device& device) {
    if (device.commands.stream.next >= device.draws.next.lookAt) [[unlikely]]
        LookAhead(device);
}

// The primitive of a draw that was validated, and all that comes after it.
[[gnu::always_inline]] inline void WriteDraw(Device& device, const Primitive& primitive) {
    {
        const ProfiledCall call(device, Stage::Pixel);
        WritePrimitive(device, AsBound(device, primitive));
    }
    FinishDraw(device);
}

}  // namespace CORE
