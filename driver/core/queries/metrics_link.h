// The road to the library that measures the GPU for performance tools.
#pragma once

#include "companions/performance_tool.h"
#include "driver/core/family.h"
#include "driver/core/metrics_interface.h"

#include <array>
#include <atomic>

namespace CORE {

// Below the metrics layer, these numbers are a performance tool's.
constexpr uint32_t PlaceOfToolCounter(uint32_t query) {
    return query - static_cast<uint32_t>(ToolCounter::CountersDynamic);
}
constexpr bool IsToolCounter(uint32_t query) {
    return PlaceOfToolCounter(query) < kToolCounters;
}

struct MetricsLink {
    explicit MetricsLink(MetricsLibraryInterface& itsLibrary) : library(itsLibrary) {}

    MetricsLibraryInterface& library;                                // open from the end of the device's creation on
    std::array<std::atomic<uint32_t>, kToolCounters> liveQueries{};  // of each counter; created on any thread
};

}  // namespace CORE
