// What the GPU reports to the metrics library, and the commands that have it do so.
#pragma once

#include "companions/metrics_library.h"

#include <vector>

namespace host {

// In the order of the registers that are stored.
struct CounterSnapshot {
    uint64_t ticks;
    uint64_t vertices, vertexShaders, pixelShaders;
    uint64_t toolState;
};

// The GPU writes one behind the other.
template <class Snapshot>
struct Report {
    Snapshot begin, end;
    uint64_t sequence;  // of the end
};
using CounterReport = Report<CounterSnapshot>;
using TimestampReport = Report<uint64_t>;

// What tools change for the measurements that follow. The GPU keeps it in a register that batches have no use for.
struct ToolState {
    uint32_t marker = 0;
    uint8_t isOverridden = 0;
    uint8_t markerFields = 0;
    uint16_t reserved = 0;
};
static_assert(sizeof(ToolState) == sizeof(uint64_t));

class CommandWriter {
public:
    explicit CommandWriter(MetricsGeneration generation) : generation_(generation) {}

    void Snapshot(uint64_t memory, const MetricsCounterSnapshot& snapshot);
    void Snapshot(uint64_t memory, const MetricsTimestamp& timestamp);
    void Set(const ToolState& state);

    const std::vector<uint32_t>& Commands() const { return commands_; }

private:
    void ControlPipe(uint32_t flags, uint64_t address = 0, uint64_t value = 0);
    void Stall();
    void StoreTime(uint64_t address);
    void StoreSequence(uint64_t address, uint64_t sequence);

    MetricsGeneration generation_;
    std::vector<uint32_t> commands_;
};

}  // namespace host
