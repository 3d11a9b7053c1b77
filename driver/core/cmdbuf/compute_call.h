// What the functions share that set compute state. A dispatch has all of it sent again when it begins a recording, and
// from then on the calls are recorded; before, there is nothing to do.
//
//     void SetSamplers(Device& device, uint32_t firstSlot, std::span<const D3D10DDI_HSAMPLER> samplers);
//     RecordForDispatch<SetSamplers>(device, startSlot, std::span(phSamplers, count));
#pragma once

#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/cmdbuf/space.h"

namespace CORE {

template <class Value>
SlotRange SlotsOf(uint32_t first, std::span<const Value> values, const auto&...) {
    return {first, static_cast<uint32_t>(first + values.size())};
}
inline SlotRange SlotsOf(D3D10DDI_HSHADER, const auto&...) {
    return {0, 1};
}

// Null unless the call is recorded; then it answers with what is bound by now, for calls that belong there.
template <auto body, class... Arguments>
RecordedBindings* RecordForDispatch(Device& device, Arguments... arguments) {
    CallRecorder* const recorder = device.recorder.get();
    if (!recorder || !recorder->IsRecording()) return nullptr;
    if (!recorder->Record<body>(CallKind::State, arguments...)) {
        recorder->Replay(device);
        return nullptr;
    }
    recorder->NoteSlots(SlotsOf(arguments...));
    return &recorder->newest.bindings;
}

// Room for what a recorded call writes. False when there is none, which is reported already, or when making it lost
// what the calls before have set: then all of them run again, and this one too.
[[nodiscard]] inline bool BeginComputeCall(Device& device, const SpaceNeed& need) {
    const StatePlace place = PlaceOfState(device);
    if (Failed(EnsureSpace(device, need))) return false;
    if (PlaceOfState(device) == place) return true;
    device.recorder->RestartGroup();
    return false;
}

}  // namespace CORE
