// The end of a batch.
#pragma once

#include "ddi/types.h"
#include "driver/core/family.h"

namespace CORE {

struct Device;

enum class FlushFlags : uint32_t {
    UnlessEmpty = 1,
    EvenEmpty = 2,
};

// Ends a batch, submits it and starts the next. Every batch leaves the 3D pipeline selected, so that the next one can
// start without asking. A batch that the kernel driver refuses is lost, with all its effects (batch_journal.h); the
// next one starts all the same.
HRESULT FlushCommandBuffer(Device& device, FlushFlags flags = FlushFlags::UnlessEmpty);

// The same for device functions, which report a failure.
HRESULT FlushDevice(Device& device, FlushFlags flags = FlushFlags::UnlessEmpty);

// While a series lasts, each batch builds on those before it: once one of them is refused, none is submitted.
void SetSeries(Device& device, bool lasts);

// Between two batches, the GPU signals a fence or waits for it.
HRESULT SignalOnGpu(const Device& device, D3DKMT_HANDLE hFence, uint64_t value);
HRESULT WaitOnGpu(const Device& device, D3DKMT_HANDLE hFence, uint64_t value);

// For a request without which the GPU would hang, so that one failure is not the last word.
template <class Request>
HRESULT Insist(Request request) {
    return Succeeded(request()) || Succeeded(request()) ? S_OK : D3DDDIERR_DEVICEREMOVED;
}

// Makes the GPU wait for the paging that brings the memory of what is submitted next.
HRESULT WaitForPaging(Device& device);

}  // namespace CORE
