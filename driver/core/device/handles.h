// From the runtime's handles to the driver's objects. All but the device live in memory of their own: the first word of
// the runtime's memory leads there, and null says that there is no object. The words behind it are the layers'.
#pragma once

#include "ddi/types.h"
#include "driver/core/family.h"

namespace CORE {

// What the driver asks the runtime to keep for each object.
inline constexpr SIZE_T kPrivateObjectSize = 20;

template <class Object>
Object* ObjectIn(const void* privateMemory) {
    if (!privateMemory) return nullptr;
    return *static_cast<Object* const*>(privateMemory);
}

template <class Object>
void PutObject(void* privateMemory, Object* object) {
    static_assert(alignof(Object) >= 16, "handles lead to multiples of 16");
    *static_cast<Object**>(privateMemory) = object;
}

// The runtime may destroy what was never created.
template <class Object>
void DestroyObject(void* privateMemory) {
    delete ObjectIn<Object>(privateMemory);
    if (privateMemory) PutObject<Object>(privateMemory, nullptr);
}

}  // namespace CORE
