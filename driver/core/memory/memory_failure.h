// Memory that the GPU could not get, and how trace sessions hear of it.
#pragma once

#include "driver/adapter/tracing.h"
#include "driver/core/memory/gpu_allocation.h"

namespace CORE {

// The kernel driver has a code for each kind of memory; what helps is the same.
constexpr bool IsOutOfMemory(HRESULT hr) {
    return hr == E_OUTOFMEMORY || hr == D3DERR_OUTOFVIDEOMEMORY;
}

enum class MemoryFailure : uint8_t { NotMapped = 1, NotResident = 2 };

inline void TraceFailure(const AllocationState& memory, HRESULT hr, MemoryFailure failure) {
    Trace(kResidencyFailureEvent, memory.gpuAddress, static_cast<uint32_t>(memory.surfaceSize),
          static_cast<uint16_t>(memory.usage), hr, static_cast<uint8_t>(failure));
}

// What the kernel driver has refused to do with memory, as traces number it.
enum class RefusedRequest : uint16_t { Offer = 85, Reclaim = 86, Eviction = 90 };

inline HRESULT Traced(HRESULT hr, RefusedRequest request) {
    if (Failed(hr) && hr != E_PENDING) Trace(kGeneralErrorEvent, static_cast<uint16_t>(request), hr);
    return hr;
}

}  // namespace CORE
