// What is bound, as the calls say that have come by. Whoever keeps them can answer a driver that wants state again.
#pragma once

#include "ddi/kept_calls.h"
#include "driver/layers/base/forwarding.h"
#include "driver/layers/base/layer_device.h"

#include <bitset>

class BoundState {
public:
    // For whoever makes a call, just before: the driver may ask while it answers. Calls that bind nothing cost nothing.
    template <uint32_t slot, class... Arguments>
    void Keep(Arguments... arguments) {
        if constexpr (BindingOf(slot) != Binding::None) At(SlotNumber<slot>()).Keep(arguments...);
        if constexpr (OtherSetter(slot) != slot) hasInstances_[PlainSetter(slot)] = slot != PlainSetter(slot);
    }

    // Makes the calls again that bind what a state callback asks for.
    template <uint32_t slot>
    void Send(const D3D11DDI_DEVICEFUNCS& functions, D3D10DDI_HDEVICE hDevice, UINT start = 0,
              UINT count = kAllSlots) const {
        if constexpr (BindingOf(slot) == Binding::Range)
            At(SlotNumber<slot>()).Repeat(CallOf<slot>(functions, hDevice), start, count);
        else if (OtherSetter(slot) != slot && hasInstances_[slot])
            At(SlotNumber<OtherSetter(slot)>()).RepeatAll(CallOf<OtherSetter(slot)>(functions, hDevice));
        else
            At(SlotNumber<slot>()).RepeatAll(CallOf<slot>(functions, hDevice));
    }

#define DEVICE_FUNCTION(slot, name, ...)                       \
    const auto& At(SlotNumber<slot>) const { return name##_; } \
    auto& At(SlotNumber<slot>) { return name##_; }
#include "ddi/device_functions.def"

private:
    // Of the two functions that set a stage's shader, the one that the driver asks for.
    static constexpr uint32_t PlainSetter(uint32_t slot) {
        return std::ranges::count(kStateCallbacks, slot, &StateCallbackInfo::slot) ? slot : OtherSetter(slot);
    }

    template <uint32_t slot>
    static auto CallOf(const D3D11DDI_DEVICEFUNCS& functions, D3D10DDI_HDEVICE hDevice) {
        return [&functions, hDevice](auto... arguments) {
            (functions.*DeviceFunction<slot>::kEntry)(hDevice, arguments...);
        };
    }

#define DEVICE_FUNCTION(slot, name, ...) \
    [[no_unique_address]] KeptOf<slot, decltype(D3D11DDI_DEVICEFUNCS::pfn##name)>::Type name##_;
#include "ddi/device_functions.def"
    std::bitset<kDeviceFunctionCount> hasInstances_;  // by the plain setter
};
