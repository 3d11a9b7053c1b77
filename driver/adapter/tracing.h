// Event tracing: the driver's own events, and a tracker of live objects.
//
//     Trace(kDeviceErrorEvent, hr, site);
#pragma once

#include "platform/tracing.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <type_traits>
#include <unordered_map>

// --- the driver's events -------------------------------------------------------------------------------------------

// Sessions ask for events by level and keyword. Every pair of them that events have is a class, and one bit says
// whether a session wants it.
enum class TraceClass : uint8_t { CriticalDiagnostic, ErrorDiagnostic };

// An event, with the types of its fields in their order. events.man describes it for tracing tools.
template <class... Fields>
struct TraceEvent {
    uint16_t id;
    TraceClass wanted;
    uint8_t opcode;
};

// Result, error site.
inline constexpr TraceEvent<int32_t, uint8_t> kDeviceErrorEvent = {68, TraceClass::CriticalDiagnostic, 32};
// GPU address, size, usage, result, reason.
inline constexpr TraceEvent<uint64_t, uint32_t, uint16_t, int32_t, uint8_t> kResidencyFailureEvent = {
    70, TraceClass::CriticalDiagnostic, 34};
// Category, detail.
inline constexpr TraceEvent<uint16_t, uint32_t> kGeneralErrorEvent = {72, TraceClass::ErrorDiagnostic, 36};

namespace tracing {

inline std::atomic<uint32_t> wantedClasses = 0;  // a bit each

void Write(uint16_t id, TraceClass wanted, uint8_t opcode, std::span<const platform::EventData> fields);

}  // namespace tracing

// Costs one test while nobody listens.
template <class... Fields>
void Trace(const TraceEvent<Fields...>& event, std::type_identity_t<Fields>... fields) {
    if (!(tracing::wantedClasses.load(std::memory_order_relaxed) >> static_cast<uint32_t>(event.wanted) & 1)) return;
    const std::array data{platform::EventData{&fields, sizeof fields}...};
    tracing::Write(event.id, event.wanted, event.opcode, data);
}

// Keeps the driver known to trace sessions; an open adapter holds one.
class DriverProviderUse {
public:
    DriverProviderUse();
    ~DriverProviderUse();
    DriverProviderUse(const DriverProviderUse&) = delete;
    DriverProviderUse& operator=(const DriverProviderUse&) = delete;
};

// --- live objects --------------------------------------------------------------------------------------------------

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

    void Track(uint64_t key, const TrackedObject& object);
    void Untrack(uint64_t key);  // of an object that may be unknown

private:
    static void OnControl(platform::TraceControl control, uint8_t level, uint64_t matchAny, uint64_t matchAll,
                          void* tracker);

    std::mutex mutex_;
    std::unordered_map<uint64_t, TrackedObject> objects_;
    std::atomic<bool> enabled_ = false;
    std::atomic<platform::ProviderHandle> provider_;  // a session may ask while it registers
};
