#include "driver/layers/profile/profile_device.h"

#include "driver/core/core_interface.h"
#include "driver/layers/base/queue_thread.h"
#include "driver/layers/profile/library/device_part.h"
#include "driver/layers/profile/library/hooks.h"
#include "driver/layers/profile/wrappers/held_copies.h"
#include "kernel_driver/adapter_fields.h"

const ShaderValues& ShaderValuesOf(D3D10DDI_HDEVICE hDevice) {
    return ProfileDeviceOf(hDevice).shaderValues;
}

void ProfileDevice::Open(Adapter& adapter) {
    nextBytes = {next.pfnCalcPrivateResourceSize(hDevice, nullptr),
                 next.pfnCalcPrivateShaderResourceViewSize(hDevice, nullptr),
                 next.pfnCalcPrivateRenderTargetViewSize(hDevice, nullptr),
                 next.pfnCalcPrivateShaderSize(hDevice, nullptr, nullptr),
                 next.pfnCalcPrivateBlendStateSize(hDevice, nullptr),
                 next.pfnCalcPrivateRasterizerStateSize(hDevice, nullptr),
                 next.pfnCalcPrivateQuerySize(hDevice, nullptr)};
    core = CoreServicesOf(adapter.info.RenderCoreFamily());
    if (profile.Has(Feature::TrimSimulation)) trims.emplace(hDevice, nextDxgi);
    if (adapter.libraryProfile) JoinLibrary(*this, adapter);
    if (ForEffects::IsWanted(profile)) effects = std::make_unique<DeviceEffects>(*this, adapter);
}

void ProfileDevice::Close() {
    const LibraryHook hook = profileHooks.OfDeviceFunction(PlaceOf(&D3D11DDI_DEVICEFUNCS::pfnDestroyDevice));
    if (hook && profile.Has(Feature::ProfileLibrary)) hook(hDevice);
    trims.reset();
    EndReleased();
    copies.areOver = true;
    if (effects) effects->Close();
}

void ProfileDevice::EndReleased() {
    EndReleasedTextures(*this);
    if (effects) effects->EndReleasedQueries();
}

bool ProfileDevice::HearOf(HRESULT hr) const {
    postfx::OwnErrors* const own = effects && isQueueThread ? effects->ErrorsOfRun() : postfx::OwnErrors::OfThread();
    if (own && own->Keep(hr)) return false;
    const LibraryHook hook = profileHooks.coreLayer[0];
    if (hook && profile.Has(Feature::ProfileLibrary)) hook(hDevice.pDrvPrivate, hr);
    return true;
}

// A lost device isn't kept from anybody.
void ProfileDevice::Report(HRESULT hr) const {
    if (hr != D3DDDIERR_DEVICEREMOVED && HearOf(hr)) runtime.coreLayer.pfnSetErrorCb(hRTCoreLayer, hr);
}

void ProfileDevice::HearOfMove(D3D11DDI_DEVICEFUNCS* newPlace) {
    if (!profile.Has(Feature::ProfileLibrary)) return;
    if (const LibraryHook hook = profileHooks.OfRelocation(interfaceVersion)) hook(hDevice, newPlace);
}

void ProfileDevice::HearOfSubObject(UINT id) {
    constexpr UINT kVideoFunctions = 2;
    if (effects && id == kVideoFunctions) effects->ExpectVideos();
}

// --- predicates ----------------------------------------------------------------------------------------------------

PredicateOff::PredicateOff(const ProfileDevice& device) : device_(device) {
    device.next.pfnSetPredication(device.hDevice, {}, FALSE);
}

PredicateOff::~PredicateOff() {
    const auto& [query, value] = device_.predicate;
    if (query.pDrvPrivate) device_.next.pfnSetPredication(device_.hDevice, query, value);
}
