// Tells trace sessions which memory the GPU could not get.
#pragma once

#include "driver/adapter/tracing.h"
#include "driver/core/memory/gpu_allocation.h"

namespace CORE {

enum class MemoryFailure : uint8_t { NotMapped = 1, NotResident = 2 };

inline void TraceFailure(const AllocationState& memory, HRESULT hr, MemoryFailure failure) {
    Trace(kResidencyFailureEvent, memory.gpuAddress, static_cast<uint32_t>(memory.surfaceSize),
          static_cast<uint16_t>(memory.usage), hr, static_cast<uint8_t>(failure));
}

}  // namespace CORE
