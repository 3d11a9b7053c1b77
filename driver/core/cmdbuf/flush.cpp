/*
 * Ends the batch that is being written, hands it to the kernel driver and starts the next one.
 * FlushCommandBuffer leads through this: EmitEndOfBatch writes the closing commands, Submit queues
 * the wait for paging, the commands and the fence signal in that order, and then the next batch
 * gets its memory. A refused batch gives up its fence value and has its journal taken back, and
 * inside a series its result also refuses the batches that follow. When the device is removed, no
 * new batch starts and the stream has no room left.
 */
#include "driver/core/cmdbuf/flush.h"

#include "driver/common/copy.h"
#include "driver/core/bindings/bindings.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/batch.h"
#include "driver/core/cmdbuf/batch_memory.h"
#include "driver/core/cmdbuf/gpu_counter.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/cmdbuf/indirect_draws.h"
#include "driver/core/cmdbuf/start_state.h"
#include "driver/core/device/tool_link.h"
#include "driver/core/hardware/commands/compute.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/hardware/commands/pipe_control.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/shaders/compiler/compile_priorities.h"
#include "driver/core/shaders/profiler_link.h"
#include "kernel_driver/adapter_fields.h"

#include <span>

namespace CORE {
namespace {

// --- the end -------------------------------------------------------------------------------------------------------

// An instrumentation tool waits in its own buffer for the end of the batch's work.
void EmitMarkForTool(Device& device) {
    if (!device.tool) return;
    const ToolLink::Mark mark = device.tool->EndOfBatch();
    if (!mark.buffer) return;
    // Both go ahead of the mark, so that the tool sees it only after the batch's work is finished
    // and written out.
    ForceBarrier(device, Barrier::FullCacheFlush);
    ForceBarrier(device, Barrier::CsStall);
    EmitMark(device, *mark.buffer, mark.offset, 1);
}

// Writes into the reserve that the stream keeps free behind its end, so it needs no request for
// room, which could itself lead to a flush.
void EmitEndOfBatch(Device& device) {
    CommandBuffer& commands = device.commands;
    commands.stream.Promise(kCommandReserve);
    if (kFamily == Family::Kin9 && (commands.submitData.pipeline & kPipelineUseMask) == kPipelineGpgpu &&
        device.info.Has(adapter_info::kPreemptAfterCompute)) {
        // Has to happen while the compute pipeline is still selected, so before the return to the
        // 3D pipeline below.
        EmitBarrier(device, Barrier::FullCacheFlush);
        commands.stream.Write(MediaStateFlush{}, MiArbCheck{});
    }
    ReturnTo3DPipeline(device);
    EmitBarrier(device, Barrier::FullCacheFlush);
    EmitBarrier(device, Barrier::ReadCacheInvalidate);
    commands.stream.Write(PipeControl{CsStall | IndirectStatePointersDisable});
    SwitchPoolsOff(device);
    EndIndirectDraws(device);
    // Behind the flushes, so that the marker doesn't name a batch as done whose results are still
    // in the caches. The fence value is still this batch's own; FlushCommandBuffer moves it on
    // after submitting.
    EmitMark(device, commands.markers, BatchDoneMarker, commands.batchFence);
    EmitMarkForTool(device);
    commands.stream.Write(MiBatchBufferEnd{});
}
// Nothing asks for room at the end of a batch, so a command added to EmitEndOfBatch has to be
// added to this sum too.
static_assert(kPipelineSwitchBytes + 4 * kBarrierBytes +
                  SizeOf<MediaStateFlush, MiArbCheck, PipeControl, MiRsControl, BindingTablePoolAlloc, GatherPoolAlloc,
                         PipeControl, MiStoreQword, MiStoreQword, MiBatchBufferEnd> <=
              kCommandReserve);

// Signal and wait take the same arguments and differ only in the callback, which is why that is a
// template parameter. The arrays of one entry point at this function's own parameters and last
// only as long as the call.
template <auto callback>
HRESULT CallForFence(const Device& device, D3DKMT_HANDLE fence, uint64_t value) {
    const D3DDDICB_SYNCHRONIZATIONOBJECTFROMGPU arguments{
        .hContext = device.hContext, .ObjectCount = 1, .ObjectHandleArray = &fence, .MonitoredFenceValueArray = &value};
    return (device.runtime.kernel.*callback)(device.runtime.hRTDevice, &arguments);
}

HRESULT SubmitCommands(Device& device) {
    const CommandBuffer& commands = device.commands;
    D3DDDICB_SUBMITCOMMAND submission{.Commands = commands.commandHeap.Address(),
                                      .CommandLength = commands.stream.Offset(),
                                      .BroadcastContextCount = 1,
                                      .BroadcastContext = {device.hContext},
                                      .pPrivateDriverData = &commands.submitData,
                                      .PrivateDriverDataSize = sizeof commands.submitData,
                                      .NumPrimaries = commands.writtenPrimaryCount};
    std::ranges::copy(std::span(commands.writtenPrimaries).first(commands.writtenPrimaryCount),
                      submission.WrittenPrimaries);
    // Has to stay ahead of the callback: from then on the GPU may read what was copied.
    FinishCopies();
    return device.runtime.kernel.pfnSubmitCommandCb(device.runtime.hRTDevice, &submission);
}

// Without it nobody would ever know the batch done.
HRESULT SignalBatchFence(const Device& device) {
    // Queued in the same context behind the commands, so the fence reaches this value only when
    // they are finished.
    return Insist([&] { return SignalOnGpu(device, device.memory.hFence, device.commands.batchFence); });
}

// So that they stay passed, whatever else is on its way.
void NoteSkippedFences(Device& device) {
    CommandBuffer& commands = device.commands;
    // If batch 5 was refused, no batch signals 5. When batch 6 goes out and nothing up to 5 is
    // pending, 5 is noted as passed; otherwise passedFence stays as it was.
    if (!IsPending(device, commands.skippedFence)) commands.passedFence = commands.skippedFence;
    commands.skipsFence = false;
}

HRESULT Submit(Device& device) {
    // A batch that builds on a refused one of its series isn't submitted either and fails with the
    // same result.
    if (const HRESULT hr = device.commands.seriesRefusal; Failed(hr)) return hr;
    if (const HRESULT hr = WaitForPaging(device); Failed(hr)) return hr;
    if (const HRESULT hr = SubmitCommands(device); Failed(hr)) return hr;
    if (const HRESULT hr = SignalBatchFence(device); Failed(hr)) return hr;
    CommandBuffer& commands = device.commands;
    commands.submittedOnce = true;
    commands.submittedBytes += commands.stream.Offset();
    if (commands.skipsFence) [[unlikely]]
        NoteSkippedFences(device);
    commands.lastSubmittedFence = commands.batchFence;
    return S_OK;
}

// The GPU may still be reading what it was given last, so nobody gets room there any more.
void LoseDevice(Device& device) {
    device.removed = true;
    RewindHeaps(device);
    // With the end at the base, next is never below it and Room() gives 0.
    device.commands.stream.end = device.commands.stream.base;
}

}  // namespace

HRESULT SignalOnGpu(const Device& device, D3DKMT_HANDLE hFence, uint64_t value) {
    return CallForFence<&D3DDDI_DEVICECALLBACKS::pfnSignalSynchronizationObjectFromGpuCb>(device, hFence, value);
}
// The wait is queued in the context: later submissions are held up, not the calling thread.
HRESULT WaitOnGpu(const Device& device, D3DKMT_HANDLE hFence, uint64_t value) {
    return CallForFence<&D3DDDI_DEVICECALLBACKS::pfnWaitForSynchronizationObjectFromGpuCb>(device, hFence, value);
}

HRESULT WaitForPaging(Device& device) {
    Memory& memory = device.memory;
    const uint64_t wanted = memory.pagingFenceToWait.Take();
    if (wanted <= CompletedPagingFence(memory)) return S_OK;
    const HRESULT hr = WaitOnGpu(device, memory.hPagingFence, wanted);
    // The value was taken out above, so after a failure it is put back for the next submission to
    // wait for.
    if (Failed(hr)) memory.pagingFenceToWait.RaiseTo(wanted);
    return hr;
}

HRESULT FlushCommandBuffer(Device& device, FlushFlags flags) {
    CommandBuffer& commands = device.commands;
    if (device.removed) return S_OK;
    // Leaves the batch open and its fence value unchanged.
    if (flags == FlushFlags::UnlessEmpty && IsEmpty(commands)) return S_OK;

    RollCompilePriorities(device);
    EmitEndOfBatch(device);
    HRESULT hr = Submit(device);
    if (ProfilerLink* const profiler = ProfilerOf(device)) profiler->BatchEnded();
    if (Failed(hr)) {
        ++commands.refusedBatches;
        // Batch 7 refused means skippedFence 7 and batchFence 8. The signal of 8 later covers 7 as
        // well, since a fence that has reached 8 is past 7.
        commands.SkipFence();
        commands.journal.TakeBack();
    } else {
        ++commands.batchFence;
        commands.journal.Keep();
    }
    // What the kernel driver refused has left its memory free. Without any memory there is no next batch.
    if (Succeeded(hr) && Failed(TakeBatchMemory(device))) hr = D3DDDIERR_DEVICEREMOVED;
    if (hr == D3DDDIERR_DEVICEREMOVED) {
        // Returns before StartBatch, as there is no memory to write a batch into.
        LoseDevice(device);
        return hr;
    }
    StartBatch(device);
    if (Failed(hr)) {
        // What the refused batch would have set never reached the GPU, so counters are set again
        // and the constants are no longer taken as known.
        SetCountersAgain(device);
        device.bindings.DoubtConstants();
        if (commands.isInSeries) commands.seriesRefusal = hr;
    }
    ReleasePassedMemory(device);
    return hr;
}

void SetSeries(Device& device, bool lasts) {
    CommandBuffer& commands = device.commands;
    // The refusal must still be set during this flush, so that Submit turns away the rest of the
    // series too. Only then is it cleared, and later batches go out again.
    if (!lasts && Failed(commands.seriesRefusal)) FlushCommandBuffer(device);
    commands.isInSeries = lasts;
    commands.seriesRefusal = S_OK;
}

// For callers that leave reporting to it; FlushCommandBuffer only returns its result.
HRESULT FlushDevice(Device& device, FlushFlags flags) {
    const HRESULT hr = FlushCommandBuffer(device, flags);
    if (Failed(hr)) ReportError(device, hr, ErrorSite::Flush);
    return hr;
}

}  // namespace CORE
