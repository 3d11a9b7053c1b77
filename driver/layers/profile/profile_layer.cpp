// The profile layer knows the application: it adds the steps that a title, an effect or the profile library wants to
// the calls between the runtime and the driver. Nearly every process has it, so a call that nobody wants anything of
// passes for free: the runtime gets the next layer's own function.
#include "ddi/kept_calls.h"
#include "driver/applications/identity.h"
#include "driver/applications/stencil_shaders.h"
#include "driver/layers/base/layer.h"
#include "driver/layers/profile/features.h"
#include "driver/layers/profile/library/device_part.h"
#include "driver/layers/profile/library/library_profile.h"
#include "driver/layers/profile/library/stage_program.h"
#include "driver/layers/profile/wrappers/all_steps.h"
#include "driver/postfx/display/display_processing.h"
#include "kernel_driver/adapter_fields.h"

namespace {

struct ProfileLayer {
    using Device = ProfileDevice;
    static constexpr auto kWord = &LayerWords::profile;
    static constexpr Layer kPlace = Layer::Profile;

    static SIZE_T Bytes(const Adapter& adapter) { return kBytesOf<Device> + LibraryBytes(adapter); }
    static D3D11DDI_DEVICEFUNCS Functions(const Device& device);
    static DXGI_DDI_BASE_FUNCTIONS DxgiFunctions(const Device& device);
    static RuntimeCallbacks Callbacks(const Device& device);
};

// The core never calls back without a device.
struct ToRuntime : PassesArguments {
    using PassesArguments::Translated;
    static RuntimeHandle Translated(RuntimeHandle hCoreLayer) {
        return ProfileDeviceOfCoreLayer(hCoreLayer).hRTCoreLayer;
    }
    static const D3D11DDI_CORELAYER_DEVICECALLBACKS* TableFor(RuntimeHandle hCoreLayer) {
        return &ProfileDeviceOfCoreLayer(hCoreLayer).runtime.coreLayer;
    }
};

// Where the layer adds nothing, it leaves the entry to the next one. Some calls always pass the layer.
template <class Way, auto entry, class Table>
void Choose(Table& table, const Profile& profile, bool alwaysPasses = kAlwaysPasses<entry>) {
    if (IsAnyWanted(typename StepsOf<entry>::All(), profile))
        table.*entry = Stepped<entry>::Call;
    else if (alwaysPasses)
        table.*entry = Passed<Way, entry>::Call;
}

constexpr bool BindsState(uint32_t slot) {
    return BindingOf(slot) != Binding::None;
}

D3D11DDI_DEVICEFUNCS ProfileLayer::Functions(const Device& device) {
    D3D11DDI_DEVICEFUNCS functions{};
    // The next layer exchanges what binds state between draws: nobody may keep its function of the moment.
#define DEVICE_FUNCTION(slot, name, ...)                                             \
    Choose<ToNextDevice<ProfileLayer>, &Slots::pfn##name>(functions, device.profile, \
                                                          kAlwaysPasses<&Slots::pfn##name> || BindsState(slot));
#include "ddi/device_functions.def"
    // The next layer's are the same as well.
    functions.pfnResourceConvert = functions.pfnResourceCopy;
    functions.pfnResourceConvertRegion = functions.pfnResourceCopyRegion;
    return functions;
}

DXGI_DDI_BASE_FUNCTIONS ProfileLayer::DxgiFunctions(const Device& device) {
    DXGI_DDI_BASE_FUNCTIONS functions{};
#define DXGI_FUNCTION(slot, name, recorded, loss, record) \
    if constexpr (!std::is_void_v<record>)                \
        Choose<ToNextDxgi<ProfileLayer>, &DxgiSlots::pfn##name>(functions, device.profile);
    DXGI_FUNCTIONS(DXGI_FUNCTION)
#undef DXGI_FUNCTION
    return functions;
}

// All lead through the layer, which is what the next one knows as the runtime.
RuntimeCallbacks ProfileLayer::Callbacks(const Device& device) {
    RuntimeCallbacks callbacks;
#define CALLBACK(index, name, ...)         \
    if constexpr (index > 0 && index < 42) \
        Choose<ToRuntime, &CallbackSlots::pfn##name##Cb>(callbacks.coreLayer, device.profile, true);
    CORELAYER_CALLBACKS(CALLBACK, CALLBACK, CALLBACK)
#undef CALLBACK
    if (FromLibrary::IsWanted(device.profile)) TakeSessionCallbacks(callbacks.coreLayer);
    return callbacks;
}

}  // namespace

void InstallProfileLayer(Adapter& adapter, D3D10_2DDI_ADAPTERFUNCS& functions) {
    adapter.libraryProfile = FindLibraryProfile(adapter.info);
    adapter.stageSettings = FindStageSettings(adapter.libraryProfile.get(), ApplicationName());
    adapter.displayProcessing = postfx::FindDisplayProcessing(adapter.info);
    adapter.profile = ProfileFor(adapter);
    if (adapter.profile == Profile()) return;
    if (FindStencilShaders(adapter.info, ApplicationName())) {
        adapter.info.Set(adapter_info::kOptimisesStencil);
        adapter.info.Set(adapter_info::kChoosesStencilShaders);
    }
    InstallLayer<ProfileLayer>(functions);
}
