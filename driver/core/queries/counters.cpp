// The counters that a device offers beside the runtime's own queries.
#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/queries/metrics_link.h"

#include <algorithm>
#include <span>
#include <string_view>
#include <utility>

namespace CORE {
namespace {

struct Counter {
    D3D10DDI_QUERY number;
    std::string_view name, units, description;
    // Need not match the text: "Size 24" takes 8 characters with its zero, yet its row asks for
    // 50.
    UINT unitsLength;  // room that the application has to make
};
// Order matters: kOffered keeps the first one or two rows by family, and CheckCounterInfo reports
// the number of the last row kept.
constexpr Counter kCounters[] = {
    {kQueryDeviceInformation, "Kalvo Device Information", "Size 24", "Version 2", 50},
    {kQueryPixelRateCounter, "Kalvo CPS Invocations", "units", "Kalvo CPS Invocations", 6},
};
constexpr uint32_t kOffered = ByFamily(1, 2);

constexpr Counter OfTool(ToolCounter counter, std::string_view name) {
    // The name serves as the description too, and 6 is the length of "units" with its zero.
    return {D3D10DDI_QUERY{static_cast<uint32_t>(counter)}, name, "units", name, 6};
}
constexpr std::array<Counter, kToolCounters> kOfferedToTools = {
    OfTool(ToolCounter::CountersDynamic, "Kalvo Performance Counters for GT Set Dynamic"),
    OfTool(ToolCounter::Counters1, "Kalvo Performance Counters for GT Set 1"),
    OfTool(ToolCounter::Counters2, "Kalvo Performance Counters for GT Set 2"),
    OfTool(ToolCounter::Counters3, "Kalvo Performance Counters for GT Set 3"),
    OfTool(ToolCounter::KernelDump, "Kalvo Kernel Dump"),
    OfTool(ToolCounter::KernelInstrumentation, "Kalvo Kernel Instrumentation"),
    OfTool(ToolCounter::Overrides, "Kalvo Overrides Control for GT"),
    OfTool(ToolCounter::DeviceInformation, "Kalvo Device Information"),
    OfTool(ToolCounter::PixelRate, "Kalvo CPS Invocations"),
    OfTool(ToolCounter::Timestamps, "Kalvo Pipeline Timestamps"),
    OfTool(ToolCounter::Markers, "Kalvo Marker Stream"),
    OfTool(ToolCounter::NullHardware, "Kalvo Override Null Hardware for GT"),
    OfTool(ToolCounter::SamplingMode, "Kalvo Kro Sampling Mode"),
};

std::span<const Counter> CountersOf(const Device& device) {
    // With the metrics library linked, the tool's table takes the place of the other; the two are
    // never merged.
    return device.metrics ? kOfferedToTools : std::span(kCounters).first(kOffered);
}

constexpr UINT kCountsInUint64 = 3;

// A caller with a buffer says how long it is, and hears how long it has to be.
void WriteText(std::string_view text, UINT length, char* to, UINT* toLength) {
    // The needed length goes out and the caller's comes in by one exchange. For "units" with room
    // for 4, the caller hears 6 and gets "uni" and a zero. Without a length the buffer's size is
    // unknown, so nothing is written; without a buffer only the length is told.
    if (!toLength) return;
    const UINT room = std::min(std::exchange(*toLength, length), length);
    if (to && room > 0) to[text.copy(to, room - 1)] = '\0';
}

}  // namespace

void DDI_CALL CheckCounterInfo(D3D10DDI_HDEVICE hDevice, D3D10DDI_COUNTER_INFO* pCounterInfo) {
    Device& device = DeviceFrom(hDevice);
    if (!pCounterInfo) return ReportError(device, kErrNullArgument, ErrorSite::ToolQuery);
    // Taken from the same table that CheckCounter searches, so both agree on what is offered.
    const UINT last = CountersOf(device).back().number;
    *pCounterInfo = device.metrics ? D3D10DDI_COUNTER_INFO{last, 50000, 1} : D3D10DDI_COUNTER_INFO{last, 1, 0};
}

void DDI_CALL CheckCounter(D3D10DDI_HDEVICE hDevice, D3D10DDI_QUERY query, UINT* pType, UINT* pActiveCounters,
                           char* pName, UINT* pNameLength, char* pUnits, UINT* pUnitsLength, char* pDescription,
                           UINT* pDescriptionLength) {
    Device& device = DeviceFrom(hDevice);
    // Stays 0 for an unknown counter and on a device without the metrics library.
    if (pActiveCounters) *pActiveCounters = 0;
    for (const Counter& counter : CountersOf(device)) {
        if (counter.number != query) continue;
        // The match above was in the tool's table, so the number leads to a place among the live
        // queries.
        if (pActiveCounters && device.metrics)
            *pActiveCounters = device.metrics->liveQueries[PlaceOfToolCounter(query)];
        if (pType) *pType = kCountsInUint64;
        WriteText(counter.name, static_cast<UINT>(counter.name.size()) + 1, pName, pNameLength);
        WriteText(counter.units, counter.unitsLength, pUnits, pUnitsLength);
        WriteText(counter.description, static_cast<UINT>(counter.description.size()) + 1, pDescription,
                  pDescriptionLength);
        return;
    }
    // An unknown counter leaves the text buffers untouched; lengths of 0 tell that there is
    // nothing to fetch.
    for (UINT* const length : {pNameLength, pUnitsLength, pDescriptionLength})
        if (length) *length = 0;
    ReportError(device, DXGI_DDI_ERR_UNSUPPORTED, ErrorSite::CreateCounter);
}

}  // namespace CORE
