#include "driver/core/memory/gpu_access.h"

#include "driver/core/memory/memory_failure.h"
#include "driver/core/resources/tiles/tile_mappings.h"

#include <algorithm>
#include <mutex>
#include <thread>

namespace CORE {
namespace {

constexpr UINT kEvictOnlyIfNeeded = 1;

HRESULT RequestResidency(Device& device, const GpuAllocation& allocation, UINT flags, uint64_t& bytesToTrim) {
    Memory& memory = device.memory;
    const UINT priority = 0;
    D3DDDI_MAKERESIDENT arguments{
        .hPagingQueue = memory.hPagingQueue,
        .NumAllocations = 1,
        .AllocationList = &allocation.hAllocation,
        .PriorityList = &priority,
        .Flags = flags,
    };
    const HRESULT hr = device.runtime.kernel.pfnMakeResidentCb(device.runtime.hRTDevice, &arguments);
    bytesToTrim = arguments.NumBytesToTrim;
    if (hr != E_PENDING) return hr;
    memory.pagingFenceToWait.RaiseTo(arguments.PagingFenceValue);
    return S_OK;
}

// Evicts what was used longest ago, but nothing that the batch being written uses. Returns whether there was any.
bool Trim(Device& device, uint64_t bytes) {
    const uint64_t freed = device.memory.releases.FreeAllPassed(CompletedFence(device.memory));
    uint64_t missing = bytes;
    EvictOldest(device, device.commands.batchFence - 1, missing);
    return freed > 0 || missing < bytes;
}

// Can take long, so nobody holds Memory::residency meanwhile. Other threads only look at what is resident. There may be
// less memory each time that the kernel driver is asked, and what must succeed and fails costs the device: that comes
// last.
HRESULT MakeResident(Device& device, GpuAllocation& allocation) {
    uint64_t bytesToTrim = 0;
    const auto request = [&](UINT flags) { return RequestResidency(device, allocation, flags, bytesToTrim); };
    HRESULT hr = request(0);
    while (IsOutOfMemory(hr) && Trim(device, std::max(bytesToTrim, allocation.allocationSize))) hr = request(0);
    if (IsOutOfMemory(hr))
        hr = request(kResidencyMustSucceed);
    else if (bytesToTrim > 0)
        Trim(device, bytesToTrim);
    allocation.isResident = Succeeded(hr);
    return hr;
}

// Once the paging queue has reached its fence, nobody needs to ask again.
void WaitForMapping(Device& device, GpuAllocation& allocation) {
    if (allocation.pagingFence > CompletedPagingFence(device.memory))
        device.memory.pagingFenceToWait.RaiseTo(allocation.pagingFence);
    else
        allocation.pagingFence = 0;
}

// The kernel driver takes only so many of a batch, and only what it has allocated as such. The batch ends with the next
// request for room, while those of one more draw still fit.
void NotePrimary(CommandBuffer& commands, const GpuAllocation& allocation) {
    constexpr uint32_t kMostOfADraw = 8;
    constexpr uint32_t kEnough = kMaxWrittenPrimaries - kMostOfADraw;
    if (!allocation.layout->request.flags.Has(LayoutFlag::Primary)) return;
    if (commands.writtenPrimaryCount == kMaxWrittenPrimaries) return;
    commands.writtenPrimaries[commands.writtenPrimaryCount++] = allocation.hAllocation;
    if (commands.writtenPrimaryCount > kEnough) commands.ReferToNoMore();
}

// Nobody takes the memory away again before the batch is done.
HRESULT KeepForBatch(Device& device, GpuAllocation& allocation) {
    std::unique_lock lock(device.memory.residency);
    if (!allocation.isResident) {
        lock.unlock();
        if (const HRESULT hr = MakeResident(device, allocation); Failed(hr)) return hr;
        lock.lock();
    }
    allocation.EnterBefore(device.memory.residents);
    allocation.lastUseFence = device.commands.batchFence;
    return S_OK;
}

// When even that fails which must succeed, the kernel driver has given the device up.
void LoseDevice(Device& device, const GpuAllocation& allocation, HRESULT hr) {
    TraceFailure(allocation, hr, MemoryFailure::NotResident);
    ReportError(device, D3DDDIERR_DEVICEREMOVED, ErrorSite::AllocationReference);
}

}  // namespace

void NoteUse(Device& device, GpuAllocation& allocation, bool write) {
    CommandBuffer& commands = device.commands;
    if (allocation.tiles) {
        ReferenceTiles(device, *allocation.tiles, write);
    } else if (!IsInBatch(device, allocation)) {
        if (const HRESULT hr = KeepForBatch(device, allocation); Failed(hr)) LoseDevice(device, allocation, hr);
        if (allocation.pagingFence != 0) WaitForMapping(device, allocation);
        commands.memoryLeft -= static_cast<int64_t>(allocation.surfaceSize);
    }
    allocation.lastUseFence = commands.batchFence;
    if (!write) return;
    if (allocation.isPrimary) NotePrimary(commands, allocation);
    allocation.lastWriteFence = commands.batchFence;
}

void KeepResident(Device& device, GpuAllocation& allocation) {
    if (const HRESULT hr = MakeResident(device, allocation); Failed(hr)) LoseDevice(device, allocation, hr);
    device.memory.pagingFenceToWait.RaiseTo(allocation.pagingFence);
}

// What the kernel driver keeps leaves the ring as well, and gets its place again with its next use.
HRESULT EvictAllocation(Device& device, GpuAllocation& allocation) {
    if (!allocation.isResident) return S_OK;
    D3DDDICB_EVICT arguments{
        .NumAllocations = 1, .AllocationList = &allocation.hAllocation, .Flags = kEvictOnlyIfNeeded};
    const HRESULT hr =
        Traced(device.runtime.kernel.pfnEvictCb(device.runtime.hRTDevice, &arguments), RefusedRequest::Eviction);
    allocation.Leave();
    if (Failed(hr) && hr != E_PENDING) return hr;
    allocation.isResident = false;
    return S_OK;
}

// Whatever happened during a wait, the oldest comes first again. A refusal counts if too little was left to take.
HRESULT EvictOldest(Device& device, uint64_t lastUse, uint64_t& bytes) {
    const RingPlace& residents = device.memory.residents;
    HRESULT refusal = S_OK;
    std::unique_lock lock(device.memory.residency);
    while (bytes > 0 && !residents.IsAlone()) {
        GpuAllocation& oldest = static_cast<GpuAllocation&>(*residents.next);
        if (oldest.lastUseFence > lastUse) break;
        const uint64_t fence = std::min(oldest.lastUseFence, device.commands.lastSubmittedFence);
        if (fence > CompletedFence(device.memory)) {
            lock.unlock();
            if (const HRESULT hr = WaitForSubmitted(device, fence); Failed(hr)) return hr;
            lock.lock();
            continue;
        }
        const uint64_t size = oldest.allocationSize;
        if (const HRESULT hr = EvictAllocation(device, oldest); Failed(hr))
            refusal = hr;
        else
            bytes -= std::min(bytes, size);

        // Who draws meanwhile waits for one eviction, not for all.
        lock.unlock();
        std::this_thread::yield();
        lock.lock();
    }
    return bytes > 0 ? refusal : S_OK;
}

}  // namespace CORE
