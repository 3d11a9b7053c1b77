// From the runtime's handles to the driver's objects. All but the device live in memory of their own: the first word of
// the runtime's memory leads there, and null says that there is no object. The words behind it are the layers'.
#pragma once

#include "ddi/types.h"
#include "driver/core/family.h"

#include <atomic>
#include <type_traits>

namespace CORE {

struct Device;

// What the driver asks the runtime to keep for each object.
inline constexpr SIZE_T kPrivateObjectSize = 20;

// Every object begins with a pointer to itself, so that its address is a handle for as long as it lives
// (made_objects.h).
struct DeviceObject {
    DeviceObject() = default;
    // A copy is an object of its own.
    DeviceObject(const DeviceObject&) {}
    DeviceObject& operator=(const DeviceObject&) { return *this; }  // NOLINT(bugprone-unhandled-self-assignment)

    DeviceObject* const self = this;

    // From its release on (object_ends.h).
    using End = bool (*)(Device& device, DeviceObject& object);
    std::atomic<End> end = nullptr;
    DeviceObject* nextReleased = nullptr;
    bool IsReleased() const { return end.load(std::memory_order_relaxed) != nullptr; }
};

template <class Object>
Object* ObjectIn(const void* privateMemory) {
    if (!privateMemory) return nullptr;
    return *static_cast<Object* const*>(privateMemory);
}

template <class Object>
void PutObject(void* privateMemory, Object* object) {
    static_assert(std::is_base_of_v<DeviceObject, Object> && !std::is_polymorphic_v<Object>);
    static_assert(alignof(Object) >= 16, "handles lead to multiples of 16");
    *static_cast<Object**>(privateMemory) = object;
}

}  // namespace CORE
