// Which objects of an adapter live, for trace sessions.
#pragma once

#include "driver/common/ring_place.h"
#include "driver/common/spin_lock.h"
#include "platform/tracing.h"

#include <atomic>
#include <cstdint>

// What sessions hear of an object. It stays where it is while the object lives.
struct TrackedObject : RingPlace {
    uint64_t handle = 0;
    uint32_t detail = 0;
    uint32_t kind = 0;  // of its creation
};

// Tells sessions of the objects of one adapter: when they come and go, and which are there when a session asks. Without
// a session, an object only enters and leaves a list.
class ObjectTracker {
public:
    ObjectTracker();
    ~ObjectTracker();
    ObjectTracker(const ObjectTracker&) = delete;
    ObjectTracker& operator=(const ObjectTracker&) = delete;

    void Track(TrackedObject& object);
    void Untrack(TrackedObject& object);  // which may be unknown

private:
    static void OnControl(platform::TraceControl control, uint8_t level, uint64_t matchAny, uint64_t matchAll,
                          void* tracker);

    SpinLock lock_;
    RingPlace objects_;
    std::atomic<bool> enabled_ = false;
    std::atomic<platform::ProviderHandle> provider_;  // a session may ask while it registers
};
