// A heap of one batch: state records and tables that commands point to. Commands name them by their offset from the
// window's start, which is the base that the hardware knows.
#pragma once

#include "driver/common/debug_only.h"
#include "driver/core/memory/gpu_allocation.h"

#include <algorithm>
#include <cassert>

namespace CORE {

struct HeapSpace {
    std::byte* cpu;   // write-combined: write once, in order, never read back
    uint32_t offset;  // from the window's start
};

struct HeapLimits {
    uint32_t firstSize = 0;
    uint32_t maxSize = 0;
    uint32_t keptFree = 0;     // with less than this left, a batch is as good as full
    uint32_t maxWindow = 0;    // as far as pointers into the heap reach
    uint32_t leastWindow = 0;  // what must be left of the memory for another window; 0: there is only one
};

struct StateHeap {
    // Commands take offset 0 for "none"; in the surface heap the null surface lies there.
    static constexpr uint32_t kFirstOffset = 64;

    GpuAllocation* memory = nullptr;
    std::byte* cpu = nullptr;  // the window's first byte
    uint32_t used = 0;         // bytes of the window
    uint32_t size = 0;         // of the window
    uint32_t base = 0;         // where the window begins in its memory
    uint32_t nextSize = 0;     // wanted for the next batch's memory
    HeapLimits limits;
    [[no_unique_address]] DebugOnly<uint32_t> promised = UINT32_MAX;  // where the room ends that was asked for

    uint32_t Room() const { return size - used; }
    bool HasRoom(uint32_t bytes) const { return std::max(bytes, limits.keptFree) <= Room(); }

    // What is taken next may be so much.
    void Promise(uint32_t bytes) { promised.Set(used + bytes); }

    // The caller has made sure of room, alignment included.
    HeapSpace Take(uint32_t bytes, uint32_t alignment) {
        const uint32_t offset = (used + alignment - 1) & ~(alignment - 1);
        assert(offset + bytes <= size && "more taken than there is room");
        assert(offset + bytes <= promised.Get() && "more taken than room was asked for");
        used = offset + bytes;
        return {cpu + offset, offset};
    }

    // For commands that name the window, or a place in it, by address.
    GpuAddress Address(uint32_t offset = 0) const { return AddressOf(*memory, base + offset); }
};

}  // namespace CORE
