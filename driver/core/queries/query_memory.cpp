#include "driver/core/queries/query_memory.h"

#include "driver/core/cmdbuf/batch_memory.h"
#include "driver/core/memory/gpu_access.h"

namespace CORE {

HRESULT QueryMemoryHeap::Take(Device& device, QueryMemory& memory) {
    const std::scoped_lock lock(mutex_);
    if (free_.empty() || IsPending(device, free_.front().lastUse)) {
        auto buffer = std::make_unique<GpuAllocation>();
        if (const HRESULT hr = CreateHeapMemory(device, AllocationKind::DataBlob, kBufferBytes, *buffer); Failed(hr))
            return hr;
        for (uint32_t offset = 0; offset + kPieceBytes <= kBufferBytes; offset += kPieceBytes)
            free_.push_front({{buffer.get(), offset}, 0});
        buffers_.push_back(std::move(buffer));
    }
    memory = free_.front().memory;
    free_.pop_front();
    std::memset(memory.buffer->cpuAddress + memory.offset, 0, kPieceBytes);
    return S_OK;
}

void QueryMemoryHeap::Return(const QueryMemory& memory, uint64_t lastUse) {
    const std::scoped_lock lock(mutex_);
    free_.push_back({memory, lastUse});
}

}  // namespace CORE
