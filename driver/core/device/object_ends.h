// The end of an object. Any thread may destroy one, which only releases it. The thread that draws ends it, where no
// queued or recorded call can name it any more: at the beginning or end of a call that has waited for all queued ones.
// An end may submit the batch, so it never stands within a call.
#pragma once

#include "driver/common/made_objects.h"
#include "driver/common/spin_lock.h"
#include "driver/core/device/handles.h"
#include "driver/core/hardware/gpu_address.h"

class QueuedCalls;

namespace CORE {

// The device's part.
struct ObjectEnds {
    static constexpr uint32_t kMostPages = (100 << 20) / kPage;

    ReleasedObjects<DeviceObject> released;
    std::atomic<uint32_t> heldPages = 0;            // by all that are released
    std::atomic<uint32_t> lookAt = 2 * kMostPages;  // so many, for idle memory among them

    // While a layer queues calls, it says when objects may end.
    std::atomic<const QueuedCalls*> queue = nullptr;
    bool IsQueueOpen() const { return queue.load(std::memory_order_relaxed); }

    // Those that were taken from there and are left, the oldest in front. Whoever ends them, or takes their memory, holds
    // the lock.
    SpinLock turn;
    DeviceObject* oldest = nullptr;
    DeviceObject* newest = nullptr;
    uint32_t count = 0;
};

// For destroy functions: gives the handle up. `end` destroys the object, and does what that takes; false: it can't yet.
void ReleaseObject(D3D10DDI_HDEVICE hDevice, void* privateMemory, DeviceObject::End end);

// For objects that nobody has to forget. Their names are free at once.
template <class Object>
void ReleaseObject(D3D10DDI_HDEVICE hDevice, void* privateMemory) {
    if constexpr (requires(Object object) { object.registration.Leave(); })
        ObjectIn<Object>(privateMemory)->registration.Leave();
    ReleaseObject(hDevice, privateMemory, [](Device&, DeviceObject& object) {
        delete static_cast<Object*>(&object);
        return true;
    });
}

// For the thread that draws. When much was released at once, such as all of a level, some ends with each frame, or the
// next one would wait for all of it.
enum class EndsOf : uint8_t { Some, All };
void EndReleasedObjects(Device& device, EndsOf which);

// For any thread that lacks memory, while nobody may be drawing: gives back what the GPU is done with of released
// resources that no call can name any more. They themselves end later. False: there was none.
bool FreeIdleMemory(Device& device);

// Whether the memory of what was released is worth an end before the frame's, or where there are no frames.
inline bool HoldMuch(const ObjectEnds& ends) {
    return ends.heldPages.load(std::memory_order_relaxed) > ObjectEnds::kMostPages;
}

// For the thread that draws, between two calls.
inline void LimitReleases(Device& device, const ObjectEnds& ends) {
    if (HoldMuch(ends) && !ends.IsQueueOpen()) [[unlikely]]
        EndReleasedObjects(device, EndsOf::Some);
}

}  // namespace CORE
