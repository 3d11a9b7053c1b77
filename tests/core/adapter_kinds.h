// Kinds of adapters that the same random sequences run on: nearly every fault hides behind one that isn't the default.
#pragma once

#include "tests/core/core_test.h"

#include <algorithm>
#include <vector>

namespace CORE {

struct AdapterKind {
    const char* name;
    std::vector<AdapterBit> features;
    uint32_t heapBytes = 0;  // 0: as they are

    AdapterInfo Info() const { return InfoWith(kFamily, features); }

    // Before the first draw.
    void ShrinkHeaps(CommandBuffer& commands) const {
        if (heapBytes == 0) return;
        for (StateHeap* const heap : {&commands.surfaceHeap, &commands.dynamicHeap}) {
            heap->limits.maxWindow = heapBytes;
            heap->size = std::min(heap->size, heapBytes);
        }
    }
};

}  // namespace CORE
