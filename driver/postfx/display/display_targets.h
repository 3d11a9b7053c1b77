// The displays that show pictures now, by the system's numbers.
#pragma once

#include <cstdint>
#include <vector>

namespace postfx {

std::vector<uint32_t> DisplayTargets();

}  // namespace postfx
