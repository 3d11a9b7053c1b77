// What the process may touch.
#pragma once

#include <cstddef>
#include <span>

namespace platform {

// All memory around an address that can be read without a gap. Empty when the address itself can't be.
std::span<const std::byte> ReadableAround(const void* address);

}  // namespace platform
