// Clears and stencil tests that some applications want a little different.
#pragma once

#include "driver/common/made_objects.h"
#include "driver/layers/profile/wrappers/held_copies.h"
#include "driver/layers/profile/wrappers/library.h"
#include "driver/postfx/device.h"

#include <algorithm>
#include <array>
#include <span>

// --- colours -------------------------------------------------------------------------------------------------------

// A target with 8 bits a channel rounds 0.5 up. These games compare the result with what is drawn.
struct ClearsBelowHalf : TakesOver {
    static bool IsWanted(const Profile& profile) { return profile.Is(App::FarCry3, App::FarCry4); }
    static void Call(const auto& next, D3D10DDI_HRENDERTARGETVIEW hView, const FLOAT* color) {
        static constexpr auto kBelowHalf = [] {
            std::array<FLOAT, 4> channels;
            channels.fill(std::bit_cast<FLOAT>(0x3EFFFFFF));
            return channels;
        }();
        const bool isHalf = color && std::ranges::all_of(std::span(color, 4), [](FLOAT each) { return each == 0.5f; });
        next(hView, isHalf ? kBelowHalf.data() : color);
    }
};

template <>
struct StepsOf<&Slots::pfnClearRenderTargetView> {
    using All = Steps<AsksLibrary, ClearsBelowHalf, MakesHeldCopy>;
};

// --- stencil -------------------------------------------------------------------------------------------------------

// Mutant Year Zero tests stencil against what it has just cleared, over and over. It gets a value of its own for what
// is cleared, and no test where it compares with that one: each state with a stencil test has a twin without.
struct ForMutantYearZero {
    static constexpr UINT8 kCleared = 128;
    static bool IsWanted(const Profile& profile) { return profile.Is(App::MutantYearZero); }
};

struct ClearsStencilToItsValue : ForMutantYearZero, TakesOver {
    static void Call(const auto& next, D3D10DDI_HDEPTHSTENCILVIEW hView, UINT flags, FLOAT depth, UINT8 stencil) {
        const bool isStencilAlone = flags == D3D10_DDI_CLEAR_STENCIL;
        next(hView, flags, depth, isStencilAlone && stencil == 0 ? kCleared : stencil);
    }
};

// Begins the memory of a state. The next layer's parts come behind it.
struct TwinState {
    uint32_t twinAt;  // in the next layer's parts; 0 for states that test no stencil
    D3D10_DDI_DEPTH_STENCIL_DESC untested;

    static D3D10DDI_HDEPTHSTENCILSTATE First(D3D10DDI_HDEPTHSTENCILSTATE hState) {
        return {hState.pDrvPrivate ? Of(hState) + 1 : nullptr};
    }
    static D3D10DDI_HDEPTHSTENCILSTATE Twin(D3D10DDI_HDEPTHSTENCILSTATE hState) {
        const TwinState* const state = hState.pDrvPrivate ? Of(hState) : nullptr;
        return {state && state->twinAt ? static_cast<std::byte*>(First(hState).pDrvPrivate) + state->twinAt : nullptr};
    }
    static TwinState* Of(D3D10DDI_HDEPTHSTENCILSTATE hState) { return static_cast<TwinState*>(hState.pDrvPrivate); }
};

struct MakesRoomForTwin : ForMutantYearZero {
    static SIZE_T Call(const auto& next, const D3D10_DDI_DEPTH_STENCIL_DESC* description) {
        return sizeof(TwinState) + 2 * next(description);
    }
};

// The twin comes when it is first bound: whoever creates the state couldn't destroy it if there were no memory for
// both.
struct LeavesRoomForTwin : ForMutantYearZero, TakesOver {
    static void Call(const auto& next, const D3D10_DDI_DEPTH_STENCIL_DESC* description,
                     D3D10DDI_HDEPTHSTENCILSTATE hState, RuntimeHandle hRTState) {
        const ProfileDevice& device = next.device;
        if (hState.pDrvPrivate) *TwinState::Of(hState) = {};
        next(description, TwinState::First(hState), hRTState);
        if (!description || !description->StencilEnable || !hState.pDrvPrivate) return;
        TwinState& state = *TwinState::Of(hState);
        state.twinAt = device.next.pfnCalcPrivateDepthStencilStateSize(device.hDevice, description);
        state.untested = *description;
        state.untested.StencilEnable = FALSE;
        *static_cast<void**>(TwinState::Twin(hState).pDrvPrivate) = nullptr;
    }
};

struct BindsTwin : ForMutantYearZero, TakesOver {
    static void Call(const auto& next, D3D10DDI_HDEPTHSTENCILSTATE hState, UINT stencilRef) {
        const D3D10DDI_HDEPTHSTENCILSTATE twin = TwinState::Twin(hState);
        if (stencilRef != kCleared || !twin.pDrvPrivate) return next(TwinState::First(hState), stencilRef);
        const ProfileDevice& device = next.device;
        if (!IsMade(twin)) {
            postfx::OwnErrors errors;  // the state itself serves as well
            device.next.pfnCreateDepthStencilState(device.hDevice, &TwinState::Of(hState)->untested, twin, nullptr);
        }
        next(IsMade(twin) ? twin : TwinState::First(hState), stencilRef);
    }
};

struct DestroysTwin : ForMutantYearZero {
    static void Call(const auto& next, D3D10DDI_HDEPTHSTENCILSTATE hState) {
        if (const auto twin = TwinState::Twin(hState); IsMade(twin)) next(twin);
        next(TwinState::First(hState));
    }
};

template <>
struct StepsOf<&Slots::pfnClearDepthStencilView> {
    using All = Steps<AsksLibrary, ClearsStencilToItsValue>;
};
template <>
struct StepsOf<&Slots::pfnCalcPrivateDepthStencilStateSize> {
    using All = Steps<AddsRoomForLibrary, MakesRoomForTwin>;
};
template <>
struct StepsOf<&Slots::pfnCreateDepthStencilState> {
    using All = Steps<AsksLibrary, LeavesRoomForTwin>;
};
template <>
struct StepsOf<&Slots::pfnSetDepthStencilState> {
    using All = Steps<AsksLibrary, BindsTwin>;
};
template <>
struct StepsOf<&Slots::pfnDestroyDepthStencilState> {
    using All = Steps<TellsLibrary, DestroysTwin>;
};
