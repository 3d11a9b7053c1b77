// Pictures that hardly change are shown less often.
#pragma once

#include "driver/core/family.h"

namespace CORE {

struct PresentPacing {};

}  // namespace CORE
