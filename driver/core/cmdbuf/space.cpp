/*
 * The slow way behind EnsureSpace, for when a buffer is short or the batch refers to enough
 * already. It tries the mildest remedy first: another window in the memory that a heap has, then a
 * new batch, then a larger instruction heap, and at the end it checks once more that everything
 * fits. Heaps that fall short ask for their size before the batch is renewed, so that the next one
 * can have it.
 */
#include "driver/core/cmdbuf/space.h"

#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/batch.h"
#include "driver/core/cmdbuf/batch_memory.h"
#include "driver/core/cmdbuf/start_state.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/state/pipeline_facts.h"

namespace CORE {
namespace {

HRESULT Refuse(Device& device, HRESULT hr = E_OUTOFMEMORY) {
    ReportError(device, hr, ErrorSite::Memory);
    return hr;
}

// The sum is taken in 64 bits, as a need near 4 GB would wrap around and seem small. Without this
// refusal, a need larger than a window can be would end the batch in vain.
bool CanEverFit(const CommandBuffer& commands, const SpaceNeed& need) {
    const auto fits = [](const StateHeap& heap, uint32_t bytes) {
        return bytes == 0 || uint64_t{bytes} + kHeapOverhead <= heap.limits.maxWindow;
    };
    return fits(commands.instructionHeap, need.kernels) && std::ranges::all_of(kHeaps, [&](const HeapPlace& place) {
               return fits(commands.*place.heap, need.*place.need);
           });
}

// What a single draw refers to goes into one batch, however much it is.
bool RefersToEnough(const CommandBuffer& commands) {
    // A batch that is still this young may owe all its references to one draw. Ending it would
    // only bring the same draw back to the same point.
    const bool hasOneDraw = commands.doneBarriers & NoWorkYet && commands.writtenPrimaryCount <= kRenderTargets;
    return !commands.MayReferToMore() && !hasOneDraw;
}

bool GoOnInWindow(Device& device, StateHeap& heap, uint32_t bytes) {
    if (!OpenWindow(heap, bytes)) return false;
    device.commands.stream.Promise(kHeapBasesBytes);
    EmitHeapBases(device);
    if (&heap == &device.commands.surfaceHeap) WriteNullSurfaces(device);
    // Offsets that were sent before count from the old window's start, so the state that holds
    // them must be sent again.
    LoseState(device, kSurfaceBoundState);
    return true;
}

// Goes on in other windows where that is enough. Else the next batch will have room for what was too much. A window
// takes commands too, and must leave as many as HasRoom wants.
bool MakeFit(Device& device, SpaceNeed need) {
    CommandBuffer& commands = device.commands;
    bool fits = !RefersToEnough(commands);
    // Each window that the loop opens costs kHeapBasesBytes of commands, and all the heaps that
    // have windows may need one.
    need.commands = std::max(need.commands, kKeptFreeCommands) + kHeapsWithWindows * kHeapBasesBytes;
    // The stream counts its own room; this carries it over to the heap before the loop.
    commands.commandHeap.used = commands.commandHeap.size - commands.stream.Room();
    for (const HeapPlace& place : kHeaps) {
        StateHeap& heap = commands.*place.heap;
        const uint32_t bytes = need.*place.need;
        if (bytes == 0 || heap.HasRoom(bytes)) continue;
        if (fits && GoOnInWindow(device, heap, bytes)) continue;
        // Once one heap has failed, the batch ends anyway and no more windows are opened. The loop
        // still goes on, so that each heap that is short asks for its size.
        WantMore(heap, bytes);
        fits = false;
    }
    return fits;
}

HRESULT TryToMakeRoom(Device& device, const SpaceNeed& need) {
    if (device.removed) return Refuse(device, D3DDDIERR_DEVICEREMOVED);
    CommandBuffer& commands = device.commands;
    if (!CanEverFit(commands, need)) return Refuse(device);
    if (!MakeFit(device, need)) {
        if (const HRESULT hr = RenewBatch(device); Failed(hr)) return hr;
    }
    const bool kernelsFit = need.kernels <= commands.instructionHeap.Room();
    if (!kernelsFit && Failed(GrowInstructionHeap(device, need.kernels))) return Refuse(device);
    return HasRoom(commands, need) ? S_OK : Refuse(device);
}

}  // namespace

HRESULT MakeRoom(Device& device, const SpaceNeed& need) {
    const HRESULT hr = TryToMakeRoom(device, need);
    if (Failed(hr))
        device.live.sent.Forget(device.marks.stateDirty);  // a set function that fails leaves its group as it was
    else
        Promise(device.commands, need);
    return hr;
}

HRESULT RenewSurfaceHeap(Device& device) {
    if (const HRESULT hr = EnsureSpace(device, {.commands = kHeapBasesBytes}); Failed(hr)) return hr;
    StateHeap& heap = device.commands.surfaceHeap;
    if (GoOnInWindow(device, heap, heap.limits.keptFree)) return S_OK;
    WantMore(heap, heap.limits.keptFree);
    return RenewBatch(device);
}

HRESULT EnlargeHeaps(Device& device) {
    const auto larger = [](const StateHeap& heap) {
        // Half again the present window, 96 KB for one of 64 KB, can't fit into it, which sends
        // EnsureSpace the slow way. The cap is the most that CanEverFit lets through.
        return std::min(heap.size + heap.size / 2, heap.limits.maxWindow - kHeapOverhead);
    };
    const CommandBuffer& commands = device.commands;
    return EnsureSpace(device, {.dynamic = larger(commands.dynamicHeap), .surfaces = larger(commands.surfaceHeap)});
}

}  // namespace CORE
