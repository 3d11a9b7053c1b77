// What an application's profile wants of single shaders. It belongs to a device, and nobody changes it once that is
// made. Shaders are known by the hash of their code.
#pragma once

#include "ddi/types.h"
#include "driver/applications/profile.h"
#include "driver/applications/stage_settings.h"
#include "kernel_driver/adapter_info.h"

#include <unordered_map>

struct StencilShaders;

struct ShaderValues {
    ShaderValues(const AdapterInfo& info, App app, const StageSettings& settings);

    // In how many lanes its threads run; 0: the driver chooses.
    uint32_t WidthOf(uint64_t shader) const;
    // How many instructions a constant has to spare to be compiled in. The stage is that of the shader's type.
    uint32_t LeastSavingOf(uint32_t stage, uint64_t shader, uint32_t usual) const;
    // Which of the shaders that wait for a compile is wanted first: that with the largest value.
    static uint32_t CompilePriorityOf(uint64_t shader);

    std::unordered_map<uint64_t, uint8_t> widths;
    StageSettings savings;
    const StencilShaders* stencil;  // null: nothing is known
};

// For a core whose adapter has a profile. The profile layer keeps them.
const ShaderValues& ShaderValuesOf(D3D10DDI_HDEVICE hDevice);
