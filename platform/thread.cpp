/*
 * Turns thread priorities into Linux niceness and counts how often a raise was asked for, whether
 * or not the system granted it.
 */
#include "platform/thread.h"

#include "platform/played/thread.h"

#include <sys/resource.h>

#include <atomic>

namespace platform {
namespace {

std::atomic<uint32_t> raisedThreads = 0;

}  // namespace

void SetThreadPriority(uint32_t threadId, ThreadPriority priority) {
    // In the order of ThreadPriority; lower niceness gets more time.
    constexpr int kNiceness[] = {10, 0, -1};
    raisedThreads += priority == ThreadPriority::AboveNormal;
    setpriority(PRIO_PROCESS, threadId, kNiceness[static_cast<int>(priority)]);
}

uint32_t RaisedThreads() {
    return raisedThreads;
}

}  // namespace platform
