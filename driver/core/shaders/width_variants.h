// Shaders compiled for other dispatch widths, for the self-tuning profiler: it measures them and chooses.
#pragma once

#include "driver/core/shaders/shader_object.h"

#include <array>

namespace CORE {

// Pixel shaders run a kernel of 8 lanes, and wider ones where that fills the GPU better: mode 0 is 8, 16 and 32 lanes,
// 1 is 8 and 16, 2 is 8 alone, 3 any other set. Compute shaders have one kernel: mode 0 is 32 lanes, 1 is 16, 2 is 8.
inline constexpr uint32_t kWidthModes = 3;
inline constexpr uint32_t kOtherMode = 3;

// What the profiler knows and keeps of a shader. Its address is the shader's for as long as that lives.
struct SimdShaderInfo {
    ShaderCache::Key key;
    uint64_t keyExtra = 0;
    bool ready = false;  // nothing that was asked for is still being compiled
    uint32_t naturalMode = kOtherMode;
    uint32_t currentMode = kOtherMode;
    uint32_t reserved = 0;
    float frameTimeFraction = 0;
    uint32_t frameTimeState = 2;  // not measured yet

    // Pixel shaders.
    uint32_t lowestMode = kOtherMode;  // that can be chosen
    bool profilerFlag = false;
    // Compute shaders: bits of modes.
    uint32_t compiledMask = 0;
    uint32_t unusableMask = 0;  // came out with another width
};

struct WidthVariants {
    SimdShaderInfo info;
    std::array<std::unique_ptr<ShaderVariant>, kWidthModes> variants;  // pixel shaders have the first alone
};

// What was chosen in place of the shader's own program; null: nothing was.
ShaderVariant* ChosenWidth(const WidthVariants& widths, Stage stage);

// All are called on the device's thread, for shaders that WaitForProgram has found ready or not. They answer null or
// false where there is no shader.
void RecompilePixelShader(Device& device, ShaderObject* shader, uint32_t mode, bool profilerFlag);
SimdShaderInfo* DescribePixelShader(Device& device, ShaderObject* shader);
bool SelectPixelShaderVariant(Device& device, ShaderObject* shader, uint32_t mode);

void CompileComputeShaderVariant(Device& device, ShaderObject* shader, uint32_t mode);
SimdShaderInfo* DescribeComputeShader(Device& device, ShaderObject* shader);
bool SelectComputeShaderVariant(Device& device, ShaderObject* shader, uint32_t mode);

}  // namespace CORE
