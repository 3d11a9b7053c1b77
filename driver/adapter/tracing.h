// Event tracing: what the driver tells trace sessions.
//
//     Trace(kDeviceErrorEvent, hr, site);
#pragma once

#include "platform/tracing.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <span>
#include <type_traits>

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

inline constexpr uint8_t kChannel = 16;
inline constexpr uint64_t kChannelKeyword = uint64_t{1} << 63;  // every event of the channel has it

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
