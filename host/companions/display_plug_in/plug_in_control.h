// What a test or host decides for the display's plug-in, and sees of it. The driver has the same load of the file.
#pragma once

#include "companions/display_plug_in.h"
#include "platform/module.h"

#include <array>
#include <cmath>
#include <cstdint>
#include <functional>
#include <vector>

namespace host {

struct PlugInControl {
    // Its answers: 0 is success.
    int32_t initialization = 0, firstFrame = 0, frame = 0;
    bool throws = false;  // instead of answering
    std::function<void()> whileDescribing = [] {};

    int32_t initializations = 0;               // that are in force
    std::vector<PlugInParameters> parameters;  // of each frame that it was asked for

    // What it writes for all devices.
    std::array<uint32_t, 256> table{};
    uint32_t tables = 1;  // all the same
    std::array<float, 4> constants{};
};

// What a channel's value becomes: warm light has less blue, and a little less green.
inline uint32_t WarmEntry(uint32_t value, float kelvin) {
    const float blue = kelvin / 6500, green = (1 + blue) / 2;
    const auto scaled = [value](float share) {
        return static_cast<uint32_t>(std::lround(static_cast<float>(value) * share));
    };
    return value | scaled(green) << 8 | scaled(blue) << 16;
}

inline PlugInControl& ControlOfPlugIn(const platform::Module& library) {
    return *library.Find<PlugInControl* (*)()>("PlugInControlOfFile")();
}

}  // namespace host
