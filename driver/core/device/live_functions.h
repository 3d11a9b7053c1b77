// The runtime's live function table, as a device changes it. Between draws some set functions only mark their group of
// state. A draw has marked groups sent again, and meanwhile the full set functions stand in the table:
//
//     device.live.Select(device, Stage::Pixel, {Choose, ChooseWithInterfaces});
//     device.live.Send(device, StateGroup::PsSamplers);
//
// An entry is put back only if it is still the one that was put there: the device may have been lost meanwhile.
#pragma once

#include "ddi/device_functions.h"
#include "driver/core/device/device.h"
#include "driver/core/stage.h"

#include <array>
#include <memory>

namespace CORE {

class KeptState;

// Groups whose commands and records name no memory, so that they suit any batch. All are in the lower half.
inline constexpr uint32_t kMayBeKept = MaskOf({
    StateGroup::InputLayout,
    StateGroup::Topology,
    StateGroup::Rasterizer,
    StateGroup::Scissors,
    StateGroup::Viewports,
    StateGroup::PsSamplers,
    StateGroup::VsSamplers,
    StateGroup::GsSamplers,
    StateGroup::Blend,
    StateGroup::DepthStencil,
});

// Marked in StateMarks::stateDirty for what is put back without the runtime.
inline constexpr StateGroup kKeptGroup{30};

// What draws know of the state that was sent last, beyond the batch that has it.
struct SentState {
    uint32_t kept = 0;  // groups that KeptState has
    uint32_t lost = 0;  // groups that the GPU has no more, though nobody has bound anything else

    StateMask read = 0;                          // of single stages: makes a difference to their programs
    StageMask newPrograms = kAllGraphicsStages;  // chosen since the stage's constants were set up
    StageMask leftOut = 0;                       // inner stages that are off, as they were in the last draw
    bool hasOutputBuffers = false;               // for stream output

    // What the GPU no longer has. The runtime need not send what is kept.
    void Lose(StateMask& stateDirty, StateMask groups) {
        lost |= groups & ~stateDirty & kMayBeKept;
        const uint32_t ready = lost & kept;
        stateDirty |= groups & ~StateMask{ready};
        if (ready) stateDirty |= MaskOf(kKeptGroup);
    }

    // When they may be other ones than are kept.
    void Forget(StateMask& stateDirty, uint32_t groups = kMayBeKept) {
        stateDirty |= lost & groups;
        kept &= ~groups;
    }

    void Note(StateGroup group) {
        kept &= ~(MaskOf(group) & kMayBeKept);
        lost &= ~(MaskOf(group) & kMayBeKept);
    }
};

// What a draw puts in the place of both functions that set a stage's shader.
struct ShaderSetters {
    decltype(D3D11DDI_DEVICEFUNCS::pfnPsSetShader) plain;
    decltype(D3D11DDI_DEVICEFUNCS::pfnPsSetShaderWithIfaces) withInterfaces;
};

class LiveFunctions {
public:
    LiveFunctions();
    ~LiveFunctions();

    SentState sent;
    const std::unique_ptr<KeptState> kept;

    // For creation, when the table holds nothing but full functions.
    void Install(const RuntimeLink& runtime);

    // Has the runtime send a whole group to its full set function, whatever stands in the table. The function clears
    // the group's marks, unless it failed or a flush in the middle has set them again.
    void Send(Device& device, StateGroup group);

    // Has the runtime send a stage's shader to other functions, which only choose its program.
    void Select(Device& device, Stage stage, const ShaderSetters& setters);

    // What needs no other arguments to be set again goes without the runtime.
    void NoteLayout(D3D10DDI_HELEMENTLAYOUT layout) { layout_ = LastingHandle(layout); }

private:
    static constexpr size_t kReplaced = 16;
    using Function = void (*)();

    std::array<Function, kReplaced> full_{};  // in the order of the replaced entries
    D3D10DDI_HELEMENTLAYOUT layout_;
};

// For the folder that binds shaders: an application has set one, which the next draw will bind. Costs a few stores.
void NoteShader(Device& device, Stage stage, D3D10DDI_HSHADER shader, bool withInstances);

// For the end of set functions whose group may be kept.
inline void NoteSent(Device& device, StateGroup group) {
    device.marks.Sent(group);
    device.live.sent.Note(group);
}

}  // namespace CORE
