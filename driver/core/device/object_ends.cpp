#include "driver/core/device/object_ends.h"

#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/device/device.h"

namespace CORE {

void ReleaseObject(D3D10DDI_HDEVICE hDevice, void* privateMemory, void (*end)(Device&, DeviceObject&)) {
    Device& device = DeviceFrom(hDevice);
    auto* const object = ObjectIn<DeviceObject>(privateMemory);
    if (!object) return;
    if (privateMemory != object) *static_cast<DeviceObject**>(privateMemory) = nullptr;
    object->end = end;
    device.ends.released.Add(*object);
    EndReleasedObjects(device);
}

void EndReleasedObjects(Device& device) {
    DeviceObject* next = device.ends.released.TakeAll();
    if (!next) return;
    ReplayRecordedCalls(device);
    while (next) {
        DeviceObject& object = *next;
        next = object.nextReleased;
        object.end(device, object);
    }
}

}  // namespace CORE
