/*
 * Begins batches and decides what has to be sent again in them. `StartBatch` rewinds the heaps,
 * resets what is counted per batch, writes the start state and marks older state as lost. The
 * stream offset after the start state is what `IsEmpty` later compares with, so `RenewBatch` can
 * tell whether to flush or just begin again.
 */
#include "driver/core/cmdbuf/batch.h"

#include "driver/core/bindings/bindings.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/batch_memory.h"
#include "driver/core/cmdbuf/start_state.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/shaders/stages/program_marks.h"

namespace CORE {

// Before the first submission no batch counts as empty. `AwaitBatch` sets `startStateEnd` to 0, so
// that a batch holding just its start state no longer matches.
bool IsEmpty(const CommandBuffer& commands) {
    return commands.submittedOnce && commands.stream.Offset() == commands.startStateEnd;
}

void StartBatch(Device& device) {
    CommandBuffer& commands = device.commands;
    RewindHeaps(device);
    commands.doneBarriers = NoWorkYet;
    commands.lateCopies = {};
    commands.pipeline = Pipeline::ThreeD;
    commands.poolsActive = false;
    commands.submitData.pipeline &= ~kPipelineUseMask;
    commands.submitData.content = device.traits.hardwareTables ? kContentHardwareTables : 0;
    commands.submitData.fence = commands.batchFence;
    commands.writtenPrimaryCount = 0;
    commands.memoryLeft = static_cast<int64_t>(commands.batchMemoryBudget);
    commands.releasedBytes = 0;
    commands.fetchesOldVertices = kFamily == Family::Kin9;

    ReferenceOwnMemory(device, commands.instructions);
    ReferenceOwnMemory(device, commands.markers);
    EmitStartState(device);
    // Taken right behind the start state: anything written later moves the offset and makes the
    // batch count as non-empty.
    commands.startStateEnd = commands.stream.Offset();
    Promise(commands, {});  // from here on, everybody asks
    LoseState(device, kAllState);
}

void LoseState(Device& device, StateMask groups) {
    StateMarks& marks = device.marks;
    marks.bindingTableDirty = kAllStages;
    marks.flushedDuringRefresh = marks.refreshActive;
    device.commands.computeStateLost = true;
    // Without output buffers there is no stream output state worth sending again, so that group is
    // left out.
    const StateMask unbound = device.live.sent.hasOutputBuffers ? 0 : MaskOf(StateGroup::StreamOutput);
    device.live.sent.Lose(marks.stateDirty, groups & ~kRememberedState & ~unbound);
    marks.stageDirty |= device.bindings.LoseSurfaces();
    // Losing single groups ends here. The marks below are for a new batch, where everything is
    // lost.
    if (groups != kAllState) return;
    marks.stateDirty |= ImprovableShaders(device);
    marks.stageDirty = kAllStages;
    marks.cbRangesDirty = kAllGraphicsStages;
    marks.driverConstantsDirty = kAllStages;
    marks.urbDirty = kAllGraphicsStages & ~MaskOf(Stage::Pixel);
}

// Growing may replace memory that the heaps point to, so `StartBatch` has to follow and point them
// anew. This is possible without a flush because an empty batch has nothing to keep.
HRESULT RenewBatch(Device& device) {
    if (!IsEmpty(device.commands)) return FlushDevice(device);
    device.commands.SkipFence();
    GrowBatchMemory(device);
    StartBatch(device);
    return S_OK;
}

void EmitMark(Device& device, GpuAllocation& memory, uint64_t offset, uint64_t value, MemoryUsage access) {
    ReferenceAllocation(device, memory, true);
    device.commands.stream.Write(MiStoreQword{AddressOf(memory, offset), value, IsGlobalAddress(device, access)});
}

}  // namespace CORE
