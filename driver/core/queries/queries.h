// A device's part of its queries, and the query itself.
#pragma once

#include "ddi/pipeline_records.h"
#include "driver/core/device/handles.h"
#include "driver/core/extensions/object_registry.h"
#include "driver/core/queries/query_kinds.h"
#include "driver/core/queries/query_memory.h"

#include <array>

namespace CORE {

struct Device;

struct Queries {
    QueryMemoryHeap memory;

    // The GPU raises this fence at the ends of queries, so that nobody has to wait for a whole batch.
    D3DKMT_HANDLE hFence = 0;
    GpuAddress fenceAddress = 0;
    uint64_t nextTicket = 1;

    uint32_t countingSamples = 0;  // occlusion queries between their begin and end
    std::array<uint32_t, 6> deviceInformation{};
};

HRESULT OpenQueries(Device& device);
void CloseQueries(Device& device);

struct alignas(16) QueryObject {
    // Where the GPU writes in the query's memory.
    static constexpr uint32_t kEndReached = 0;  // the number of the end that it has passed
    static constexpr uint32_t kBegin = 8;

    QueryObject(Device& owner, D3D10DDI_QUERY itsNumber) : device(owner), number(itsNumber), kind(KindOf(itsNumber)) {}
    ~QueryObject();

    uint32_t EndOffset() const;  // of what it measures at the end

    Device& device;
    const D3D10DDI_QUERY number;
    const QueryKind& kind;
    QueryMemory memory;

    uint64_t ends = 0;        // so far
    uint64_t lastUse = 0;     // fence of the last batch that writes the memory
    uint64_t ticket = 0;      // of the last end; 0: the batch's fence has to do
    bool isCounting = false;  // samples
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
