// Kinds of adapters that the same random sequences run on: nearly every fault hides behind one that isn't the default.
#pragma once

#include "kernel_driver/adapter_fields.h"
#include "tests/core/core_test.h"

#include <algorithm>
#include <vector>

namespace CORE {

struct AdapterKind {
    const char* name;
    std::vector<AdapterBit> features;
    uint32_t heapBytes = 0;       // 0: as they are
    uint32_t ticksPerSecond = 0;  // of the GPU's clock; the same

    AdapterInfo Info() const {
        AdapterInfo info = InfoWith(kFamily, features);
        if (ticksPerSecond) info.Set(adapter_info::kTimestampFrequency, ticksPerSecond);
        return info;
    }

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
