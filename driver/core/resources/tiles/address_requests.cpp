#include "driver/core/resources/tiles/address_requests.h"

#include "driver/core/device/device.h"

#include <algorithm>
#include <span>

namespace CORE {
namespace {

// The GPU may use the addresses when the paging queue is done with them.
HRESULT Reserve(Device& device, AddressRequest& request) {
    D3DDDI_RESERVEGPUVIRTUALADDRESS arguments{.hPagingQueue = device.memory.hPagingQueue,
                                              .MinimumAddress = kLargePages.minimum,
                                              .MaximumAddress = kLargePages.maximum,
                                              .Size = request.size};
    const HRESULT hr = device.runtime.kernel.pfnReserveGpuVirtualAddressCb(device.runtime.hRTDevice, &arguments);
    if (Failed(hr) && hr != E_PENDING) return hr;
    request.address = arguments.VirtualAddress;
    device.memory.pagingFenceToWait.RaiseTo(arguments.PagingFenceValue);
    return S_OK;
}

HRESULT Release(Device& device, const AddressRequest& request) {
    const D3DDDICB_FREEGPUVIRTUALADDRESS arguments{request.address, request.size};
    return device.runtime.kernel.pfnFreeGpuVirtualAddressCb(device.runtime.hRTDevice, &arguments);
}

// After what was submitted, and before what comes.
HRESULT Update(Device& device, const AddressRequest& request) {
    constexpr size_t kMostOperations = 1024;
    HRESULT hr = S_OK;
    for (std::span left(request.operations, request.operationCount); !left.empty() && Succeeded(hr);) {
        const size_t count = std::min(left.size(), kMostOperations);
        const D3DDDICB_UPDATEGPUVIRTUALADDRESS arguments{.hContext = device.hContext,
                                                         .hFenceObject = device.memory.hFence,
                                                         .NumOperations = static_cast<UINT>(count),
                                                         .Operations = left.data(),
                                                         .FenceValue = device.commands.lastSubmittedFence};
        hr = device.runtime.kernel.pfnUpdateGpuVirtualAddressCb(device.runtime.hRTDevice, &arguments);
        left = left.subspan(count);
    }
    return hr;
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
    return {&device, AnswerRequest};
}

}  // namespace CORE
