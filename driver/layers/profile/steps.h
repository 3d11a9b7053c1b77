// What the profile layer does at a call: steps around the rest of it. A step gets that rest as `next`, and decides
// whether, how often and with what to call it:
//
//     struct ClearsBelowHalf : TakesOver {
//         static bool IsWanted(const Profile& profile) { return profile.Is(App::FarCry3, App::FarCry4); }
//         static void Call(const auto& next, D3D10DDI_HRENDERTARGETVIEW hView, const FLOAT* color) {
//             next(hView, IsHalf(color) ? kJustBelowHalf.data() : color);
//         }
//     };
//     template <> struct StepsOf<&Slots::pfnClearRenderTargetView> {
//         using All = Steps<AsksLibrary, ClearsBelowHalf>;  // from the outside in
//     };
//
// They stand in wrappers/, by subject. All three tables between the runtime and a driver have them: device functions,
// DXGI's functions, and the core layer's callbacks.
#pragma once

#include "driver/layers/profile/library/hooks.h"
#include "driver/layers/profile/profile_device.h"

#include <optional>
#include <type_traits>

using Slots = D3D11DDI_DEVICEFUNCS;
using DxgiSlots = DXGI_DDI_BASE_FUNCTIONS;
using CallbackSlots = D3D11DDI_CORELAYER_DEVICECALLBACKS;

template <class... Each>
struct Steps {};

// What a step is derived from if it makes the call itself, in its own way. The profile library only watches beside it.
struct TakesOver {};

// Of an entry of a table. wrappers/all_steps.h has those of entries that no other file names.
template <auto entry>
struct StepsOf;

template <class... Each>
bool IsAnyWanted(Steps<Each...>, const Profile& profile) {
    return (Each::IsWanted(profile) || ...);
}

// --- calls ---------------------------------------------------------------------------------------------------------

// Of an entry: what the steps see of its call, and how the neighbour and the profile library get it.
template <auto entry, class = decltype(entry)>
struct CallOf;

template <auto entry, class Result, class... Arguments>
struct CallOf<entry, Result (DDI_CALL* Slots::*)(D3D10DDI_HDEVICE, Arguments...)> {
    using Table = Slots;
    using Form = Result(Arguments...);
    using Answer = Result;

    static Result Next(const ProfileDevice& device, Arguments... arguments) {
        return (device.next.*entry)(device.hDevice, arguments...);
    }
    static LibraryHook Hook(const ProfileDevice&) { return profileHooks.OfDeviceFunction(PlaceOf(entry)); }
    static uint32_t Ask(const ProfileDevice& device, LibraryHook hook, auto... arguments) {
        return hook(device.hDevice, arguments...);
    }
};

template <auto entry, class Record>
struct CallOf<entry, HRESULT (DDI_CALL* DxgiSlots::*)(Record*)> {
    using Table = DxgiSlots;
    using Form = HRESULT(Record*);
    using Answer = HRESULT;

    static HRESULT Next(const ProfileDevice& device, Record* record) { return (device.nextDxgi.*entry)(record); }
    static LibraryHook Hook(const ProfileDevice& device) {
        return profileHooks.OfDxgiFunction(PlaceOf(entry), device.interfaceVersion);
    }
    static uint32_t Ask(const ProfileDevice&, LibraryHook hook, Record* record) { return hook(record); }
};

template <auto entry, class Result, class... Arguments>
struct CallOf<entry, Result (DDI_CALL* CallbackSlots::*)(RuntimeHandle, Arguments...)> {
    using Table = CallbackSlots;
    using Form = Result(Arguments...);
    using Answer = Result;

    static Result Next(const ProfileDevice& device, Arguments... arguments) {
        return (device.runtime.coreLayer.*entry)(device.hRTCoreLayer, arguments...);
    }
    static LibraryHook Hook(const ProfileDevice&) { return profileHooks.coreLayer[PlaceOf(entry)]; }
    static uint32_t Ask(const ProfileDevice& device, LibraryHook hook, Arguments... arguments) {
        return hook(device.hDevice.pDrvPrivate, arguments...);  // from there the library finds its part
    }
};

// What is left of a call.
template <auto entry, class Behind = typename StepsOf<entry>::All, class Form = typename CallOf<entry>::Form>
struct Rest;
template <auto entry, class... Behind, class Result, class... Arguments>
struct Rest<entry, Steps<Behind...>, Result(Arguments...)> {
    using Call = CallOf<entry>;

    ProfileDevice& device;
    std::optional<uint32_t> answer{};  // of the library, if it took the call over

    // All steps of a call are one function.
    [[gnu::always_inline]] Result operator()(Arguments... arguments) const {
        return Go(Steps<Behind...>(), arguments...);
    }

    bool IsTakenOver() const {
        return ((std::is_base_of_v<::TakesOver, Behind> && Behind::IsWanted(device.profile)) || ...);
    }

private:
    Result Go(Steps<>, Arguments... arguments) const {
        return answer ? static_cast<Result>(*answer) : Call::Next(device, arguments...);
    }
    template <class First, class... Others>
    [[gnu::always_inline]] Result Go(Steps<First, Others...>, Arguments... arguments) const {
        const Rest<entry, Steps<Others...>> next{device, answer};
        return First::IsWanted(device.profile) ? First::Call(next, arguments...) : next(arguments...);
    }
};

// --- entries of a table --------------------------------------------------------------------------------------------

template <auto entry, class = decltype(entry)>
struct Stepped;
template <auto entry, class Result, class... Arguments>
struct Stepped<entry, Result (DDI_CALL* Slots::*)(D3D10DDI_HDEVICE, Arguments...)> {
    static Result DDI_CALL Call(D3D10DDI_HDEVICE hDevice, Arguments... arguments) {
        return Rest<entry>{ProfileDeviceOf(hDevice)}(arguments...);
    }
};
template <auto entry, class Record>
struct Stepped<entry, HRESULT (DDI_CALL* DxgiSlots::*)(Record*)> {
    static HRESULT DDI_CALL Call(Record* record) {
        return record ? Rest<entry>{ProfileDeviceOf(record->hDevice)}(record) : S_OK;  // null asks for nothing
    }
};
template <auto entry, class Result, class... Arguments>
struct Stepped<entry, Result (DDI_CALL* CallbackSlots::*)(RuntimeHandle, Arguments...)> {
    static Result DDI_CALL Call(RuntimeHandle hCoreLayer, Arguments... arguments) {
        return Rest<entry>{ProfileDeviceOfCoreLayer(hCoreLayer)}(arguments...);
    }
};
