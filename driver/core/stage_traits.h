// What the stages have each for itself: their groups of state. Whatever binds something to a stage takes it from here
// and serves all of them.
#pragma once

#include "driver/core/device/state_groups.h"
#include "driver/core/stage.h"

#include <array>

namespace CORE {

struct StageTraits {
    StateGroup shader;
    StateGroup samplers;
    StateGroup constants;
    StateGroup resources;
    StateGroup uavs;  // those of all graphics stages are set together, with the render targets
};

// In Stage order.
inline constexpr std::array<StageTraits, kStages> kStageTraits = {{
    // clang-format off
    {StateGroup::PsShader, StateGroup::PsSamplers, StateGroup::PsConstants, StateGroup::PsResources, StateGroup::Outputs},
    {StateGroup::VsShader, StateGroup::VsSamplers, StateGroup::VsConstants, StateGroup::VsResources, StateGroup::Outputs},
    {StateGroup::GsShader, StateGroup::GsSamplers, StateGroup::GsConstants, StateGroup::GsResources, StateGroup::Outputs},
    {StateGroup::HsShader, StateGroup::HsSamplers, StateGroup::HsConstants, StateGroup::HsResources, StateGroup::Outputs},
    {StateGroup::DsShader, StateGroup::DsSamplers, StateGroup::DsConstants, StateGroup::DsResources, StateGroup::Outputs},
    {StateGroup::CsShader, StateGroup::CsSamplers, StateGroup::CsConstants, StateGroup::CsResources, StateGroup::CsUavs},
    // clang-format on
}};

constexpr const StageTraits& TraitsOf(Stage stage) {
    return kStageTraits[static_cast<size_t>(stage)];
}

}  // namespace CORE
