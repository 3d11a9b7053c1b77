#include "platform/thread.h"

#include <sys/resource.h>

namespace platform {

void SetThreadPriority(uint32_t threadId, ThreadPriority priority) {
    constexpr int kNiceness[] = {10, 0, -1};
    setpriority(PRIO_PROCESS, threadId, kNiceness[static_cast<int>(priority)]);
}

}  // namespace platform
