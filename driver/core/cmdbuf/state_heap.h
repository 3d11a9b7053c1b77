// A heap of one batch: state records and tables that commands point to. Commands name them by their offset from the
// window's start, which is the base that the hardware knows.
#pragma once

#include "driver/core/memory/gpu_allocation.h"

#include <cassert>

namespace CORE {

struct HeapSpace {
    std::byte* cpu;   // write-combined: write once, in order, never read back
    uint32_t offset;  // from the window's start
};

struct StateHeap {
    GpuAllocation* memory = nullptr;
    std::byte* cpu = nullptr;  // the window's first byte
    uint32_t used = 0;         // bytes of the window
    uint32_t size = 0;         // of the window
    uint32_t base = 0;         // where the window begins in its memory
    uint32_t nextSize = 0;     // wanted for the next batch's memory

    uint32_t Room() const { return size - used; }

    // The caller has made sure of room, alignment included.
    HeapSpace Take(uint32_t bytes, uint32_t alignment) {
        const uint32_t offset = (used + alignment - 1) & ~(alignment - 1);
        assert(offset + bytes <= size && "more taken than room was made for");
        used = offset + bytes;
        return {cpu + offset, offset};
    }
};

}  // namespace CORE
