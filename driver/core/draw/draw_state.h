// What draws keep from one to the next.
#pragma once

#include "driver/core/device/state_groups.h"
#include "driver/core/draw/multi_draw_request.h"

#include <atomic>

namespace CORE {

// What the last draw found out for those after it: as long as none of this state is marked, and the stream hasn't come
// this far, they need nothing but their primitive.
struct PlainDraws {
    const uint32_t* until = nullptr;  // null: all draws need more
    StateMask state = 0;              // the groups that matter to the bound stages
};

struct DrawState {
    PlainDraws plain;
    MultiDrawRequest multiDraw;  // waits for the next DrawInstancedIndirect

    std::atomic<bool> hasRequests = false;  // for the next draw or dispatch, by any thread (extensions/draw_requests.h)
    bool overlapsWrites = false;            // of dispatches to the same memory, as the application promises
};

}  // namespace CORE
