// How much of the processors a thread gets beside others.
#pragma once

#include <cstdint>

namespace platform {

enum class ThreadPriority { Background, Normal, AboveNormal };

// Of any thread of the process, by its ThreadId(). The system may refuse to raise one; nobody can rely on more than
// that threads of the same priority share fairly.
void SetThreadPriority(uint32_t threadId, ThreadPriority priority);

}  // namespace platform
