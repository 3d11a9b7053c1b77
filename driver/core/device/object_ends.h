// The end of an object. Any thread may destroy one, which only releases it. The thread that draws ends it, where no
// queued or recorded call can name it any more: at the beginning or end of a call that has waited for all queued ones.
// An end may submit the batch, so it never stands within a call.
#pragma once

#include "driver/common/made_objects.h"
#include "driver/core/device/handles.h"

namespace CORE {

// The device's part.
struct ObjectEnds {
    ReleasedObjects<DeviceObject> released;
};

// For destroy functions: gives the handle up. `end` destroys the object, and does what that takes.
void ReleaseObject(D3D10DDI_HDEVICE hDevice, void* privateMemory, void (*end)(Device&, DeviceObject&));

// For objects that nobody has to forget.
template <class Object>
void ReleaseObject(D3D10DDI_HDEVICE hDevice, void* privateMemory) {
    ReleaseObject(hDevice, privateMemory, [](Device&, DeviceObject& object) { delete static_cast<Object*>(&object); });
}

// For the thread that draws.
void EndReleasedObjects(Device& device);

}  // namespace CORE
