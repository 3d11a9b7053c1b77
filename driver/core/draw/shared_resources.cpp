// Resources that devices share change hands: the batch that uses one is submitted before another device may have it.
#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/resource.h"

namespace CORE {

HRESULT DDI_CALL AcquireResource(D3D10DDI_HDEVICE hDevice, const D3D10DDI_HRESOURCE* phResource, UINT value) {
    Device& device = DeviceFrom(hDevice);
    Resource* const resource = phResource ? ResourceFrom(*phResource) : nullptr;
    if (!resource || IsInBatch(device, *resource)) FlushDevice(device);

    const D3DDDICB_SHAREDRESOURCEUSE arguments{value, {}};
    return device.runtime.kernel.pfnAcquireResourceCb(device.runtime.hRTDevice, &arguments);
}

HRESULT DDI_CALL ReleaseResource(D3D10DDI_HDEVICE hDevice, const D3D10DDI_HRESOURCE* phResource, UINT value) {
    Device& device = DeviceFrom(hDevice);
    if (Resource* const resource = phResource ? ResourceFrom(*phResource) : nullptr) {
        SettleMemory(device, *resource);  // others know nothing of what is still owed to it
        if (IsInBatch(device, *resource)) FlushDevice(device);
    }

    const D3DDDICB_SHAREDRESOURCEUSE arguments{value, {}};
    return device.runtime.kernel.pfnReleaseResourceCb(device.runtime.hRTDevice, &arguments);
}

}  // namespace CORE
