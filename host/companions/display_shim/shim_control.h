// What a test or host decides for the shim library, and sees of it. The driver has the same load of the file.
#pragma once

#include "companions/display_shim.h"
#include "platform/module.h"

#include <functional>
#include <string>
#include <vector>

namespace host {

struct ShimControl {
    // Its answers: as the driver takes them, 0 is success.
    int32_t check = 0, initialization = 0, creation = 0, present = 0;
    bool throws = false;  // instead of answering, but for pictures

    uint32_t wrongCalls = 0;  // that it makes for each picture, and for each mode of the display

    std::function<void()> whilePresenting = [] {};  // before it answers

    std::vector<std::string> calls;  // of its functions, by their names without "DPPShimDLL"
};

inline ShimControl& ControlOfShim(const platform::Module& library) {
    return *library.Find<ShimControl* (*)()>("ShimControlOfFile")();
}

}  // namespace host
