// The application's predicate, which its draws and dispatches obey while it is in force.
#pragma once

#include "driver/core/cmdbuf/call_recorder.h"

#include <utility>

namespace CORE {

// For work that has to be done whatever the predicate says: deferred clears, resolves, presentation. A batch that is
// refused meanwhile takes the predicate with it.
class ScopedPredicationOff {
public:
    explicit ScopedPredicationOff(Device& device) : device_(device) {
        ReplayRecordedCalls(device);  // these still obey it
        wasEnabled_ = std::exchange(device.predicationEnabled, false);
        lastRefused_ = device.commands.lastRefusedFence;
    }
    ~ScopedPredicationOff() {
        device_.predicationEnabled = wasEnabled_ && device_.commands.lastRefusedFence == lastRefused_;
    }
    ScopedPredicationOff(const ScopedPredicationOff&) = delete;
    ScopedPredicationOff& operator=(const ScopedPredicationOff&) = delete;

private:
    Device& device_;
    bool wasEnabled_ = false;
    uint64_t lastRefused_ = 0;
};

}  // namespace CORE
