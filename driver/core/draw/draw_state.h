// What draws keep from one to the next.
#pragma once

#include "driver/core/draw/multi_draw_request.h"

#include <atomic>

namespace CORE {

struct DrawState {
    MultiDrawRequest multiDraw;  // waits for the next DrawInstancedIndirect

    std::atomic<bool> hasRequests = false;  // for the next draw or dispatch, by any thread (extensions/draw_requests.h)
    bool overlapsWrites = false;            // of dispatches to the same memory, as the application promises
};

}  // namespace CORE
