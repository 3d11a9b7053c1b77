// The debug information of a shader, for instrumentation tools. The runtime hands over tokens that still lie in their
// container.
#pragma once

#include "driver/core/family.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace CORE {

// The chunk with its header; empty when there is none.
std::vector<std::byte> FindDebugInfo(const uint32_t* code);

}  // namespace CORE
