// The application's predicate, which its draws and dispatches obey while it is in force.
#pragma once

#include "driver/core/cmdbuf/call_recorder.h"

namespace CORE {

// For work that has to be done whatever the predicate says: clears that waited, settling, presentation.
class ScopedPredicationOff {
public:
    explicit ScopedPredicationOff(Device& device) : device_(device) {
        ReplayRecordedCalls(device);  // these still obey it
        wasObeyed_ = device.predicationEnabled.Suspend();
    }
    ~ScopedPredicationOff() { device_.predicationEnabled.Resume(wasObeyed_); }
    ScopedPredicationOff(const ScopedPredicationOff&) = delete;
    ScopedPredicationOff& operator=(const ScopedPredicationOff&) = delete;

private:
    Device& device_;
    bool wasObeyed_ = false;
};

}  // namespace CORE
