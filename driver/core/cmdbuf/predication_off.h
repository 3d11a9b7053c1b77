// The application's predicate, which its draws and dispatches obey while it is in force.
#pragma once

#include "driver/core/device/device.h"

namespace CORE {

// For work that has to be done whatever the predicate says: clears that waited, settling, presentation.
class ScopedPredicationOff {
public:
    explicit ScopedPredicationOff(Device& device) : device_(device), wasObeyed_(device.predicationEnabled.Suspend()) {}
    ~ScopedPredicationOff() { device_.predicationEnabled.Resume(wasObeyed_); }
    ScopedPredicationOff(const ScopedPredicationOff&) = delete;
    ScopedPredicationOff& operator=(const ScopedPredicationOff&) = delete;

private:
    Device& device_;
    const bool wasObeyed_;
};

}  // namespace CORE
