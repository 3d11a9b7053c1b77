#include "driver/core/device/object_ends.h"

#include "driver/common/exceptions.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/core_interface.h"
#include "driver/core/device/device.h"
#include "driver/core/resources/memory_exchange.h"
#include "driver/core/resources/waiting_work.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace CORE {
namespace {

void Append(ObjectEnds& ends, DeviceObject& object) {
    object.nextReleased = nullptr;
    (ends.newest ? ends.newest->nextReleased : ends.oldest) = &object;
    ends.newest = &object;
    ++ends.count;
}

DeviceObject& TakeOldest(ObjectEnds& ends) {
    DeviceObject& object = *std::exchange(ends.oldest, ends.oldest->nextReleased);
    if (!ends.oldest) ends.newest = nullptr;
    --ends.count;
    return object;
}

// Null for others.
Resource* AsResource(DeviceObject& object) {
    return object.end.load(std::memory_order_relaxed) == EndResource ? static_cast<Resource*>(&object) : nullptr;
}

// Thousands of small ones are worth as much as a few large ones.
uint32_t PagesOf(DeviceObject& object) {
    constexpr uint32_t kLeast = 4;
    const Resource* const resource = AsResource(object);
    return kLeast + (resource ? resource->heldPages : 0);
}

void TakeReleased(ObjectEnds& ends) {
    for (DeviceObject* next = ends.released.TakeAll(); next;) Append(ends, *std::exchange(next, next->nextReleased));
}

// False: not yet.
bool End(Device& device, DeviceObject& object) try {
    return object.end.load(std::memory_order_relaxed)(device, object);
} catch (...) {
    ReportError(device, ResultOfException(), ErrorSite::Memory);
    return true;
}

// Whether nobody can use the resource's memory any more, and nothing is owed to it or by it.
bool IsIdle(const Device& device, Resource& resource) {
    const ResourceDesc& desc = resource.desc;
    const bool isPlain = !desc.IsShared() && !desc.Binds(D3D10_DDI_BIND_PRESENT) && !desc.IsTiled() &&
                         !desc.IsTilePool() && !resource.extension && !resource.hasChangedPlaces &&
                         resource.boundMask == 0;
    const bool isOwed = resource.waitingCopy || (resource.waitingClear && resource.waitingClear->keptFor);
    const uint64_t completed = CompletedFence(device.memory);
    return isPlain && !isOwed && std::ranges::all_of(resource.Allocations(), [&](const GpuAllocation& memory) {
               return memory.lastUseFence <= completed;
           });
}

}  // namespace

void ReleaseObject(D3D10DDI_HDEVICE hDevice, void* privateMemory, DeviceObject::End end) {
    auto& object = *ObjectIn<DeviceObject>(privateMemory);
    if (privateMemory != &object) *static_cast<DeviceObject**>(privateMemory) = nullptr;
    object.end.store(end, std::memory_order_relaxed);
    ObjectEnds& ends = DeviceFrom(hDevice).ends;
    ends.heldPages += PagesOf(object);
    ends.released.Add(object);
}

namespace {

[[gnu::noinline]] void EndThose(Device& device, EndsOf which) {
    constexpr uint32_t kLeastAtOnce = 64, kFramesForMost = 4;
    ObjectEnds& ends = device.ends;
    const std::scoped_lock lock(ends.turn);
    TakeReleased(ends);
    if (ends.count == 0) return;
    ReplayRecordedCalls(device);
    uint32_t left = which == EndsOf::All ? ends.count : std::max(kLeastAtOnce, ends.count / kFramesForMost);
    for (left = std::min(left, ends.count); left > 0; --left) {
        DeviceObject& object = TakeOldest(ends);
        const uint32_t pages = PagesOf(object);
        if (End(device, object))
            ends.heldPages -= pages;
        else
            Append(ends, object);
    }
    ends.lookAt = 2 * ObjectEnds::kMostPages;
}

}  // namespace

// Mostly there are none.
void EndReleasedObjects(Device& device, EndsOf which) {
    if (device.ends.heldPages.load(std::memory_order_relaxed) != 0) EndThose(device, which);
}

// Calls that name what is on the list were made before it came there. So once none is queued or recorded, none will be.
bool FreeIdleMemory(Device& device) {
    ObjectEnds& ends = device.ends;
    if (!ends.turn.try_lock()) return false;  // somebody is at it, perhaps this thread
    const std::scoped_lock lock(std::adopt_lock, ends.turn);
    TakeReleased(ends);
    const QueuedCalls* const queue = ends.queue;
    if ((queue && !queue->AreCarriedOut()) || (device.recorder && !device.recorder->IsIdle())) return false;
    if (device.exchanges) return false;  // a refused batch gives memory back to the texture that had it
    const uint32_t before = ends.heldPages;
    for (DeviceObject* next = ends.oldest; next; next = next->nextReleased) {
        Resource* const resource = AsResource(*next);
        if (!resource || resource->heldPages == 0 || !IsIdle(device, *resource)) continue;
        for (GpuAllocation& memory : resource->Allocations()) DestroyAllocation(memory);
        ends.heldPages -= std::exchange(resource->heldPages, 0);
    }
    return ends.heldPages < before;
}

}  // namespace CORE
