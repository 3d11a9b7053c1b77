// What became of the threads' priorities, which the system may refuse.
#pragma once

#include "platform/thread.h"

namespace platform {

// How often a thread was put above others.
uint32_t RaisedThreads();

}  // namespace platform
