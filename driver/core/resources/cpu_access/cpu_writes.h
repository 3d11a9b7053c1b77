// Where the CPU writes what a buffer shall hold next, while the GPU still reads what it held before.
#pragma once

#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/resources/new_contents.h"

namespace CORE {

// RenameAllocation for contents that replace all old ones. If that takes a batch that is refused, the application hears of
// it, and the memory is free all the same.
HRESULT DiscardMemory(Device& device, GpuAllocation& memory, GpuAllocation* old = nullptr);

// For contents that replace all old ones. `old` gets the memory of those when it is no longer the buffer's.
HRESULT DiscardContents(Device& device, Resource& buffer, std::byte*& place, GpuAllocation* old = nullptr);

// For contents that are there already: when there is no memory for them, they wait until the GPU has read the old ones.
HRESULT ReplaceContents(Device& device, Resource& buffer, const void* contents);

// For contents that replace some of the old ones.
HRESULT MoveContents(Device& device, Resource& buffer, std::byte*& place);

// For contents where the GPU reads nothing, as the application promises.
HRESULT WriteNoOverwrite(Device& device, Resource& buffer, std::byte*& place);

// --- the fast road -------------------------------------------------------------------------------------------------

// For buffers that have no free slot, or are not mapped yet.
HRESULT DiscardIntoFreshMemory(Device& device, Resource& buffer, std::byte*& place, GpuAllocation* old);

// Recorded dispatches read the slots of their own time, so the GPU's slot changes in their order, and the next one has
// the buffer sent again.
void RecordBufferOffset(Device& device, D3D10DDI_HRESOURCE hBuffer, uint32_t offset);

[[gnu::always_inline]] inline HRESULT DiscardContents(Device& device, Resource& buffer, std::byte*& place,
                                                      GpuAllocation* old) {
    DiscardRing& ring = buffer.ring;
    std::byte* const memory = buffer.main.cpuAddress;
    if (!ring.HasFreeSlot() || !memory) [[unlikely]]
        return DiscardIntoFreshMemory(device, buffer, place, old);
    place = memory + ring.nextOffset;
    if (device.recorder && device.recorder->IsRecording()) [[unlikely]]
        RecordBufferOffset(device, buffer.hResource, ring.nextOffset);
    else
        buffer.currentOffset = ring.nextOffset;
    ring.nextOffset += ring.slotSize;
    ++ring.mapsThisPeriod;
    return S_OK;
}

}  // namespace CORE
