// Which objects of an adapter live, for trace sessions.
#pragma once

#include "platform/tracing.h"

#include <atomic>
#include <cstdint>
#include <mutex>
#include <unordered_map>

// What events tell of an object, in the order of their fields.
struct TrackedObject {
    uint64_t id = 0;  // the creator's own number
    uint64_t handle = 0;
    uint64_t secondHandle = 0;
    uint64_t detail = 0;
    uint32_t reserved = 0;
    uint32_t kind = 0;  // of its creation
};

// Tells sessions of the objects of one adapter: when they come and go, and which are there when a session asks.
class ObjectTracker {
public:
    ObjectTracker();
    ~ObjectTracker();
    ObjectTracker(const ObjectTracker&) = delete;
    ObjectTracker& operator=(const ObjectTracker&) = delete;

    void Track(uint64_t key, const TrackedObject& object);  // never throws: without memory nobody hears of the object
    void Untrack(uint64_t key);                             // of an object that may be unknown

private:
    static void OnControl(platform::TraceControl control, uint8_t level, uint64_t matchAny, uint64_t matchAll,
                          void* tracker);

    std::mutex mutex_;
    std::unordered_map<uint64_t, TrackedObject> objects_;
    std::atomic<bool> enabled_ = false;
    std::atomic<platform::ProviderHandle> provider_;  // a session may ask while it registers
};
