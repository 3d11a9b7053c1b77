/*
 * Encodes the GPU commands that take the measurements and set the tool state. Each public call
 * appends whole commands to one vector in the order in which they are to run, so a writer that is
 * used twice holds both sequences. Snapshots find their places by the offsets of the report
 * structures. An end stores its sequence number last, and the reader of the report compares that
 * number to tell whether the end has arrived.
 */
#include "host/companions/metrics/reports.h"

#include "host/placement/address_space.h"

#include <bit>
#include <cstddef>

namespace host {
namespace {

constexpr uint32_t kStoreRegister = 0x12000002, kLoadRegister = 0x11000001, kPipeControl = 0x7A000004;
constexpr uint32_t kWriteImmediate = 0x4000, kWriteTimestamp = 0xC000, kStall = 0x100002;

constexpr uint32_t kVertices = 0x2310, kVertexShaders = 0x2320, kPixelShaders = 0x2348, kToolState = 0x2630;

}  // namespace

void CommandWriter::ControlPipe(uint32_t flags, uint64_t address, uint64_t value) {
    // Address 0 counts as no write, so a plain stall gets no address flag here.
    if (address && IsGlobalAddress(MemoryUsage::PostSyncWrite)) flags |= 1 << 24;
    commands_.insert(commands_.end(),
                     {kPipeControl, flags, static_cast<uint32_t>(address), static_cast<uint32_t>(address >> 32),
                      static_cast<uint32_t>(value), static_cast<uint32_t>(value >> 32)});
}

// The counters stand still once all work before is done.
void CommandWriter::Stall() {
    ControlPipe(generation_ == MetricsGeneration::Kin11 ? kStall | 1 << 24 : kStall);
}

void CommandWriter::StoreTime(uint64_t address) {
    ControlPipe(kWriteTimestamp, address);
}

void CommandWriter::StoreSequence(uint64_t address, uint64_t sequence) {
    ControlPipe(kWriteImmediate, address, sequence);
}

void CommandWriter::Snapshot(uint64_t memory, const MetricsCounterSnapshot& snapshot) {
    // A CounterSnapshot has 40 bytes, so an end starts at memory + 40, its vertices at 48, and the
    // sequence number lies at 80.
    const uint64_t place = memory + (snapshot.isBegin ? offsetof(CounterReport, begin) : offsetof(CounterReport, end));
    Stall();
    StoreTime(place + offsetof(CounterSnapshot, ticks));
    const uint32_t store = kStoreRegister | IsGlobalAddress(MemoryUsage::RegisterStore) << 22;
    uint64_t address = place + offsetof(CounterSnapshot, vertices);
    // This order must be that of the fields from vertices to toolState. Each register goes out in
    // two halves of 4 bytes, so eight stores fill 32 bytes without gaps.
    for (const uint32_t counter : {kVertices, kVertexShaders, kPixelShaders, kToolState}) {
        for (const uint32_t half : {0, 4}) {
            commands_.insert(commands_.end(), {store, counter + half, static_cast<uint32_t>(address),
                                               static_cast<uint32_t>(address >> 32)});
            address += 4;
        }
    }
    if (!snapshot.isBegin) StoreSequence(memory + offsetof(CounterReport, sequence), snapshot.sequence);
}

void CommandWriter::Snapshot(uint64_t memory, const MetricsTimestamp& timestamp) {
    StoreTime(memory + (timestamp.isBegin ? offsetof(TimestampReport, begin) : offsetof(TimestampReport, end)));
    if (!timestamp.isBegin) StoreSequence(memory + offsetof(TimestampReport, sequence), timestamp.sequence);
}

void CommandWriter::Set(const ToolState& state) {
    const auto value = std::bit_cast<uint64_t>(state);
    commands_.insert(commands_.end(), {kLoadRegister, kToolState, static_cast<uint32_t>(value), kLoadRegister,
                                       kToolState + 4, static_cast<uint32_t>(value >> 32)});
}

}  // namespace host
