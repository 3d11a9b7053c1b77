/*
 * Hands out pieces of buffers that the CPU can read, and takes them back with the fence of their
 * last use. Returned pieces queue at the back of the free list, so Take looks at the front alone
 * and adds a buffer if that piece is still pending. One mutex guards the lists.
 */
#include "driver/core/queries/query_memory.h"

#include "driver/core/cmdbuf/batch_memory.h"
#include "driver/core/memory/gpu_access.h"

namespace CORE {

// The kernel driver may have no memory until the GPU is done with other. Meanwhile nobody is locked out.
HRESULT QueryMemoryHeap::AddBuffer(Device& device) {
    auto buffer = std::make_unique<GpuAllocation>();
    if (const HRESULT hr = CreateHeapMemory(device, AllocationKind::DataBlob, kBufferBytes, *buffer); Failed(hr))
        return hr;
    std::list<Piece> pieces;
    // 341 pieces fit into 65536 bytes; the last 64 bytes stay unused.
    for (uint32_t offset = 0; offset + kPieceBytes <= kBufferBytes; offset += kPieceBytes)
        pieces.push_front({{buffer.get(), offset}, 0});
    const std::scoped_lock lock(mutex_);
    buffers_.push_back(std::move(buffer));
    free_.splice(free_.begin(), pieces);
    return S_OK;
}

HRESULT QueryMemoryHeap::Take(Device& device, QueryMemory& memory) {
    std::unique_lock lock(mutex_);
    // AddBuffer locks the mutex itself, so it must be released here. Other threads may take the
    // new pieces meanwhile, hence the loop.
    while (free_.empty() || IsPending(device, free_.front().lastUse)) {
        lock.unlock();
        if (const HRESULT hr = AddBuffer(device); Failed(hr)) return hr;
        lock.lock();
    }
    memory = free_.front().memory;
    taken_.splice(taken_.begin(), free_, free_.begin());
    // A number left at kEndReached by the previous owner could pass for an end of the new query,
    // which counts from 0 again.
    std::memset(memory.buffer->cpuAddress + memory.offset, 0, kPieceBytes);
    return S_OK;
}

void QueryMemoryHeap::Return(const QueryMemory& memory, uint64_t lastUse) {
    const std::scoped_lock lock(mutex_);
    // Needs a Take for each Return, as it reuses a node of the taken list.
    free_.splice(free_.end(), taken_, taken_.begin());
    free_.back() = {memory, lastUse};
}

}  // namespace CORE
