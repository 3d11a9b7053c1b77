// Shader-cache sessions. Their callbacks come with the runtime's handle of a session alone, from which the profile
// library's hooks couldn't tell the device: with a library, the next layer gets a handle of this layer's in its place.
#pragma once

#include "driver/layers/profile/wrappers/library.h"

// Behind the next layer's part of a session's memory.
struct LibrarySession {
    D3D10DDI_HDEVICE hDevice;
    RuntimeHandle hRTSession;
};

struct MakesRoomForSession : FromLibrary {
    static SIZE_T Call(const auto& next) { return next() + sizeof(LibrarySession); }
};

struct NamesSession : FromLibrary {
    static HRESULT Call(const auto& next, D3D11DDI_HSHADERCACHESESSION hSession, RuntimeHandle hRTSession) {
        const ProfileDevice& device = next.device;
        const SIZE_T nextBytes = device.next.pfnCalcPrivateShaderCacheSessionSize(device.hDevice);
        auto* const session =
            reinterpret_cast<LibrarySession*>(static_cast<std::byte*>(hSession.pDrvPrivate) + nextBytes);
        *session = {device.hDevice, hRTSession};
        const uint32_t answer = Ask(next, hSession, hRTSession);
        return IsDone(answer) ? static_cast<HRESULT>(answer) : next(hSession, session);
    }
};

template <>
struct StepsOf<&Slots::pfnCalcPrivateShaderCacheSessionSize> {
    using All = Steps<AddsRoomForLibrary, MakesRoomForSession>;
};
template <>
struct StepsOf<&Slots::pfnCreateShaderCacheSession> {
    using All = Steps<NamesSession>;
};

// --- callbacks -----------------------------------------------------------------------------------------------------

// Those with a result aren't taken over.
template <auto entry, class = decltype(entry)>
struct SessionCallback;
template <auto entry, class Result, class... Arguments>
struct SessionCallback<entry, Result (DDI_CALL* CallbackSlots::*)(RuntimeHandle, Arguments...)> {
    static Result DDI_CALL Call(RuntimeHandle handle, Arguments... arguments) {
        const auto& [hDevice, hRTSession] = *static_cast<const LibrarySession*>(handle);
        constexpr bool isOnlyTold = !std::is_void_v<Result>;
        const LibraryHook hook = profileHooks.coreLayer[PlaceOf(entry)];
        const uint32_t answer = hook ? hook(isOnlyTold ? handle : hRTSession, arguments...) : 0;
        if (!isOnlyTold && FromLibrary::IsDone(answer)) return static_cast<Result>(answer);
        return (ProfileDeviceOf(hDevice).runtime.coreLayer.*entry)(hRTSession, arguments...);
    }
};

inline void TakeSessionCallbacks(CallbackSlots& callbacks) {
    callbacks.pfnShaderCache42Cb = SessionCallback<&CallbackSlots::pfnShaderCache42Cb>::Call;
    callbacks.pfnShaderCache43Cb = SessionCallback<&CallbackSlots::pfnShaderCache43Cb>::Call;
    callbacks.pfnShaderCache44Cb = SessionCallback<&CallbackSlots::pfnShaderCache44Cb>::Call;
    callbacks.pfnShaderCache45Cb = SessionCallback<&CallbackSlots::pfnShaderCache45Cb>::Call;
}
