// The profile library's hooks, which come before everything else that the layer does at a call.
#pragma once

#include "driver/layers/profile/steps.h"

struct FromLibrary {
    static bool IsWanted(const Profile& profile) { return profile.Has(Feature::ProfileLibrary); }

    // What the library answers before the call is made; 0 where it has no hook.
    template <class Next>
    static uint32_t Ask(const Next& next, auto... arguments) {
        const LibraryHook hook = Next::Call::Hook(next.device);
        return hook ? Next::Call::Ask(next.device, hook, arguments...) : 0;
    }

    static bool IsDone(uint32_t answer) { return (answer & 0xFF) != 0; }
};

// It may make the call itself. The layer's other steps run even then.
struct AsksLibrary : FromLibrary {
    static auto Call(auto next, auto... arguments) {
        const uint32_t answer = Ask(next, arguments...);
        if (IsDone(answer) && !next.IsTakenOver()) next.answer = answer;
        return next(arguments...);
    }
};

// Its answer may end the call, and the layer's other steps with it.
struct LibraryMayEnd : FromLibrary {
    static void Call(const auto& next, auto... arguments) {
        if (!IsDone(Ask(next, arguments...))) next(arguments...);
    }
};

struct TellsLibrary : FromLibrary {
    static auto Call(const auto& next, auto... arguments) {
        Ask(next, arguments...);
        return next(arguments...);
    }
};

// The library wants room for itself in the memory of some objects.
struct AddsRoomForLibrary : FromLibrary {
    static SIZE_T Call(const auto& next, auto... arguments) {
        const SIZE_T bytes = next(arguments...);
        return bytes + BytesWanted(Ask(next, arguments..., bytes));
    }
};

// --- direct flips --------------------------------------------------------------------------------------------------

// The library may say no without taking the call over.
struct AsksLibraryOfDirectFlip : FromLibrary {
    static void Call(auto next, D3D10DDI_HRESOURCE one, D3D10DDI_HRESOURCE other, UINT flags, BOOL* isSupported) {
        *isSupported = TRUE;
        const uint32_t answer = Ask(next, one, other, flags, isSupported);
        if (IsDone(answer) || !*isSupported) next.answer = answer;
        next(one, other, flags, isSupported);
    }
};
