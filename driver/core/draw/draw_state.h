// What draws keep from one to the next.
#pragma once

#include "driver/core/device/state_groups.h"
#include "driver/core/draw/multi_draw_request.h"

#include <atomic>

namespace CORE {

// What the last draw found out for those after it.
struct NextDraws {
    // As long as none of these groups is marked, they need no state but the bindings that they bring themselves.
    StateMask state = 0;
    bool haveState = false;  // false: they have to look at everything

    const uint32_t* plainUntil = nullptr;  // so far in the stream they may need nothing but their primitive
    const uint32_t* lookAt = nullptr;      // there the batch wants to be looked after
};

// Submissions before a batch is full, while the GPU has nothing else to do. The first of a frame comes soon; with each
// the next one has to bring eight times as much, since a new batch costs as much as many draws.
class EarlySubmissions {
public:
    // Bytes of commands.
    uint32_t WorthIn(uint32_t frame) const { return frame == frame_ ? worth_ : kFirst; }
    void Note(uint32_t frame) {
        worth_ = 8 * WorthIn(frame);
        frame_ = frame;
    }

private:
    static constexpr uint32_t kFirst = 0x4000;

    uint32_t frame_ = 0;
    uint32_t worth_ = kFirst;
};

struct DrawState {
    NextDraws next;
    EarlySubmissions early;
    MultiDrawRequest multiDraw;  // waits for the next DrawInstancedIndirect

    std::atomic<bool> hasRequests = false;  // for the next draw or dispatch, by any thread (extensions/draw_requests.h)
    bool overlapsWrites = false;            // of dispatches to the same memory, as the application promises
};

}  // namespace CORE
