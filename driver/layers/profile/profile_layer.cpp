// The profile layer knows the application: it adds the steps that a title, an effect or the profile library wants to
// the calls between the runtime and the driver. Nearly every process has it, so a call that nobody wants anything of
// passes for free: the runtime gets the next layer's own function.
#include "driver/layers/frame/layer.h"
#include "driver/layers/profile/applications/identity.h"
#include "driver/layers/profile/library/device_part.h"
#include "driver/layers/profile/library/library_profile.h"
#include "driver/layers/profile/wrappers/families.h"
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

// What the layer offers where it adds nothing: the next one's own function, or one that passes the call on, since the
// next layer may exchange it at any time.
enum class WithoutSteps : uint8_t { Kept, Passed };
constexpr WithoutSteps IdleFormOf(uint32_t slot) {
    constexpr uint8_t kPassed[] = {1,   2,   3,   4,   5,   13,  14,  15,  16,  21,  22,  23,  26,  27,  28,  29,  30,
                                   33,  34,  35,  40,  42,  43,  55,  56,  57,  58,  59,  60,  82,  83,  84,  85,  86,
                                   87,  88,  99,  100, 106, 107, 108, 109, 110, 111, 112, 113, 114, 115, 124, 125, 126,
                                   127, 128, 129, 130, 131, 132, 133, 134, 135, 141, 151, 166, 170, 171};
    return std::ranges::count(kPassed, slot) != 0 ? WithoutSteps::Passed : WithoutSteps::Kept;
}

// Where the layer adds nothing, some entries still lead through it. The others are left to the next layer.
template <class Way, auto entry, class Table>
void Choose(Table& table, const Profile& profile, WithoutSteps otherwise) {
    if (IsAnyWanted(typename StepsOf<entry>::All(), profile))
        table.*entry = Stepped<entry>::Call;
    else if (otherwise == WithoutSteps::Passed)
        table.*entry = Passed<Way, entry>::Call;
}

D3D11DDI_DEVICEFUNCS ProfileLayer::Functions(const Device& device) {
    D3D11DDI_DEVICEFUNCS functions{};
#define DEVICE_FUNCTION(slot, name, words, since, layer, loss, server, result, ...) \
    Choose<ToNextDevice<ProfileLayer>, &Slots::pfn##name>(functions, device.profile, IdleFormOf(slot));
#include "ddi/device_functions.def"
    // The next layer's are the same as well.
    functions.pfnResourceConvert = functions.pfnResourceCopy;
    functions.pfnResourceConvertRegion = functions.pfnResourceCopyRegion;
    return functions;
}

DXGI_DDI_BASE_FUNCTIONS ProfileLayer::DxgiFunctions(const Device& device) {
    DXGI_DDI_BASE_FUNCTIONS functions{};
#define DXGI_FUNCTION(slot, name, record, loss) \
    if constexpr (!std::is_void_v<record>)      \
        Choose<ToNextDxgi<ProfileLayer>, &DxgiSlots::pfn##name>(functions, device.profile, WithoutSteps::Kept);
    DXGI_FUNCTIONS(DXGI_FUNCTION)
#undef DXGI_FUNCTION
    return functions;
}

// All lead through the layer, which is what the next one knows as the runtime.
RuntimeCallbacks ProfileLayer::Callbacks(const Device& device) {
    RuntimeCallbacks callbacks;
#define CALLBACK(index, name, ...)         \
    if constexpr (index > 0 && index < 42) \
        Choose<ToRuntime, &CallbackSlots::pfn##name##Cb>(callbacks.coreLayer, device.profile, WithoutSteps::Passed);
    CORELAYER_CALLBACKS(CALLBACK, CALLBACK, CALLBACK)
#undef CALLBACK
    if (FromLibrary::IsWanted(device.profile)) TakeSessionCallbacks(callbacks.coreLayer);
    return callbacks;
}

}  // namespace

void InstallProfileLayer(Adapter& adapter, D3D10_2DDI_ADAPTERFUNCS& functions) {
    adapter.libraryProfile = FindLibraryProfile(adapter.info);
    adapter.stageSettings = FindStageSettings(adapter.libraryProfile.get(), ApplicationName());
    adapter.profile = ProfileFor(adapter);
    if (adapter.profile == Profile()) return;
    if (adapter.profile.Has(Feature::PlayerTool)) adapter.info.Set(adapter_info::kPacesPresents);
    InstallLayer<ProfileLayer>(functions);
}
