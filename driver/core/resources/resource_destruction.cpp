#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/draw/call_recorder.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/resource.h"

#include <algorithm>

namespace CORE {

void DDI_CALL DestroyResource(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource) {
    const std::unique_ptr<Resource> resource(ResourceFrom(hResource));
    if (!resource) return;
    PutObject<Resource>(hResource.pDrvPrivate, nullptr);

    Device& device = DeviceFrom(hDevice);
    ReplayRecordedCalls(device);

    // The kernel driver is told of the shown surfaces that a batch writes, so they must outlive its submission.
    const auto isInBatch = [&](const GpuAllocation& allocation) { return IsInBatch(device, allocation); };
    if (resource->desc.isPrimary && std::ranges::any_of(resource->Allocations(), isInBatch)) FlushDevice(device);
}

}  // namespace CORE
