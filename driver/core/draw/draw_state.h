// What draws keep from one to the next.
#pragma once

#include "driver/core/draw/multi_draw_request.h"

namespace CORE {

struct DrawState {
    MultiDrawRequest multiDraw;  // waits for the next DrawInstancedIndirect
    bool hadOneInstance = false;
};

}  // namespace CORE
