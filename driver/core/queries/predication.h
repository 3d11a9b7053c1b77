// The application's predicate, which its draws and dispatches obey while it is in force.
#pragma once

#include "driver/core/cmdbuf/call_recorder.h"

#include <utility>

namespace CORE {

// For work that has to be done whatever the predicate says: deferred clears, resolves, presentation.
class ScopedPredicationOff {
public:
    explicit ScopedPredicationOff(Device& device) : device_(device) {
        ReplayRecordedCalls(device);  // these still obey it
        wasEnabled_ = std::exchange(device.predicationEnabled, false);
    }
    ~ScopedPredicationOff() { device_.predicationEnabled = wasEnabled_; }
    ScopedPredicationOff(const ScopedPredicationOff&) = delete;
    ScopedPredicationOff& operator=(const ScopedPredicationOff&) = delete;

private:
    Device& device_;
    bool wasEnabled_ = false;
};

}  // namespace CORE
