// What each kind of query measures, and what it answers.
#pragma once

#include "ddi/pipeline_records.h"
#include "driver/core/hardware/registers.h"

#include <array>
#include <cstdint>

namespace CORE {

enum class Measure : uint8_t {
    Nothing,      // beside the end itself
    SampleCount,  // that passed the depth and stencil tests
    Timestamp,
    Statistics,  // registers that count
    Streams,     // two registers for each stream: primitives written, and those that there was storage for
};
inline constexpr size_t kMeasures = 5;

enum class Answer : uint8_t {
    None,
    Done,
    Time,
    Counts,             // what the counters have grown by
    HasSamples,         // predicate
    HasOverflow,        // predicate
    LibraryResults,     // where those of the metrics library lie
    Clock,              // known at once
    DeviceInformation,  // known at once
    ToolData,           // known at once
};

struct QueryKind {
    Measure measure = Measure::Nothing;
    Answer answer = Answer::None;
    uint8_t resultBytes = 0;
    uint8_t counters = 0;  // of kStatistics
    uint8_t streams = 0;   // mask

    bool IsPredicate() const { return answer == Answer::HasSamples || answer == Answer::HasOverflow; }
    // The GPU writes when it has passed the end, and what it has measured.
    bool HasMemory() const { return answer >= Answer::Done && answer <= Answer::LibraryResults; }
    // Who waits for the end alone is woken as soon as the GPU gets there. Statistics are asked for too seldom.
    bool SignalsEnd() const {
        return HasMemory() && measure != Measure::Statistics && answer != Answer::LibraryResults;
    }
};

// In the order in which pipeline statistics are answered; older applications know the first eight.
inline constexpr std::array kStatistics = {
    Register::IaVertices,    Register::IaPrimitives,    Register::VsInvocations,  Register::GsInvocations,
    Register::GsPrimitives,  Register::ClipInvocations, Register::ClipPrimitives, Register::PsInvocations,
    Register::HsInvocations, Register::DsInvocations,   Register::CsInvocations,
};
inline constexpr uint32_t kStreams = 4;

namespace query_kinds {

constexpr QueryKind Statistics(uint8_t counters) {
    return {Measure::Statistics, Answer::Counts, static_cast<uint8_t>(8 * counters), counters};
}
constexpr QueryKind StreamStatistics(uint8_t streams) {
    return {Measure::Streams, Answer::Counts, 16, 0, streams};
}
constexpr QueryKind StreamOverflow(uint8_t streams) {
    return {Measure::Streams, Answer::HasOverflow, 4, 0, streams};
}

// By the runtime's numbers.
inline constexpr QueryKind kAll[] = {
    {Measure::Nothing, Answer::Done, 4},
    {Measure::SampleCount, Answer::Counts, 8},
    {Measure::Timestamp, Answer::Time, 8},
    {Measure::Nothing, Answer::Clock, 16},
    Statistics(8),
    {Measure::SampleCount, Answer::HasSamples, 4},
    StreamStatistics(1),
    StreamOverflow(0xF),
    Statistics(11),
    StreamStatistics(1),
    StreamStatistics(2),
    StreamStatistics(4),
    StreamStatistics(8),
    StreamOverflow(1),
    StreamOverflow(2),
    StreamOverflow(4),
    StreamOverflow(8),
};
static_assert(std::size(kAll) == D3D11DDI_QUERY_STREAMOVERFLOWPREDICATE_STREAM0 + kStreams);

inline constexpr QueryKind kUnknown{};
inline constexpr QueryKind kDeviceInformation{Measure::Nothing, Answer::DeviceInformation, 8};
inline constexpr QueryKind kLibraryResults{Measure::Nothing, Answer::LibraryResults, 8};
inline constexpr QueryKind kToolData{Measure::Nothing, Answer::ToolData, 8};
inline constexpr QueryKind kPixelRate{Measure::Statistics, Answer::Counts, 8};  // has a register of its own

}  // namespace query_kinds

constexpr const QueryKind& KindOf(D3D10DDI_QUERY query) {
    constexpr uint32_t kFirstCounter = 4096;
    if (query < std::size(query_kinds::kAll)) return query_kinds::kAll[query];
    if (query == kQueryDeviceInformation) return query_kinds::kDeviceInformation;
    if (query == kQueryPixelRateCounter) return query_kinds::kPixelRate;
    // Counters that nobody offers are events.
    return static_cast<int32_t>(query) >= static_cast<int32_t>(kFirstCounter) ? query_kinds::kAll[0]
                                                                              : query_kinds::kUnknown;
}

}  // namespace CORE
