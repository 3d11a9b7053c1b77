// Memory whose contents the application can do without: the kernel driver may discard them until it is reclaimed.
#pragma once

#include "ddi/dxgi_functions.h"
#include "driver/core/memory/gpu_allocation.h"

namespace CORE {

// When the batch being written uses the memory, the offer waits for its submission.
HRESULT OfferAllocation(Device& device, GpuAllocation& allocation, uint8_t priority, uint8_t flags);

// Whether there was such an offer: then the memory was never given away.
bool CancelWaitingOffer(GpuAllocation& allocation);

void MakeWaitingOffers(Device& device);

// Takes the memory back and says whether it still has its contents, again and again until the application has heard of a
// loss. What is no longer committed stays on offer, and nobody may use it.
HRESULT ReclaimAllocation(Device& device, GpuAllocation& allocation, D3DDDI_RECLAIM_RESULT& result);
void NoteLossTold(GpuAllocation& allocation);

}  // namespace CORE
