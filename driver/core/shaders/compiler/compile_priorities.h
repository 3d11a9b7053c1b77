// Which of the shaders that wait for a compile is wanted first.
#pragma once

#include "driver/core/family.h"

#include <atomic>
#include <cstdint>
#include <mutex>

namespace CORE {

struct Device;

// Shaders are wanted in the order in which they were created, but those of the batch that the application works on
// before those of earlier ones.
class CompilePriorities {
public:
    uint32_t Next();
    void Roll();  // a batch has ended

private:
    std::mutex mutex_;                         // shaders may be created on any thread
    std::atomic<uint32_t> next_ = UINT32_MAX;  // changes under the lock, but flushes mostly find nothing given
    uint32_t lowest_ = UINT32_MAX;
};

// For every flush.
void RollCompilePriorities(Device& device);

}  // namespace CORE
