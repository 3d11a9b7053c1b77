/*
 * Answers the surface-layout library when it asks to reserve, release or remap GPU virtual
 * addresses. AnswerRequest checks a request and hands it to the function for its action, which
 * goes through the kernel callbacks. Remapping is ordered against the GPU's work by one fence of
 * the device, whose latest value is kept in lastTileFence: Update advances it, and Release waits
 * for it on the CPU before addresses are given up.
 */
#include "driver/core/resources/tiles/address_requests.h"

#include "driver/core/device/device.h"

#include <algorithm>
#include <span>

namespace CORE {
namespace {

HRESULT Reserve(Device& device, AddressRequest& request) {
    D3DDDI_RESERVEGPUVIRTUALADDRESS arguments{
        .MinimumAddress = kLargePages.minimum, .MaximumAddress = kLargePages.maximum, .Size = request.size};
    const HRESULT hr = device.runtime.kernel.pfnReserveGpuVirtualAddressCb(device.runtime.hRTDevice, &arguments);
    request.address = arguments.VirtualAddress;
    return hr;
}

// Tiles that no batch has used may still be about to change.
HRESULT Release(Device& device, const AddressRequest& request) {
    Memory& memory = device.memory;
    const uint64_t lastChange = memory.lastTileFence;
    // The fence counts the changes of the whole device, so this waits for the latest one even if
    // it concerned other addresses.
    if (ValueOf(memory.tileFenceAddress) < lastChange) WaitOnCpu(device, memory.hTileFence, lastChange);
    const D3DDDICB_FREEGPUVIRTUALADDRESS arguments{request.address, request.size};
    return device.runtime.kernel.pfnFreeGpuVirtualAddressCb(device.runtime.hRTDevice, &arguments);
}

HRESULT OpenTileFence(Device& device) {
    Memory& memory = device.memory;
    // Made by the first update and kept for the later ones.
    if (memory.hTileFence) return S_OK;
    D3DDDICB_CREATESYNCHRONIZATIONOBJECT2 fence;
    if (const HRESULT hr = CreateFence(device.runtime, fence); Failed(hr)) return hr;
    memory.hTileFence = fence.hSyncObject;
    memory.tileFenceAddress = fence.FenceValueCPUVirtualAddress;
    return S_OK;
}

// The kernel driver begins when the fence has the value, and then gives it the next one.
HRESULT ChangeTiles(Device& device, std::span<const D3DDDI_UPDATEGPUVIRTUALADDRESS_OPERATION> operations) {
    Memory& memory = device.memory;
    const D3DDDICB_UPDATEGPUVIRTUALADDRESS arguments{.hContext = device.hContext,
                                                     .hFenceObject = memory.hTileFence,
                                                     .NumOperations = static_cast<UINT>(operations.size()),
                                                     .Operations = operations.data(),
                                                     .FenceValue = memory.lastTileFence};
    const HRESULT hr = device.runtime.kernel.pfnUpdateGpuVirtualAddressCb(device.runtime.hRTDevice, &arguments);
    // Counted only when the change was accepted: otherwise later waits would be for a value that
    // no change brings.
    if (Succeeded(hr)) ++memory.lastTileFence;
    return hr;
}

// After what was submitted, and before what comes: if the GPU didn't wait, its next signal could come before the change,
// which would then take the fence back.
HRESULT Update(Device& device, const AddressRequest& request) {
    constexpr size_t kMostOperations = 1024;
    Memory& memory = device.memory;
    if (const HRESULT hr = OpenTileFence(device); Failed(hr)) return hr;
    if (const HRESULT hr = SignalOnGpu(device, memory.hTileFence, memory.lastTileFence + 1); Failed(hr)) return hr;
    // With lastTileFence at 5 and 1500 operations, the GPU signals 6; 1024 operations start at 6
    // and end with 7, the other 476 start at 7 and end with 8, and the GPU waits for 8.
    const uint64_t signalled = ++memory.lastTileFence;

    HRESULT hr = S_OK;
    for (std::span left(request.operations, request.operationCount); !left.empty() && Succeeded(hr);) {
        const size_t count = std::min(left.size(), kMostOperations);
        hr = ChangeTiles(device, left.first(count));
        left = left.subspan(count);
    }
    // No change was accepted, so there is nothing to wait for. After a failure halfway, the
    // changes before it still need the wait.
    if (memory.lastTileFence == signalled) return hr;
    const HRESULT waits = Insist([&] { return WaitOnGpu(device, memory.hTileFence, memory.lastTileFence); });
    return Failed(waits) ? waits : hr;
}

HRESULT DDI_CALL AnswerRequest(void* context, AddressRequest* request) {
    if (!request || request->type != AddressRequest::kType || request->code != AddressRequest::kCode) return E_FAIL;
    Device& device = *static_cast<Device*>(context);
    switch (request->action) {
        case AddressAction::Reserve:
            return Reserve(device, *request);
        case AddressAction::Release:
            return Release(device, *request);
        case AddressAction::Update:
            return Update(device, *request);
    }
    return E_NOTIMPL;
}

}  // namespace

AddressServices AddressServicesOf(Device& device) {
    // AnswerRequest casts this pointer back, so the device has to outlive the services.
    return {&device, AnswerRequest};
}

}  // namespace CORE
