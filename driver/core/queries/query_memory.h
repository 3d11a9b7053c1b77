// Memory for what the GPU writes of queries: equal pieces of larger buffers, so that no query costs an allocation of
// its own.
#pragma once

#include "driver/core/memory/gpu_allocation.h"

#include <cstring>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

namespace CORE {

struct QueryMemory {
    GpuAllocation* buffer = nullptr;
    uint32_t offset = 0;

    explicit operator bool() const { return buffer != nullptr; }

    // As the GPU has written it.
    uint64_t Value(uint32_t place) const {
        uint64_t value;
        std::memcpy(&value, buffer->cpuAddress + offset + place, sizeof value);
        return value;
    }
};

// Queries are created on any thread.
class QueryMemoryHeap {
public:
    static constexpr uint32_t kPieceBytes = 192;

    // A piece that the GPU doesn't use, filled with zeros.
    HRESULT Take(Device& device, QueryMemory& memory);

    // The piece serves again once the GPU has passed this fence.
    void Return(const QueryMemory& memory, uint64_t lastUse);

private:
    static constexpr uint32_t kBufferBytes = 64 << 10;

    struct Piece {
        QueryMemory memory;
        uint64_t lastUse;
    };

    HRESULT AddBuffer(Device& device);

    std::mutex mutex_;
    std::vector<std::unique_ptr<GpuAllocation>> buffers_;
    std::list<Piece> free_;   // those returned last come last
    std::list<Piece> taken_;  // any will do for the next that returns, so that this needs no heap
};

}  // namespace CORE
