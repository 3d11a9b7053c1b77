#include "driver/layers/profile/profile_device.h"

#include "driver/core/core_interface.h"
#include "driver/layers/profile/library/device_part.h"
#include "driver/layers/profile/library/hooks.h"
#include "kernel_driver/adapter_fields.h"

void ProfileDevice::Open(Adapter& adapter) {
    nextBytes = {next.pfnCalcPrivateResourceSize(hDevice, nullptr),
                 next.pfnCalcPrivateShaderResourceViewSize(hDevice, nullptr),
                 next.pfnCalcPrivateRenderTargetViewSize(hDevice, nullptr),
                 next.pfnCalcPrivateShaderSize(hDevice, nullptr, nullptr)};
    mayShareShader = CoreServicesOf(adapter.info.RenderCoreFamily()).mayShareShader;
    if (profile.Has(Feature::TrimSimulation)) trims.emplace(hDevice, nextDxgi);
    if (adapter.libraryProfile) JoinLibrary(*this, adapter);
}

void ProfileDevice::Close() {
    trims.reset();
    if (!profile.Has(Feature::ProfileLibrary)) return;
    if (const LibraryHook hook = profileHooks.OfDeviceFunction(PlaceOf(&D3D11DDI_DEVICEFUNCS::pfnDestroyDevice)))
        hook(hDevice);
}

void ProfileDevice::HearOf(HRESULT hr) {
    if (!profile.Has(Feature::ProfileLibrary)) return;
    if (const LibraryHook hook = profileHooks.coreLayer[0]) hook(hDevice.pDrvPrivate, hr);
}

void ProfileDevice::HearOfMove(D3D11DDI_DEVICEFUNCS* newPlace) {
    if (!profile.Has(Feature::ProfileLibrary)) return;
    if (const LibraryHook hook = profileHooks.OfRelocation(interfaceVersion)) hook(hDevice, newPlace);
}
