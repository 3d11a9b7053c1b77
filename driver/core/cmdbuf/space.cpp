#include "driver/core/cmdbuf/space.h"

#include "driver/core/cmdbuf/batch.h"
#include "driver/core/cmdbuf/batch_memory.h"

namespace CORE {
namespace {

HRESULT Refuse(Device& device) {
    if (device.removed) return D3DDDIERR_DEVICEREMOVED;
    ReportError(device, E_OUTOFMEMORY, ErrorSite::Memory);
    return E_OUTOFMEMORY;
}

bool CanEverFit(const StateHeap& heap, uint32_t bytes) {
    return bytes == 0 || uint64_t{bytes} + kHeapOverhead <= heap.limits.maxWindow;
}

}  // namespace

HRESULT MakeRoom(Device& device, const SpaceNeed& need) {
    CommandBuffer& commands = device.commands;
    const bool fits = std::ranges::all_of(
        kHeaps, [&](const HeapPlace& place) { return CanEverFit(commands.*place.heap, need.*place.need); });
    if (!fits || !CanEverFit(commands.instructionHeap, need.kernels)) return Refuse(device);

    bool isFull = commands.referencedBytes >= commands.batchMemoryBudget;
    bool hasMoved = false;
    commands.commandHeap.used = commands.commandHeap.size - commands.stream.Room();
    for (const HeapPlace& place : kHeaps) {
        StateHeap& heap = commands.*place.heap;
        uint32_t bytes = need.*place.need;
        if (&heap == &commands.commandHeap) bytes += kHeapBasesBytes;  // in case that another heap moves
        if (bytes == 0 || heap.HasRoom(bytes)) continue;
        if (!isFull && OpenWindow(heap, bytes)) {
            hasMoved = true;
        } else {
            WantMore(heap, bytes);
            isFull = true;
        }
    }

    if (isFull) {
        if (const HRESULT hr = RenewBatch(device); Failed(hr)) return hr;
    } else if (hasMoved) {
        EmitHeapBases(device);
        LoseState(device, kSurfaceBoundState);
    }
    if (need.kernels > commands.instructionHeap.Room() && Failed(GrowInstructionHeap(device, need.kernels)))
        return Refuse(device);
    return HasRoom(commands, need) ? S_OK : Refuse(device);
}

}  // namespace CORE
