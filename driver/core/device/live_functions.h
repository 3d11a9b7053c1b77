// The runtime's live function table, as a device changes it. Between draws some set functions only mark their group of
// state. A draw has marked groups sent again, and meanwhile the full set functions stand in the table:
//
//     device.live.Select(device, Stage::Pixel, {&ChoosePixelProgram, &ChoosePixelProgramWithInterfaces});
//     device.live.Send(device, StateGroup::PsSamplers);
//
// An entry is put back only if it is still the one that was put there: the device may have been lost meanwhile.
#pragma once

#include "ddi/device_functions.h"
#include "driver/core/device/state_groups.h"
#include "driver/core/stage.h"

#include <array>

namespace CORE {

struct Device;
struct RuntimeLink;

// What a draw puts in the place of both functions that set a stage's shader.
struct ShaderSetters {
    decltype(D3D11DDI_DEVICEFUNCS::pfnPsSetShader) plain;
    decltype(D3D11DDI_DEVICEFUNCS::pfnPsSetShaderWithIfaces) withInterfaces;
};

class LiveFunctions {
public:
    // For creation, when the table holds nothing but full functions.
    void Install(const RuntimeLink& runtime);

    // Has the runtime send a whole group to its full set function, whatever stands in the table. The function clears
    // the group's marks, unless it failed or a flush in the middle has set them again.
    void Send(Device& device, StateGroup group);

    // Has the runtime send a stage's shader to other functions, which only choose its program.
    void Select(Device& device, Stage stage, const ShaderSetters& setters);

    // What needs no other arguments to be set again goes without the runtime.
    void NoteLayout(D3D10DDI_HELEMENTLAYOUT layout) { layout_ = layout; }

private:
    static constexpr size_t kReplaced = 16;
    using Function = void (*)();

    std::array<Function, kReplaced> full_{};  // in the order of the replaced entries
    D3D10DDI_HELEMENTLAYOUT layout_;
};

// For the folder that binds shaders: an application has set one, which the next draw will bind. Costs a few stores.
void NoteShader(Device& device, Stage stage, D3D10DDI_HSHADER shader, bool withInstances);

}  // namespace CORE
