#include "driver/layers/profile/library/device_part.h"

#include "driver/layers/profile/library/flag_parameters.h"
#include "driver/layers/profile/library/hooks.h"
#include "driver/layers/profile/library/library_profile.h"
#include "driver/layers/profile/profile_device.h"

#include <cstring>

namespace {

constexpr SIZE_T kAlignment = 16;

// The same for all devices of an adapter, wherever their memory starts: the library may remember it.
SIZE_T DistanceOfLibrary(const ProfileDevice& device, Adapter& adapter) {
    const auto& nextLayer = adapter.layers[static_cast<size_t>(Layer::Profile)];
    const D3D10DDIARG_CALCPRIVATEDEVICESIZE size{device.creation.Interface, device.creation.Version,
                                                 device.creation.Flags};
    return RoundUp(nextLayer.pfnCalcPrivateDeviceSize({&adapter}, &size) + kBytesOf<ProfileDevice>, kAlignment);
}

// The library calls what lies below its hooks by itself.
D3D11DDIARG_CREATEDEVICE CreationBelow(ProfileDevice& device) {
    D3D11DDIARG_CREATEDEVICE creation = device.creation;
    creation.p11DeviceFuncs = &device.next;
    creation.DXGIBaseDDI.pDXGIDDIBaseFunctions = &device.nextDxgi;
    creation.p11UMCallbacks = &device.runtime.coreLayer;
    return creation;
}

// It writes its hooks in place. Those of callbacks it may keep to itself.
bool TakeHooks(const LibraryProfile& library, ProfileDeviceCreation creation) {
    const ProfileFunctions& functions = library.functions;
    const bool hasTaken = library.version == 1 && AskLibrary(functions.pfnInitFeature, &creation) == kProfileDone &&
                          AskLibrary(functions.pfnGetDeviceHooks, &profileHooks.device) == kProfileDone &&
                          AskLibrary(functions.pfnGetDxgiHooks, &profileHooks.dxgi) == kProfileDone;
    if (hasTaken) AskLibrary(functions.pfnGetCoreLayerHooks, &profileHooks.coreLayer);
    return hasTaken;
}

void TakeParameters(const LibraryProfile& library, ProfileDevice& device, AdapterInfo& info) {
    for (const auto& [shader, value] : FetchParameters(library, ProfileCategory::Shaders).records) {
        const auto lanes = static_cast<uint8_t>(value);
        const bool isWidth = lanes == 8 || lanes == 16 || lanes == 32;
        device.shaderValues.widths[shader] = isWidth ? lanes : 0;
    }
    FetchParameters(library, ProfileCategory::Unused);
    for (const auto category : {ProfileCategory::Workarounds, ProfileCategory::ApplicationWorkarounds})
        SetFlags(info, category, FetchParameters(library, category).records);
}

}  // namespace

SIZE_T LibraryBytes(const Adapter& adapter) {
    if (!adapter.libraryProfile) return 0;
    return kAlignment + sizeof(ProfileDeviceHeader) + adapter.libraryProfile->deviceBytes;
}

void JoinLibrary(ProfileDevice& device, Adapter& adapter) {
    const LibraryProfile& library = *adapter.libraryProfile;
    auto* const memory = static_cast<std::byte*>(device.hDevice.pDrvPrivate);
    const SIZE_T distance = DistanceOfLibrary(device, adapter);
    auto* const header =
        new (memory + distance) ProfileDeviceHeader{&device.next, &device.nextDxgi, &device.runtime.coreLayer, memory};
    std::memset(header + 1, 0, library.deviceBytes);

    const D3D11DDIARG_CREATEDEVICE creation = CreationBelow(device);
    const bool takesPart = library.offer.hasHooks && !profileHooks.areRefused;
    if (takesPart && !TakeHooks(library, {&adapter, distance + sizeof *header, &creation})) {
        profileHooks.areRefused = true;
        profileHooks.Clear();
    }
    TakeParameters(library, device, adapter.info);
}
