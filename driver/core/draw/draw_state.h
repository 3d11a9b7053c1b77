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

// Submissions before a batch is full, while the GPU has nothing else to do. The first of a frame comes soon; with each
// the next one has to bring twice as much, since a new batch costs as much as many draws.
class EarlySubmissions {
public:
    // Bytes of commands.
    uint32_t WorthIn(uint32_t frame) const { return frame == frame_ ? worth_ : kFirst; }
    void Note(uint32_t frame) {
        worth_ = 2 * WorthIn(frame);
        frame_ = frame;
    }

private:
    static constexpr uint32_t kFirst = 0x4000;

    uint32_t frame_ = 0;
    uint32_t worth_ = kFirst;
};

struct DrawState {
    PlainDraws plain;
    EarlySubmissions early;
    MultiDrawRequest multiDraw;  // waits for the next DrawInstancedIndirect

    std::atomic<bool> hasRequests = false;  // for the next draw or dispatch, by any thread (extensions/draw_requests.h)
    bool overlapsWrites = false;            // of dispatches to the same memory, as the application promises
};

}  // namespace CORE
