#pragma once

#include "driver/core/family.h"

#include <cstddef>

namespace CORE {

inline constexpr size_t kDrawsOfFrame = 2000;  // report.py divides by it

void MeasureFrame();

}  // namespace CORE
