// Handles that the driver keeps and gives back with every call: each leads to its object, and a mix-up shows.
#pragma once

#include "ddi/types.h"

namespace host {

template <class Object>
class HandedOut {
public:
    HandedOut() = default;
    HandedOut(const HandedOut&) = delete;

    RuntimeHandle Handle() { return this; }

    // Null when the word is no handle of such an object.
    static Object* From(RuntimeHandle handle) {
        auto* self = static_cast<HandedOut*>(handle);
        return self && self->mark_ == &kMark ? static_cast<Object*>(self) : nullptr;
    }

private:
    static constexpr char kMark = 0;
    const char* mark_ = &kMark;
};

}  // namespace host
