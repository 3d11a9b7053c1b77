// The groups of state that the runtime keeps bound and can send again, one bit each.
#pragma once

#include "driver/core/family.h"

#include <initializer_list>

namespace CORE {

// A group with a Saved twin has several slots: any call that sets some of them clears the first mark, and only the
// runtime's sending of all of them clears the Saved one.
enum class StateGroup : uint8_t {
    InputLayout = 0,
    Topology = 1,
    IndexBuffer = 2,
    VertexBuffers = 3,
    VertexBuffersSaved = 4,
    VsSamplers = 5,
    VsConstants = 6,
    VsConstantsSaved = 7,
    VsResources = 8,
    VsResourcesSaved = 9,
    VsShader = 10,
    GsSamplers = 11,
    GsConstants = 12,
    GsConstantsSaved = 13,
    GsResources = 14,
    GsResourcesSaved = 15,
    GsShader = 16,
    StreamOutput = 17,
    Rasterizer = 18,
    Scissors = 19,
    Viewports = 20,
    PsSamplers = 21,
    PsConstants = 22,
    PsConstantsSaved = 23,
    PsResources = 24,
    PsResourcesSaved = 25,
    PsShader = 26,
    Blend = 27,
    DepthStencil = 28,
    Outputs = 29,

    HsSamplers = 32,
    HsConstants = 33,
    HsConstantsSaved = 34,
    HsResources = 35,
    HsResourcesSaved = 36,
    HsShader = 37,
    DsSamplers = 38,
    DsConstants = 39,
    DsConstantsSaved = 40,
    DsResources = 41,
    DsResourcesSaved = 42,
    DsShader = 43,
    CsSamplers = 44,
    CsConstants = 45,
    CsConstantsSaved = 46,
    CsResources = 47,
    CsResourcesSaved = 48,
    CsUavs = 49,
    CsUavsSaved = 50,
    CsShader = 51,
};

using StateMask = uint64_t;
constexpr StateMask MaskOf(StateGroup group) {
    return StateMask{1} << static_cast<uint32_t>(group);
}
constexpr StateMask MaskOf(std::initializer_list<StateGroup> groups) {
    StateMask mask = 0;
    for (const StateGroup group : groups) mask |= MaskOf(group);
    return mask;
}

// The first marks of groups with a Saved twin, which is the next bit.
inline constexpr StateMask kRanges = MaskOf({
    StateGroup::VertexBuffers,
    StateGroup::VsConstants,
    StateGroup::VsResources,
    StateGroup::GsConstants,
    StateGroup::GsResources,
    StateGroup::PsConstants,
    StateGroup::PsResources,
    StateGroup::HsConstants,
    StateGroup::HsResources,
    StateGroup::DsConstants,
    StateGroup::DsResources,
    StateGroup::CsConstants,
    StateGroup::CsResources,
    StateGroup::CsUavs,
});

// To have a group sent again, all its slots.
constexpr StateMask AllOf(StateGroup group) {
    const StateMask mask = MaskOf(group);
    return mask & kRanges ? mask << 1 : mask;
}
static_assert(AllOf(StateGroup::PsResources) == MaskOf(StateGroup::PsResourcesSaved));
static_assert(AllOf(StateGroup::PsSamplers) == MaskOf(StateGroup::PsSamplers));

// Taken by halves, one of which is empty in the mask of a single group, so that a 32-bit test is enough.
constexpr bool IsAnyMarked(StateMask marked, StateMask groups) {
    constexpr uint32_t kHalf = 32;
    return (static_cast<uint32_t>(marked) & static_cast<uint32_t>(groups)) != 0 ||
           (static_cast<uint32_t>(marked >> kHalf) & static_cast<uint32_t>(groups >> kHalf)) != 0;
}

inline constexpr StateMask kAllState = 0x000FFFFF'3FFFFFFF;

inline constexpr StateMask kShaderGroups = MaskOf(
    {StateGroup::PsShader, StateGroup::VsShader, StateGroup::GsShader, StateGroup::HsShader, StateGroup::DsShader});
inline constexpr StateMask kConstantsOfDraws = AllOf(StateGroup::PsConstants) | AllOf(StateGroup::VsConstants) |
                                               AllOf(StateGroup::GsConstants) | AllOf(StateGroup::HsConstants) |
                                               AllOf(StateGroup::DsConstants);

// Draws remember what is set of these, and find out themselves what a batch lacks.
inline constexpr StateMask kRememberedState = kShaderGroups | kConstantsOfDraws;

// What points into the surface-state heap, and so goes with its window.
inline constexpr StateMask kSurfaceBoundState = 0x000D4D34'2681A680;
static_assert((kSurfaceBoundState & ~kAllState) == 0);

}  // namespace CORE
