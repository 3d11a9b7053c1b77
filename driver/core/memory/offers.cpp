/*
 * Offers memory to the kernel driver, which may then discard its contents, and reclaims it later.
 * While the batch being written uses an allocation, the offer is only stored in it, and
 * MakeWaitingOffers passes it on after the submission. A reclaim before then just cancels the
 * stored offer; after it, the kernel driver is asked. A loss of contents stays marked in
 * offerFlags until NoteLossTold. Offers take memory out of the ring of residents, hence the
 * residency lock around them.
 */
#include "driver/core/memory/offers.h"

#include "driver/core/device/device.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/memory/memory_failure.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace CORE {
namespace {

constexpr UINT kAllowDecommit = 1;

// Of GpuAllocation::offerFlags.
constexpr uint8_t kIsOffered = 0x80;  // the kernel driver has it
constexpr uint8_t kIsLost = 0x40;     // it came back without its contents, and nobody has heard of that yet

// With Memory::residency held. Reclaiming makes the memory resident again, so it counts as that all the time; only
// nobody may evict it meanwhile.
HRESULT Offer(const RuntimeLink& runtime, GpuAllocation& allocation, UINT priority, UINT flags) {
    D3DDDICB_OFFERALLOCATIONS arguments{
        .HandleList = &allocation.hAllocation,
        .NumAllocations = 1,
        .Priority = priority,
    };
    const bool hasFlags = runtime.interfaceVersion >= kInterface22 && runtime.kernel.pfnOfferAllocations2Cb;
    if (hasFlags) arguments.Flags = flags & kAllowDecommit;
    const auto offer = hasFlags ? runtime.kernel.pfnOfferAllocations2Cb : runtime.kernel.pfnOfferAllocationsCb;
    if (!offer) return E_NOTIMPL;
    const HRESULT hr = Traced(offer(runtime.hRTDevice, &arguments), RefusedRequest::Offer);
    if (Failed(hr)) return hr;
    // The stored request bit goes, and a loss not yet told stays: 0x41 becomes 0xC0.
    allocation.offerFlags = kIsOffered | (allocation.offerFlags & kIsLost);
    allocation.Leave();
    return S_OK;
}

}  // namespace

HRESULT OfferAllocation(Device& device, GpuAllocation& allocation, uint8_t priority, uint8_t flags) {
    if (!allocation.hAllocation) return S_OK;
    allocation.belongsToResource = true;  // for good: it may be destroyed without being reclaimed
    const HRESULT unlocked = UnlockAllocation(device, allocation, true);
    if (!IsInBatch(device, allocation)) {
        const std::scoped_lock lock(device.memory.residency);
        return Offer(device.runtime, allocation, priority, flags);
    }
    // A nonzero priority is what marks the offer as waiting; 0 would be taken for none.
    allocation.offerPriority = priority;
    allocation.offerFlags = (flags & kAllowDecommit) | (allocation.offerFlags & kIsLost);
    device.memory.hasWaitingOffers = true;
    return unlocked;
}

bool CancelWaitingOffer(GpuAllocation& allocation) {
    return std::exchange(allocation.offerPriority, 0) != 0;
}

// What the last batch used is at the end of the ring.
void MakeWaitingOffers(Device& device) {
    Memory& memory = device.memory;
    if (!std::exchange(memory.hasWaitingOffers, false)) return;
    const std::scoped_lock lock(memory.residency);
    for (RingPlace* place = memory.residents.previous; place != &memory.residents;) {
        GpuAllocation& allocation = static_cast<GpuAllocation&>(*place);
        // Steps on first, since Offer takes the allocation out of the ring.
        place = place->previous;
        // The ring is in order of last use, so the first older entry ends the search: with 8
        // submitted last and uses of 8, 8, 7 from the end, it stops at the third.
        if (allocation.lastUseFence < device.commands.lastSubmittedFence) return;
        // Cleared before the attempt, so an offer that the kernel driver refuses is not repeated.
        const uint8_t priority = std::exchange(allocation.offerPriority, 0);
        if (priority) Offer(device.runtime, allocation, priority, allocation.offerFlags);
    }
}

// --- taking it back --------------------------------------------------------------------------------------------------

namespace {

// Older runtimes only say whether the contents are lost.
HRESULT ReclaimAtOnce(const RuntimeLink& runtime, GpuAllocation& allocation, BOOL& isDiscarded) {
    if (!runtime.kernel.pfnReclaimAllocationsCb) return E_NOTIMPL;
    D3DDDICB_RECLAIMALLOCATIONS arguments{
        .HandleList = &allocation.hAllocation, .pDiscarded = &isDiscarded, .NumAllocations = 1};
    return runtime.kernel.pfnReclaimAllocationsCb(runtime.hRTDevice, &arguments);
}

}  // namespace

HRESULT ReclaimAllocation(Device& device, GpuAllocation& allocation, D3DDDI_RECLAIM_RESULT& result) {
    result = allocation.offerFlags & kIsLost ? D3DDDI_RECLAIM_RESULT_DISCARDED : D3DDDI_RECLAIM_RESULT_OK;
    // The kernel driver has not heard of a waiting offer, so cancelling it is enough.
    if (CancelWaitingOffer(allocation) || !(allocation.offerFlags & kIsOffered)) return S_OK;
    const RuntimeLink& runtime = device.runtime;
    const bool hasResults = runtime.interfaceVersion >= kInterface22 && runtime.kernel.pfnReclaimAllocations3Cb;
    const auto reclaim = hasResults ? runtime.kernel.pfnReclaimAllocations3Cb : runtime.kernel.pfnReclaimAllocations2Cb;
    BOOL answer = 0;
    HRESULT hr;
    if (reclaim) {
        D3DDDICB_RECLAIMALLOCATIONS2 arguments{.hPagingQueue = device.memory.hPagingQueue,
                                               .NumAllocations = 1,
                                               .HandleList = &allocation.hAllocation,
                                               .pDiscarded = &answer};
        hr = reclaim(runtime.hRTDevice, &arguments);
        // The memory may still be on its way back, so the next submission has to wait for this
        // paging fence. That is also why E_PENDING does not count as a failure below.
        device.memory.pagingFenceToWait.RaiseTo(arguments.PagingFenceValue);
    } else {
        hr = ReclaimAtOnce(runtime, allocation, answer);
    }
    if (Failed(Traced(hr, RefusedRequest::Reclaim)) && hr != E_PENDING) return hr;
    // The larger value is the worse one, so a new OK (0) does not hide an earlier loss (1).
    if (hasResults)
        result = std::max(result, static_cast<D3DDDI_RECLAIM_RESULT>(answer));
    else if (answer)
        result = D3DDDI_RECLAIM_RESULT_DISCARDED;
    // When the memory is not committed, the flags stay as they are: the allocation still counts as
    // offered, and the next reclaim asks again.
    if (result != D3DDDI_RECLAIM_RESULT_NOT_COMMITTED)
        allocation.offerFlags = result == D3DDDI_RECLAIM_RESULT_DISCARDED ? kIsLost : 0;
    return S_OK;
}

void NoteLossTold(GpuAllocation& allocation) {
    // Until this is called, later reclaims go on reporting the loss.
    allocation.offerFlags &= ~kIsLost;
}

}  // namespace CORE
