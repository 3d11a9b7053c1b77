#include "driver/common/exceptions.h"
#include "driver/core/bindings/constant_buffers.h"
#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/draw/multi_draw_request.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/memory_exchange.h"
#include "driver/core/resources/waiting_work.h"

namespace CORE {
namespace {

// What was to be copied there goes with the resource, unless others see it. What was to be copied from there would be
// missing later.
void LeaveWaitingCopy(Device& device, Resource& resource) {
    const std::shared_ptr<WaitingCopy> copy = resource.waitingCopy;
    if (!copy || copy->state == WaitingCopy::State::Busy) return;
    const bool isUnseen = &copy->destination == &resource && !resource.desc.IsShared();
    if (isUnseen || device.removed || Failed(CarryOutCopy(device, resource))) copy->Forget();
}

// Null for a resource that has no other's contents.
Resource* KeptFor(const Resource& place) {
    return place.waitingClear ? place.waitingClear->keptFor : nullptr;
}
void LeaveKeptContents(AnyClear& clear) {
    if (std::holds_alternative<KeptContents>(clear)) clear = {};
}

// Its name may take the memory of any buffer along with which it changed places, so the GPU has to have all that was
// done to them.
void SubmitSwapChains(Device& device) {
    for (Resource* const buffer : device.resources.changedPlaces) SettleMemory(device, *buffer);
    FlushDevice(device);
}

// What waits for its turn finds the resource through its handle, and others go on with what they share. The resource
// goes whatever fails here.
void DoWhatIsOwed(Device& device, Resource& resource) try {
    LeaveWaitingCopy(device, resource);
    if (Resource* const texture = KeptFor(resource); texture && !device.removed) CarryOutClear(device, *texture);
    if (resource.desc.IsShared() && !device.removed) SettleMemory(device, resource);
    if (resource.hasChangedPlaces && !device.removed) SubmitSwapChains(device);
} catch (...) {
    ReportError(device, ResultOfException(), ErrorSite::Memory);
}

// Whether a copy that has the resource is being carried out, or may have to be made again.
bool OutlivesItsHandle(const Resource& resource) {
    return IsCopied(resource) && !resource.desc.IsShared();
}

}  // namespace

bool EndResource(Device& device, DeviceObject& object) {
    std::unique_ptr<Resource> resource(static_cast<Resource*>(&object));
    DropMultiDrawRequest(device, *resource);
    DoWhatIsOwed(device, *resource);
    if (Resource* const texture = KeptFor(*resource)) texture->waitingClear->clear.ChangeForGood(LeaveKeptContents);
    if (device.exchanges && device.exchanges->Has(*resource)) FlushDevice(device, FlushFlags::EvenEmpty);
    ForgetConstantBuffer(device, *resource);

    if (OutlivesItsHandle(*resource)) {
        auto& destroyed = resource->waitingCopy->destroyed;
        (destroyed[0] ? destroyed[1] : destroyed[0]) = std::move(resource);
        return true;
    }

    if (HasOwnMemory(*resource)) LeaveOwnMemory(device, *resource);

    // The kernel driver is told of the shown surfaces that a batch writes, so they must outlive its submission. And where
    // only a present has named one, nobody else may ever submit it.
    if (resource->desc.Binds(D3D10_DDI_BIND_PRESENT) && IsInBatch(device, *resource)) FlushDevice(device);
    return true;
}

namespace {

uint64_t MemoryOf(const Resource& resource) {
    return resource.slices ? resource.slices[0].surfaceSize * resource.desc.arraySize : resource.main.surfaceSize;
}

[[gnu::noinline]] void LookForIdleMemory(Device& device) {
    ObjectEnds& ends = device.ends;
    ends.lookAt = UINT32_MAX;  // for other threads
    FreeIdleMemory(device);
    ends.lookAt = ends.heldPages + ObjectEnds::kMostPages;
}

}  // namespace

void DDI_CALL DestroyResource(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource) {
    Resource& resource = *ResourceFrom(hResource);
    if (resource.extension) resource.extension->registration.Leave();
    const bool endsAtOnce = EndsAtOnce(resource);
    resource.heldPages = static_cast<uint32_t>(MemoryOf(resource) / kPage);
    ReleaseObject(hDevice, hResource.pDrvPrivate, EndResource);

    // Where nobody draws, nothing ends. But a long list is looked through only once for so much more on it.
    Device& device = DeviceFrom(hDevice);
    if (endsAtOnce)
        EndReleasedObjects(device, EndsOf::All);
    else if (device.ends.heldPages.load(std::memory_order_relaxed) > device.ends.lookAt)
        LookForIdleMemory(device);
}

}  // namespace CORE
