// What stands behind a query's handle.
#pragma once

#include "driver/core/device/device.h"
#include "driver/core/device/handles.h"
#include "driver/core/extensions/object_registry.h"
#include "driver/core/queries/query_kinds.h"
#include "driver/core/queries/query_memory.h"

namespace CORE {

class MetricsQuery;

// The GPU never hears of a begin or an end in a refused batch.
struct QueryMark final : BatchEffect {
    void TakeBack() override { isLost = true; }
    bool isLost = false;
};

struct alignas(16) QueryObject : DeviceObject {
    // Where the GPU writes in the query's memory.
    static constexpr uint32_t kEndReached = 0;  // the number of the end that it has passed
    static constexpr uint32_t kBegin = 8;

    QueryObject(Device& owner, D3D10DDI_QUERY itsNumber);
    ~QueryObject();

    uint32_t EndOffset() const;  // of what it measures at the end

    Device& device;
    const D3D10DDI_QUERY number;
    const QueryKind& kind;
    QueryMemory memory;
    std::unique_ptr<MetricsQuery> metrics;  // what the metrics library has to do with it, if anything

    uint64_t ends = 0;  // so far
    QueryMark begin, end;
    uint64_t lastUse = 0;     // fence of the last batch that writes the memory
    uint64_t ticket = 0;      // of the last end; 0: the batch's fence has to do
    bool isCounting = false;  // it is between its begin and end
    bool isReady = false;
    std::array<uint64_t, kStatistics.size()> result{};  // as the application gets it

    // How fast the application asks, in 100 ns.
    uint64_t lastAsked = 0;
    uint64_t askingTime = 0;
    uint32_t timesAsked = 0;

    Registration registration;
};

inline QueryObject* QueryFrom(D3D10DDI_HQUERY handle) {
    return ObjectIn<QueryObject>(handle.pDrvPrivate);
}

}  // namespace CORE
