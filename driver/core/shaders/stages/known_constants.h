// The bound constants that a shader's program has compiled in.
#pragma once

#include "driver/core/device/device.h"
#include "driver/core/shaders/shader_object.h"

namespace CORE {

// Those for which the shader, bound to its stage, is worth another program now; none for most.
std::span<const KnownConstant> LookAtConstants(const Device& device, ShaderObject& shader);

}  // namespace CORE
