#pragma once

#include "driver/core/family.h"

namespace CORE {

void MeasureFrame();

}  // namespace CORE
