// Copies between buffers that don't overlap, at any alignment. They may still be on their way when they return: see
// FinishCopies.
#pragma once

#include <emmintrin.h>

#include <cstdint>

// For ordinary memory; past the caches only when the copy would sweep them.
void FastMemCopy(void* destination, const void* source, uint32_t bytes);

// For memory that the GPU reads and the CPU does not read back: past the caches whatever the size.
void StreamingCopy(void* destination, const void* source, uint32_t bytes);

inline constexpr uint32_t kVectorBytes = sizeof(__m128i);

// Before the GPU may read what this thread has copied, or another thread may hand it to the GPU.
inline void FinishCopies() {
    _mm_sfence();
}
