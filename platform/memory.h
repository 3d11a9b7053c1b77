// What the process may touch.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace platform {

// All memory around an address that can be read without a gap. Empty when the address itself can't be.
std::span<const std::byte> ReadableAround(const void* address);

// For addresses that somebody else gave.
bool IsReadable(const void* address, uint64_t size);
bool IsWritable(const void* address, uint64_t size);

}  // namespace platform
