// Clocks that are moved by hand.
#pragma once

#include "platform/clock.h"

namespace platform {

// Stops the clocks where they are. AdvanceClock then moves them and wakes everybody who waits for a time; so does
// whoever sleeps.
void FreezeClock();
void AdvanceClock(std::chrono::nanoseconds by);
void ReleaseClock();

}  // namespace platform
