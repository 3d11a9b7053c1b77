#include "driver/layers/profile/profile_device.h"

#include "driver/layers/profile/library/hooks.h"

void ProfileDevice::Open(Adapter&) {
    nextBytes = {next.pfnCalcPrivateResourceSize(hDevice, nullptr),
                 next.pfnCalcPrivateShaderResourceViewSize(hDevice, nullptr),
                 next.pfnCalcPrivateRenderTargetViewSize(hDevice, nullptr),
                 next.pfnCalcPrivateShaderSize(hDevice, nullptr, nullptr)};
    if (profile.Has(Feature::TrimSimulation)) trims.emplace(hDevice, nextDxgi);
}

void ProfileDevice::Close() {
    trims.reset();
    if (!profile.Has(Feature::ProfileLibrary)) return;
    if (const LibraryHook hook = profileLibrary.OfDeviceFunction(PlaceOf(&D3D11DDI_DEVICEFUNCS::pfnDestroyDevice)))
        hook(hDevice);
}

void ProfileDevice::HearOf(HRESULT hr) {
    if (!profile.Has(Feature::ProfileLibrary)) return;
    if (const LibraryHook hook = profileLibrary.coreLayerHooks[0]) hook(hDevice.pDrvPrivate, hr);
}
