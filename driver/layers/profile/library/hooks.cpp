#include "driver/layers/profile/library/hooks.h"

constinit ProfileHooks profileHooks;

void ProfileHooks::Clear() {
    for (auto& hook : device) hook = nullptr;
    for (auto& hook : dxgi) hook = nullptr;
    for (auto& hook : coreLayer) hook = nullptr;
}

LibraryHook ProfileHooks::OfRelocation(uint32_t interfaceVersion) const {
    constexpr uint32_t kFirst = DeviceSlot::RelocateDeviceFuncs;
    switch (DeviceFunctionCount(interfaceVersion)) {
        case DeviceFunctionCount(kInterface20):
            return device[kFirst];
        case DeviceFunctionCount(kInterface22):
            return device[kFirst + 1];
        case DeviceFunctionCount(kInterface23):
            return device[kFirst + 2];
        default:
            return device[kFirst + 3];
    }
}

LibraryHook ProfileHooks::OfDxgiFunction(uint32_t slot, uint32_t interfaceVersion) const {
    // Offering resources has two forms. The reserved slots and the change of the display mode are never asked about.
    constexpr std::array<uint8_t, kDxgiFunctionCount> kPlaces = {0,  1,  2,  3,  4,  5,  6,  7,  8,  10, 11,
                                                                 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 12};
    constexpr uint32_t kOfferSlot = 9, kOlderOffer = 9;
    return dxgi[slot == kOfferSlot && interfaceVersion < kInterface22 ? kOlderOffer : kPlaces[slot]];
}
