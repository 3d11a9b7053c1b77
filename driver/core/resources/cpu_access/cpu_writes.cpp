/*
 * Hands the CPU a place to write new buffer contents while the GPU still reads older ones. The
 * memory of a buffer is a ring of slots: a discard takes the next free slot, and when none is
 * left, DiscardIntoFreshMemory swaps the memory and starts again at slot 0. Maps and wraps are
 * counted for each batch, and at the first swap in a later batch these counts decide whether the
 * ring grows, shrinks or stays. Writes without overwrite go to the newest slot, except where the
 * adapter wants busy constants moved. Recorded calls must be replayed before the memory is
 * swapped, since they refer to slots in the old one.
 */
#include "driver/core/resources/cpu_access/cpu_writes.h"

#include "driver/adapter/adapter.h"
#include "driver/common/copy.h"
#include "driver/common/round_up.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/surfaces/surface_allocation.h"
#include "kernel_driver/adapter_fields.h"

#include <algorithm>
#include <utility>

namespace CORE {
namespace {

// --- how large a ring should be ------------------------------------------------------------------------------------

uint32_t LimitedCapacity(uint64_t capacity, uint32_t slotSize) {
    // The limit is applied while the value still has 64 bits, so a large product from
    // WantedCapacity loses nothing in the cast below. A limited ring is first cut to whole slots.
    if (capacity > DiscardRing::kMostBytes) capacity = DiscardRing::kMostBytes / slotSize * slotSize;
    return RoundUp(static_cast<uint32_t>(capacity), kPage);
}

bool IsMostlyEmpty(const DiscardRing& ring) {
    constexpr uint32_t kSmallestToShrink = 0x10000;
    constexpr uint32_t kFewestSlots = 8;
    // For 0x20000 bytes and slots of 256, half is reached at 255 maps, since 256 * 256 * 2 =
    // 0x20000. Both periods must stay below that, so a single quiet batch doesn't shrink the ring.
    const auto fillsHalf = [&](uint32_t maps) { return (uint64_t{maps} + 1) * ring.slotSize * 2 >= ring.capacity; };
    return ring.capacity >= std::max(kSmallestToShrink, ring.slotSize * kFewestSlots) && !ring.wrapsThisPeriod &&
           !ring.wrapsLastPeriod && !fillsHalf(ring.mapsThisPeriod) && !fillsHalf(ring.mapsLastPeriod);
}

// So that a batch like the last ones needs fresh memory once. A sudden burst counts no more than what was usual before.
uint32_t WantedCapacity(const DiscardRing& ring) {
    const uint32_t wraps = ring.wrapsThisPeriod, usual = ring.wrapsLastPeriod;
    if (wraps < 2) return IsMostlyEmpty(ring) ? LimitedCapacity(ring.capacity / 2, ring.slotSize) : ring.capacity;
    // With 6 wraps after a usual 2, 6 / 4 = 1 is below 2 and the ring grows sixfold. With 20 after
    // a usual 3, 5 is not, so it grows only threefold. With 3 after none, the factor is 1, and the
    // ring grows only if the next period wraps as often.
    const uint32_t factor = wraps / 4 < usual ? wraps : std::max(usual, 1u);
    return LimitedCapacity(uint64_t{ring.capacity} * factor, ring.slotSize);
}

uint32_t PeriodOf(const Device& device) {
    return static_cast<uint32_t>(device.commands.batchFence);
}

// Judges the traffic of a batch, once for each, and answers with the capacity for the next one. A ring that lasted for
// several has the traffic of one of them.
uint32_t EndPeriod(const Device& device, DiscardRing& ring) {
    const uint32_t period = PeriodOf(device);
    // Unsigned, so the difference stays right when the 32-bit period wraps around: from 0xFFFFFFFF
    // to 1 are 2 batches.
    const uint32_t batches = period - std::exchange(ring.periodStamp, period);
    // Within the same batch the counts go on adding up, and the capacity stays as it was judged.
    if (ring.capacity == 0 || batches == 0) return ring.capacity;
    // 6 wraps in 3 batches count as 2 for each and can make the ring grow. 5 wraps in 3 batches
    // count as 1 and can't.
    ring.wrapsThisPeriod /= batches;
    ring.mapsThisPeriod /= batches;
    const uint32_t capacity = WantedCapacity(ring);
    // Only now, because WantedCapacity compares this period with the last one.
    ring.wrapsLastPeriod = std::exchange(ring.wrapsThisPeriod, 0);
    ring.mapsLastPeriod = std::exchange(ring.mapsThisPeriod, 0);
    return capacity;
}

// --- fresh memory --------------------------------------------------------------------------------------------------

HRESULT ResizeRing(Device& device, Resource& buffer, uint32_t capacity, GpuAllocation* old) {
    LayoutRequest request = buffer.main.layout->request;
    // The guard bytes are on top: `ring.capacity` leaves them out, so no slot is counted in them.
    request.width = capacity + GuardBytes(device, buffer.desc);
    GpuAllocation fresh;
    HRESULT hr = AllocateForLayout(device, device.adapter.layouts->CreateLayout(request), nullptr, fresh);
    if (Succeeded(hr)) hr = LockAllocationForCpu(device, LockFlags::WriteUnsynchronised, fresh);
    if (Failed(hr)) return hr;
    // The buffer is touched only after the new memory is allocated and mapped. A failure before
    // this leaves the ring usable as it was.
    if (old) *old = std::move(buffer.main);
    buffer.main = std::move(fresh);
    buffer.ring.capacity = capacity;
    return S_OK;
}

// A ring that can't change its size stays as it is.
HRESULT TakeFreshMemory(Device& device, Resource& buffer, GpuAllocation* old) {
    // Memory that must stay is waited for instead of replaced. `old` then gets nothing, and the
    // contents may end up where they already were.
    if (KeepsMemory(buffer)) return LockAllocationForCpu(device, LockFlags::Write, buffer.main);
    const uint32_t capacity = EndPeriod(device, buffer.ring);
    // If there is no memory for the new size, the old size has to do. EndPeriod has stamped the
    // batch by then, so resizing isn't tried again before the next one.
    if (capacity != buffer.ring.capacity && Succeeded(ResizeRing(device, buffer, capacity, old))) return S_OK;
    return DiscardMemory(device, buffer.main, old);
}

// Some adapters want it so for constants that the GPU may be reading, whatever the application promises. Once a batch
// is enough.
bool MustMove(const Device& device, const Resource& buffer) {
    return device.info.Has(adapter_info::kMoveBusyConstants) && buffer.desc.Binds(D3D10_DDI_BIND_CONSTANT_BUFFER) &&
           buffer.ring.noOverwriteStamp != PeriodOf(device) && IsBusy(device, buffer.main);
}

void SetBufferOffset(Device&, D3D10DDI_HRESOURCE hBuffer, uint32_t offset) {
    if (Resource* const buffer = ResourceFrom(hBuffer)) buffer->currentOffset = offset;
}

std::byte* NewestContents(const Resource& buffer) {
    // Not `currentOffset`: that is the GPU's slot, which falls behind while offsets are being
    // recorded.
    return buffer.main.cpuAddress + buffer.ring.NewestOffset();
}

void CountWrap(DiscardRing& ring) {
    ++ring.mapsThisPeriod;
    ++ring.wrapsThisPeriod;
}

}  // namespace

HRESULT DiscardMemory(Device& device, GpuAllocation& memory, GpuAllocation* old) {
    const uint32_t refusedBefore = device.commands.refusedBatches;
    const HRESULT hr = RenameAllocation(device, memory, old);
    // A changed count tells a refused batch from a lack of memory. Only the refused batch is
    // reported here and then passed over with a plain lock; other failures go back to the caller.
    if (Succeeded(hr) || device.commands.refusedBatches == refusedBefore) return hr;
    ReportError(device, hr, ErrorSite::Flush);
    return LockAllocationForCpu(device, LockFlags::Write, memory);
}

void RecordBufferOffset(Device& device, D3D10DDI_HRESOURCE hBuffer, uint32_t offset) {
    RecordOrRun<SetBufferOffset>(device, hBuffer, offset);
    device.marks.stateDirty |= MaskOf({StateGroup::CsConstants, StateGroup::CsResources});
}

HRESULT DiscardIntoFreshMemory(Device& device, Resource& buffer, std::byte*& place, GpuAllocation* old) {
    // Must come first: recorded dispatches still mean slots of the old memory, and an offset
    // replayed later would overwrite the 0 set below.
    ReplayRecordedCalls(device);
    if (const HRESULT hr = TakeFreshMemory(device, buffer, old); Failed(hr)) return hr;
    place = buffer.main.cpuAddress;
    buffer.currentOffset = 0;
    // Slot 0 is given away with this call, so the next discard starts one slot further.
    buffer.ring.nextOffset = buffer.ring.slotSize;
    // Counted after TakeFreshMemory has closed the old period, so this wrap belongs to the new
    // one.
    CountWrap(buffer.ring);
    return S_OK;
}

HRESULT ReplaceContents(Device& device, Resource& buffer, const void* contents) {
    std::byte* place;
    HRESULT hr = DiscardContents(device, buffer, place);
    if (Failed(hr)) {
        // The discard left the old memory in place. This lock waits for the GPU, after which the
        // newest slot can be overwritten where it is.
        hr = LockAllocationForCpu(device, LockFlags::Write, buffer.main);
        if (Failed(hr)) return hr;
        place = NewestContents(buffer);
    }
    FastMemCopy(place, contents, buffer.desc.ByteSize());
    NoteNewContents(device, buffer);
    return hr;
}

HRESULT MoveContents(Device& device, Resource& buffer, std::byte*& place) {
    // The GPU may have to write some of them yet.
    if (const HRESULT hr = LockAllocationForCpu(device, LockFlags::Read, buffer.main); Failed(hr)) return hr;
    // Must be taken before the discard, which moves the newest offset on.
    const std::byte* const contents = NewestContents(buffer);
    // Holds the former memory until the copy is done, in case the discard replaces it.
    GpuAllocation old;
    const HRESULT hr = DiscardContents(device, buffer, place, &old);
    // Both are the same when the buffer kept its memory and its newest slot was the first.
    if (Succeeded(hr) && place != contents) FastMemCopy(place, contents, buffer.desc.ByteSize());
    return hr;
}

namespace {

[[gnu::noinline]] HRESULT MapOrMove(Device& device, Resource& buffer, std::byte*& place) {
    if (!buffer.main.cpuAddress) {
        const HRESULT hr = LockAllocationForCpu(device, LockFlags::WriteUnsynchronised, buffer.main);
        if (Failed(hr)) return hr;
        // The first mapping counts as a wrap, just as a discard into fresh memory does.
        CountWrap(buffer.ring);
    } else if (MustMove(device, buffer)) {
        // Stamped before the move, so that further maps in this batch write straight into the
        // newest slot.
        buffer.ring.noOverwriteStamp = PeriodOf(device);
        return MoveContents(device, buffer, place);
    }
    place = NewestContents(buffer);
    return S_OK;
}

}  // namespace

HRESULT WriteNoOverwrite(Device& device, Resource& buffer, std::byte*& place) {
    if (!buffer.main.cpuAddress || device.info.Has(adapter_info::kMoveBusyConstants)) [[unlikely]]
        return MapOrMove(device, buffer, place);
    // The same slot as for the map before, so what the application wrote there earlier stays
    // beside the new data.
    place = NewestContents(buffer);
    return S_OK;
}

}  // namespace CORE
