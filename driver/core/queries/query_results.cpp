// Whether the GPU has passed the end of a query, and what it has measured.
#include "driver/core/core_interface.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/passes/settling.h"
#include "driver/core/queries/metrics_queries.h"
#include "driver/core/queries/queries.h"
#include "driver/core/queries/query_object.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/products.h"
#include "platform/clock.h"

#include <algorithm>
#include <cstring>

namespace CORE {
namespace {

// --- waiting -------------------------------------------------------------------------------------------------------

bool HasEnded(const QueryObject& query) {
    // Only the exact value in `ends` counts. Anything else found in that place means that this end
    // is still to come.
    return query.memory.Value(QueryObject::kEndReached) == query.ends;
}

// What the GPU will never write needs no waiting for.
bool IsOver(const QueryObject& query) {
    // Memory is tested first because HasEnded reads from it. True doesn't promise a measured
    // value: a lost end is over too, so ResultOf asks HasEnded again.
    return !query.memory || query.end.isLost || HasEnded(query);
}

// The GPU writes a query's end before it passes the batch that has it. An end that is still missing then never comes.
HRESULT WhyNotReady(const Device& device, const QueryObject& query) {
    // Taken before IsOver looks at the memory. The other way round, the GPU could write the end
    // and pass the batch between the two looks, and a good query would be reported as a removed
    // device.
    const bool hasPassed = !IsPending(device, query.lastUse);
    return IsGone(device) || (hasPassed && !IsOver(query)) ? D3DDDIERR_DEVICEREMOVED : DXGI_DDI_ERR_WASSTILLDRAWING;
}

// An application that asks again and again without doing anything else could as well sleep.
bool NoteAsking(QueryObject& query) {
    constexpr uint64_t kFast = 21;  // 100 ns each
    constexpr uint32_t kTimes = 3;
    const uint64_t now = platform::SteadyClock::now().time_since_epoch().count() / 100;
    const uint64_t time = now - std::exchange(query.lastAsked, now);
    // One pause of 2.1 µs or more starts the count again, so only an unbroken run of fast
    // questions leads to sleep.
    if (time >= kFast) {
        query.askingTime = query.timesAsked = 0;
        return false;
    }
    query.askingTime += time;
    // With 10 units between questions, `timesAsked` goes 1, 2, 3, 4, and the fourth is the first
    // to get a yes.
    return ++query.timesAsked > kTimes && query.askingTime / query.timesAsked < kFast;
}

void WaitForEnd(Device& device, QueryObject& query) {
    // After a sleep, the application has to ask fast four times again before the next one.
    query.askingTime = query.timesAsked = 0;
    // Without a ticket there is only the fence of the whole batch to wait for, which may come
    // later than the query's own end.
    if (query.ticket == 0) {
        WaitForFence(device, query.lastUse);
        return;
    }
    WaitOnCpu(device, device.queries.hFence, query.ticket);
}

// A tool that measures wants to see the application as it is.
bool MaySleep(const Device& device) {
    return !device.metrics && !products::kNeverSleepForQueries.Has(device.traits.productFamily);
}

bool AwaitEnd(Device& device, QueryObject& query, UINT flags) {
    if (IsOver(query)) return true;
    bool sleeps = flags & kAwaitsData;
    // The end is still in the open batch, which the GPU can't reach before it is submitted.
    // Waiting without the flush would not end.
    if (query.lastUse >= device.commands.batchFence) {
        if (flags & D3D10_DDI_GET_DATA_DO_NOT_FLUSH) return false;
        SettleShared(device);
        FlushDevice(device);
    } else {
        sleeps |= MaySleep(device) && NoteAsking(query);
    }
    // Looked at again because the flush takes time in which the GPU may have finished. A batch
    // that has passed is not waited for, even if its end is missing; WhyNotReady then turns that
    // into an error.
    if (sleeps && !IsOver(query) && IsPending(device, query.lastUse)) WaitForEnd(device, query);
    return IsOver(query);
}

bool AwaitResult(Device& device, QueryObject& query, UINT flags) {
    if (!AwaitEnd(device, query, flags)) return false;
    // The argument says whether the end was really reached: true for a query without memory, false
    // when IsOver let it through only because the end is lost.
    return !query.metrics || query.metrics->HasResults(!query.memory || HasEnded(query));
}

// --- the result ----------------------------------------------------------------------------------------------------

using Result = decltype(QueryObject::result);

// What a counter has grown by between begin and end.
uint64_t Growth(const QueryObject& query, uint32_t place) {
    return query.memory.Value(query.EndOffset() + place) - query.memory.Value(QueryObject::kBegin + place);
}

struct StreamCounts {
    uint64_t written = 0, needed = 0;
};
StreamCounts CountStreams(const QueryObject& query) {
    StreamCounts counts;
    for (uint32_t stream = 0; stream < kStreams; ++stream) {
        // `streams` has a bit for each stream: 0b0101 adds up streams 0 and 2. Each has 16 bytes
        // in a snapshot, written before needed, so stream 2 lies at 32 and 40.
        if (!(query.kind.streams >> stream & 1)) continue;
        counts.written += Growth(query, 16 * stream);
        counts.needed += Growth(query, 16 * stream + 8);
    }
    return counts;
}

Result CountsOf(const QueryObject& query) {
    if (query.kind.measure == Measure::Streams) {
        const auto [written, needed] = CountStreams(query);
        return {written, needed};
    }
    Result result{};
    // One counter for each entry that the result has room for: 16 result bytes take the growth at
    // places 0 and 8, and later entries stay zero.
    for (uint32_t i = 0; i < query.kind.resultBytes / sizeof result[0]; ++i) result[i] = Growth(query, 8 * i);
    return result;
}

// The application gets the way to some data, in a count's place.
Result WayTo(const void* data) {
    // In a 32-bit process the address is sign-extended: 0x80001000 becomes 0xFFFFFFFF80001000, and
    // its low half is still the pointer.
    return {static_cast<uint64_t>(reinterpret_cast<intptr_t>(data))};
}

Result ResultOf(const Device& device, const QueryObject& query) {
    if (query.metrics) return WayTo(query.metrics->Data());
    // AwaitResult lets such a query through only when its end is lost. A Done query then says true
    // and the others get zero, instead of a difference from an end that was not written.
    if (query.memory && !HasEnded(query)) return {query.kind.answer == Answer::Done};
    switch (query.kind.answer) {
        case Answer::None:
            return {};
        case Answer::Done:
            return {TRUE};
        case Answer::Time:
            return {query.memory.Value(QueryObject::kBegin)};
        case Answer::Counts:
            return CountsOf(query);
        case Answer::HasSamples:
            return {Growth(query, 0) != 0};
        case Answer::HasOverflow: {
            const auto [written, needed] = CountStreams(query);
            return {written != needed};
        }
        case Answer::Clock:
            return {device.info.Get(adapter_info::kTimestampFrequency), FALSE};
        case Answer::DeviceInformation:
            return WayTo(device.queries.deviceInformation.data());
        case Answer::LibraryResults:
        case Answer::ToolData:
            break;
    }
    return {};
}

}  // namespace

void DDI_CALL QueryGetData(D3D10DDI_HDEVICE hDevice, D3D10DDI_HQUERY hQuery, void* pData, UINT dataSize, UINT flags) {
    Device& device = DeviceFrom(hDevice);
    QueryObject* const query = QueryFrom(hQuery);
    if (!query) return ReportError(device, kErrNullArgument, ErrorSite::QueryData);
    if (!query->isReady) {
        // A result is worked out once and kept in the query, so later calls skip the waiting and
        // only copy.
        if (!AwaitResult(device, *query, flags))
            return ReportError(device, WhyNotReady(device, *query), ErrorSite::QueryPending);
        query->result = ResultOf(device, *query);
        query->isReady = true;
    }
    // Without `pData` the call only asks whether the result is there. A smaller buffer gets the
    // first bytes, and a larger one keeps what it had beyond `resultBytes`.
    if (pData) std::memcpy(pData, query->result.data(), std::min<UINT>(dataSize, query->kind.resultBytes));
}

}  // namespace CORE
