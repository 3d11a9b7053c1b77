// Frames as the application shows them. One that shows none has ended a frame when it asks for a flush, or copies a
// picture to where somebody else shows it.
#pragma once

#include <cstdint>

namespace CORE {

struct FrameCount {
    uint32_t number = 0;
    bool arePresented = false;

    // Says whether this was the end of one.
    bool End(bool isPresented) {
        arePresented |= isPresented;
        if (arePresented != isPresented) return false;
        ++number;
        return true;
    }
};

}  // namespace CORE
