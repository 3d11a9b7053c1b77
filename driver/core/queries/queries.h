// A device's part of its queries.
#pragma once

#include "driver/core/queries/query_kinds.h"
#include "driver/core/queries/query_memory.h"

#include <array>
#include <memory>

namespace CORE {

class ProfilerLink;
struct Device;

struct Queries {
    QueryMemoryHeap memory;

    // The GPU raises this fence at the ends of queries, so that nobody has to wait for a whole batch.
    D3DKMT_HANDLE hFence = 0;
    GpuAddress fenceAddress = 0;
    uint64_t nextTicket = 1;

    std::array<uint32_t, kMeasures> counting{};  // queries between their begin and end, by what they measure
    std::array<uint32_t, 6> deviceInformation{};
    std::unique_ptr<ProfilerLink> profiler;  // where shaders are tuned

    uint32_t& Counting(Measure measure) { return counting[static_cast<size_t>(measure)]; }
};

HRESULT OpenQueries(Device& device);
void CloseQueries(Device& device);

}  // namespace CORE
