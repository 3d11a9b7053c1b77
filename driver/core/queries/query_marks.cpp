// What the batch says of queries: counters are stored at the begin and at the end, and then the number of the end.
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/hardware/commands/pipe_control.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/queries/metrics_queries.h"
#include "driver/core/queries/queries.h"
#include "driver/core/queries/query_object.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

// Counter registers are 64 bits wide but move 32 bits at a time, so one counter takes two
// commands.
constexpr uint32_t kStoreBytes = 2 * SizeOf<MiStoreRegisterMem>;
// The worst case is an end whose begin was lost, on an adapter that stores statistics late: begin
// snapshot, end snapshot and reading back, each over up to 11 counters. Reserving all of it at
// once keeps a mark from being split between batches.
constexpr SpaceNeed kMarkNeed{.commands =
                                  3 * kStatistics.size() * kStoreBytes + 3 * kBarrierBytes + 5 * SizeOf<PipeControl>};

// A counter, and where a snapshot has it.
template <class Visitor>
void ForEachCounter(const QueryObject& query, Visitor visit) {
    // This query's kind has neither counters nor streams set, so the loops below would visit
    // nothing for it. On other families it has no register, and its snapshots stay empty.
    if (query.number == kQueryPixelRateCounter) {
        if constexpr (kFamily == Family::Kin11) visit(Register::CpsInvocations, 0);
        return;
    }
    // Statistics lie packed, 8 bytes each: the third, VsInvocations, is at 16.
    for (uint32_t i = 0; i < query.kind.counters; ++i) visit(kStatistics[i], 8 * i);
    for (uint32_t stream = 0; stream < kStreams; ++stream) {
        // A stream's place follows from its number and not from how many are selected: mask 4
        // visits stream 2 alone, at 32 and 40. Predication reads the same places.
        if (!(query.kind.streams >> stream & 1)) continue;
        visit(OfStream(Register::StreamPrimitives, stream), 16 * stream);
        visit(OfStream(Register::StreamStorageNeeded, stream), 16 * stream + 8);
    }
}

void StoreCounters(Device& device, const QueryObject& query, uint32_t snapshot) {
    // Registers are read as the command streamer gets to them, so earlier draws have to be through
    // first, or their counts would be missing.
    EmitBarrier(device, Barrier::FullCacheFlush);
    if (query.kind.measure == Measure::Streams) device.commands.stream.Write(PipeControl{CsStall});
    GpuAllocation& buffer = *query.memory.buffer;
    ReferenceAllocation(device, buffer, true);
    const bool global = IsGlobalAddress(device, MemoryUsage::RegisterStore);
    const GpuAddress start = AddressOf(buffer, query.memory.offset + snapshot);
    ForEachCounter(query, [&](Register counter, uint32_t place) {
        // The upper half goes 4 bytes behind the lower, which lets QueryMemory::Value read both as
        // one 64-bit number.
        device.commands.stream.Write(MiStoreRegisterMem{counter, start + place, global},
                                     MiStoreRegisterMem{UpperHalf(counter), start + place + 4, global});
    });
}

// Some adapters store statistics late: reading them back waits for it.
void ReadCountersBack(Device& device, const QueryObject& query, uint32_t snapshot) {
    const bool global = IsGlobalAddress(device, MemoryUsage::RegisterLoad);
    const GpuAddress start = AddressOf(*query.memory.buffer, query.memory.offset + snapshot);
    // Only the places matter here. Each load overwrites the one before in the same register, as
    // nobody needs the values.
    ForEachCounter(query, [&](Register, uint32_t place) {
        device.commands.stream.Write(MiLoadRegisterMem{Register::QueryReadBack, start + place, global},
                                     MiLoadRegisterMem{UpperHalf(Register::QueryReadBack), start + place + 4, global});
    });
}

// Writes what the query measures at the given offset of its memory. The caller must have checked
// that there is memory and have reserved space with FindRoom.
void TakeSnapshot(Device& device, const QueryObject& query, uint32_t snapshot) {
    GpuAllocation& buffer = *query.memory.buffer;
    switch (query.kind.measure) {
        case Measure::Nothing:
            return;
        case Measure::SampleCount:
            return EmitDepthCountWrite(device, buffer, query.memory.offset + snapshot);
        case Measure::Timestamp:
            return EmitTimestampWrite(device, buffer, query.memory.offset + snapshot);
        case Measure::Statistics:
        case Measure::Streams:
            return StoreCounters(device, query, snapshot);
    }
}

// Some adapters count samples rightly only with blend state that was sent after the count began.
void SetCounting(Device& device, QueryObject& query, bool isCounting) {
    // A second begin without an end, or an end without a begin, changes nothing. The count of the
    // device therefore holds each query at most once and can't fall below zero.
    if (query.isCounting == isCounting) return;
    query.isCounting = isCounting;
    const Measure measure = query.kind.measure;
    uint32_t& counting = device.queries.Counting(measure);
    // The -1 is converted to unsigned and wraps: 1 + 0xFFFFFFFF gives 0.
    counting += isCounting ? 1 : -1;
    if (measure == Measure::SampleCount && counting != 0 && device.info.Has(adapter_info::kResendsBlendForSampleCounts))
        device.marks.stateDirty |= MaskOf(StateGroup::Blend);
}

// Lost, until the batch has it.
bool FindRoom(Device& device, QueryMark& mark) {
    // Set before space is asked for, so that a failure leaves the mark lost. Only Note clears it,
    // after the commands are written.
    mark.isLost = true;
    return Succeeded(EnsureSpace(device, kMarkNeed));
}

// From here on the journal can take the mark back if the batch is refused. The fence tells which
// batch last writes the query's memory.
void Note(Device& device, QueryObject& query, QueryMark& mark) {
    mark.isLost = false;
    device.commands.journal.Note(mark);
    query.lastUse = device.commands.batchFence;
}

void BeginQuery(Device& device, D3D10DDI_HQUERY hQuery) {
    QueryObject* const query = QueryFrom(hQuery);
    if (!query) return ReportError(device, kErrNullArgument, ErrorSite::QueryBegin);
    query->isReady = false;
    if (query->metrics && !query->metrics->Begin()) ReportError(device, kErrNullArgument, ErrorSite::ToolQuery);
    // A timestamp has no begin: its EndOffset is kBegin itself, and the one value is written at
    // the end.
    if (!query->memory || query->kind.measure == Measure::Timestamp) return;
    // Without space the begin stays lost and the query isn't counted as running. EndQuery then
    // makes up for the missing snapshot.
    if (!FindRoom(device, query->begin)) return;
    TakeSnapshot(device, *query, QueryObject::kBegin);
    Note(device, *query, query->begin);
    SetCounting(device, *query, true);
}

void EndQuery(Device& device, D3D10DDI_HQUERY hQuery) {
    QueryObject* const query = QueryFrom(hQuery);
    if (!query) return ReportError(device, kErrNullArgument, ErrorSite::QueryEnd);
    query->isReady = false;
    if (query->metrics && !query->metrics->End()) ReportError(device, kErrNullArgument, ErrorSite::ToolQuery);
    if (!query->memory) return;
    // Counted even if the end gets lost below. The memory then keeps an older number: after a lost
    // third end it holds 2 at most, while ends is 3.
    ++query->ends;
    query->ticket = 0;
    // Comes before the search for space, so that the query stops counting even when its end can't
    // be written.
    SetCounting(device, *query, false);
    if (!FindRoom(device, query->end)) return;

    // Without this the end would be compared with whatever an earlier use left at kBegin. Two
    // snapshots in a row differ by next to nothing.
    if (query->begin.isLost) TakeSnapshot(device, *query, QueryObject::kBegin);  // nothing was measured so far
    TakeSnapshot(device, *query, query->EndOffset());
    if (query->kind.measure == Measure::Statistics && device.info.Has(adapter_info::kStoresStatisticsLate))
        ReadCountersBack(device, *query, query->EndOffset());
    // Follows the snapshots and the reading back, because this number vouches for the counters:
    // seen too early, it would pass off old values as results.
    EmitImmediateWrite(device, *query->memory.buffer, query->memory.offset + QueryObject::kEndReached, query->ends);
    Note(device, *query, query->end);
    // Statistics and library results leave with ticket 0.
    if (!query->kind.SignalsEnd()) return;
    Queries& queries = device.queries;
    // Tickets start at 1, which keeps 0 free for "none", and are drawn in the order in which the
    // ends are written, so the fence value only grows along the batch.
    query->ticket = queries.nextTicket++;
    device.commands.stream.Write(PipeControl{CsStall | WriteImmediate, queries.fenceAddress, query->ticket,
                                             IsGlobalAddress(device, MemoryUsage::PostSyncWrite)});
}

}  // namespace

// The end snapshot lies behind room for the largest begin snapshot of its measure, even if the
// query uses fewer counters. Statistics begin at 8 and end at 8 + 88 = 96, reaching 184 of the 192
// bytes; streams end at 8 + 64 = 72, reaching 136. Timestamps have a single value, at kBegin.
uint32_t QueryObject::EndOffset() const {
    constexpr uint32_t kStatisticsBytes = 8 * kStatistics.size(), kStreamsBytes = 16 * kStreams;
    static_assert(kBegin + 2 * kStatisticsBytes <= QueryMemoryHeap::kPieceBytes);
    switch (kind.measure) {
        case Measure::SampleCount:
            return kBegin + 8;
        case Measure::Statistics:
            return kBegin + kStatisticsBytes;
        case Measure::Streams:
            return kBegin + kStreamsBytes;
        default:
            return kBegin;
    }
}

void DDI_CALL QueryBegin(D3D10DDI_HDEVICE hDevice, D3D10DDI_HQUERY hQuery) {
    RecordOrRun<BeginQuery, CallKind::Work>(DeviceFrom(hDevice), hQuery);
}

void DDI_CALL QueryEnd(D3D10DDI_HDEVICE hDevice, D3D10DDI_HQUERY hQuery) {
    RecordOrRun<EndQuery, CallKind::Work>(DeviceFrom(hDevice), hQuery);
}

}  // namespace CORE
