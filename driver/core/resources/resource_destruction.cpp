#include "driver/core/bindings/constant_buffers.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/draw/multi_draw_request.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/resources/pending_work.h"

namespace CORE {
namespace {

// Whether anybody else sees what a deferred copy will write.
bool IsAwaited(const Resource& resource) {
    return resource.desc.IsShared() || resource.pendingCopy.use_count() > 1;
}

void DropCopyTo(Resource& resource) {
    PendingCopy* const copy = resource.pendingCopy.get();
    if (copy && copy->destination == &resource && copy->IsWaiting()) copy->copy = {};
}

}  // namespace

void DDI_CALL DestroyResource(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource) {
    if (!ResourceFrom(hResource)) return;
    Device& device = DeviceFrom(hDevice);
    DropMultiDrawRequest(device, hResource);

    // What waits for its turn finds the resource through its handle.
    ReplayRecordedCalls(device);
    DropCopyTo(*ResourceFrom(hResource));
    if (IsAwaited(*ResourceFrom(hResource)) && Failed(ResolvePendingCopy(device, *ResourceFrom(hResource))))
        ResourceFrom(hResource)->pendingCopy->copy = {};  // later there would be nothing to copy from

    std::unique_ptr<Resource> resource(ResourceFrom(hResource));
    ForgetConstantBuffer(device, *resource);
    PutObject<Resource>(hResource.pDrvPrivate, nullptr);

    // A copy that is being carried out still needs both of its resources.
    if (PendingCopy* const copy = resource->pendingCopy.get(); copy && copy->busy)
        return copy->destroyed.push_back(std::move(resource));

    if (HasOwnMemory(*resource)) LeaveOwnMemory(device, *resource);

    // The kernel driver is told of the shown surfaces that a batch writes, so they must outlive its submission.
    if (resource->desc.isPrimary && IsInBatch(device, *resource)) FlushDevice(device);
}

}  // namespace CORE
