// Copies between buffers that don't overlap, at any alignment. Neither issues a store fence: what the GPU reads needs
// one before its submission.
#pragma once

#include <cstdint>

// For ordinary memory; past the caches only when the copy would sweep them.
void FastMemCopy(void* destination, const void* source, uint32_t bytes);

// For memory that the GPU reads and the CPU does not read back: past the caches whatever the size.
void StreamingCopy(void* destination, const void* source, uint32_t bytes);
