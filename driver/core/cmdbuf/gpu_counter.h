// Numbers that the GPU counts on from: bytes that stream output has filled, elements that shaders have appended.
#pragma once

#include "driver/core/cmdbuf/batch_journal.h"
#include "driver/core/memory/gpu_allocation.h"

namespace CORE {

// What an application sets it to is said once: bindings that are sent again go on from there. So a refused batch owes
// that to the next one, which begins with it.
struct GpuCounter final : BatchEffect {
    GpuAllocation memory;
    uint32_t start = 0;                            // as it was set last
    MemoryUsage access = MemoryUsage::FenceStore;  // for which the GPU reaches it when it is set

    explicit operator bool() const { return bool(memory); }

private:
    void TakeBack() override;
};

// For whoever writes the number into the batch.
void NoteStart(Device& device, GpuCounter& counter, uint32_t start);

// For a batch that follows a refused one, and has as much room.
void SetCountersAgain(Device& device);

}  // namespace CORE
