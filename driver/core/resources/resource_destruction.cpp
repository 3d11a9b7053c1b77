#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/draw/call_recorder.h"
#include "driver/core/resources/pending_work.h"

namespace CORE {

void DDI_CALL DestroyResource(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource) {
    std::unique_ptr<Resource> resource(ResourceFrom(hResource));
    if (!resource) return;
    PutObject<Resource>(hResource.pDrvPrivate, nullptr);

    Device& device = DeviceFrom(hDevice);
    ReplayRecordedCalls(device);

    // The other resource of a copy still needs this one.
    ResolvePendingCopy(device, *resource);
    if (PendingCopy* const copy = resource->pendingCopy.get(); copy && copy->busy)
        return copy->destroyed.push_back(std::move(resource));

    // The kernel driver is told of the shown surfaces that a batch writes, so they must outlive its submission.
    if (resource->desc.isPrimary && IsInBatch(device, *resource)) FlushDevice(device);
}

}  // namespace CORE
