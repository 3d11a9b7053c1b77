// The way between drawing and compute work.
#pragma once

#include "driver/core/family.h"

namespace CORE {

struct Device;

// Both answer whether they wrote a switch; room for kPipelineSwitchBytes must be there.
inline constexpr uint32_t kPipelineSwitchBytes = 512;
bool ReturnTo3DPipeline(Device& device);
bool SwitchPipeline(Device& device);

}  // namespace CORE
