#include "driver/core/memory/offers.h"

#include "driver/core/device/device.h"
#include "driver/core/memory/gpu_access.h"

#include <utility>

namespace CORE {
namespace {

HRESULT Offer(const RuntimeLink& runtime, GpuAllocation& allocation, UINT priority, UINT flags) {
    constexpr UINT kAllowDecommit = 1;
    D3DDDICB_OFFERALLOCATIONS arguments{
        .HandleList = &allocation.hAllocation,
        .NumAllocations = 1,
        .Priority = priority,
    };
    const bool hasFlags = runtime.interfaceVersion >= kInterface22 && runtime.kernel.pfnOfferAllocations2Cb;
    if (hasFlags) arguments.Flags = flags & kAllowDecommit;
    const auto offer = hasFlags ? runtime.kernel.pfnOfferAllocations2Cb : runtime.kernel.pfnOfferAllocationsCb;
    const HRESULT hr = offer(runtime.hRTDevice, &arguments);
    if (Failed(hr)) return hr;
    allocation.isResident = false;
    allocation.Leave();
    return S_OK;
}

}  // namespace

HRESULT OfferAllocation(Device& device, GpuAllocation& allocation, uint8_t priority, uint8_t flags) {
    if (!allocation.hAllocation) return S_OK;
    const HRESULT unlocked = UnlockAllocation(device, allocation, true);
    if (!IsInBatch(device, allocation)) return Offer(device.runtime, allocation, priority, flags);
    allocation.offerPriority = priority;
    allocation.offerFlags = flags;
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
    for (RingPlace* place = memory.residents.previous; place != &memory.residents;) {
        GpuAllocation& allocation = static_cast<GpuAllocation&>(*place);
        place = place->previous;
        if (allocation.lastUseFence < device.commands.lastSubmittedFence) return;
        const uint8_t priority = std::exchange(allocation.offerPriority, 0);
        if (priority) Offer(device.runtime, allocation, priority, allocation.offerFlags);
    }
}

}  // namespace CORE
