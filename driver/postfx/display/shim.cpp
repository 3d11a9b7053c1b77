#include "driver/postfx/display/shim.h"

#include "driver/adapter/companion_libraries.h"
#include "driver/common/exceptions.h"
#include "driver/postfx/display/display_settings.h"
#include "driver/postfx/display/replacing_effect.h"

namespace postfx {

// --- the library ---------------------------------------------------------------------------------------------------

Shim::Shim(platform::Module library, platform::RegistryKey settings)
    : library_(std::move(library)), settings_(std::move(settings)) {
#define SHIM_FUNCTION(name, result, arguments)                                                \
    functions_.pfn##name = library_.Find<decltype(functions_.pfn##name)>("DPPShimDLL" #name); \
    areComplete_ = areComplete_ && functions_.pfn##name;
    SHIM_FUNCTIONS(SHIM_FUNCTION);
#undef SHIM_FUNCTION
}

std::shared_ptr<Shim> Shim::Find(const AdapterInfo& info) {
    auto settings = DisplayKeyForProcess();
    if (!settings) return nullptr;
    const std::shared_ptr<Shim> shim(new Shim(LoadCompanion(info, kDisplayShimLibrary), *std::move(settings)));
    const auto check = shim->functions_.pfnCheckPluginDLL;
    bool isMeant = false;
    Try([&] { isMeant = check && check() >= 0; });
    return isMeant ? shim : nullptr;
}

bool Shim::Begin() {
    if (!areComplete_) return false;
    if (functions_.pfnInitialize() >= 0) return true;
    functions_.pfnUnInitialize();
    return false;
}

Shim::User::User(std::shared_ptr<Shim> shim)
    : shim_(std::move(shim)),
      isReady_(shim_->users_.Join([&] { return shim_->Begin(); }, [] { return true; }, [] {})) {}

Shim::User::~User() {
    if (isReady_) shim_->users_.Leave([&] { Try(shim_->functions_.pfnUnInitialize); });
}

// --- a device's effect ---------------------------------------------------------------------------------------------

namespace {

struct ShimSettings {
    bool isEnabled = false;
    uint32_t isPaused = 0;
};

ShimSettings ReadShimSettings(const platform::RegistryKey& key, const ShimSettings& before) {
    if (ReadNumber(key, "EnabledDPP").value_or(0) == 0) return {false, before.isPaused};
    return {true, ReadNumber(key, "DisableDPPTemporarily").value_or(0)};
}

struct ShimmedSurface : ReplacedSurface {
    using ReplacedSurface::ReplacedSurface;

    ShimSurface seen{};
};

class ShimEffect : public ReplacingEffect<ShimmedSurface> {
public:
    ShimEffect(Device& device, const Runtime& runtime, std::shared_ptr<Shim> shim)
        : ReplacingEffect(device, runtime.interfaceVersion),
          user_(std::move(shim)),
          settings_(user_.Settings(), ReadShimSettings) {
        ofLibrary_.functions = &device.functions;
        ofLibrary_.dxgiFunctions = &device.dxgiFunctions;
        ofLibrary_.callbacks = &runtime.callbacks;
        ofLibrary_.hDevice = device.hDevice;
        ofLibrary_.version = kShimVersion;
        ofLibrary_.hasInterface25 = runtime.interfaceVersion >= kInterface25;
    }
    ~ShimEffect() override {
        if (user_.IsReady()) Try([&] { user_.Functions().pfnDestroyIntermediateResources(&ofLibrary_); });
    }

    bool IsReady() const { return user_.IsReady(); }

    D3D10DDI_HRESOURCE Run(const Showing& showing) override;
    bool ReplacesSurfaces() const override { return !IsOff() && settings_.Get().isEnabled; }
    void ChangeDisplayMode() override;
    void NoteBindings() override;

private:
    bool Make(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface, ShimmedSurface& shimmed) override;
    void NoteSettings();

    ShimDevice ofLibrary_{};
    const Shim::User user_;
    const WatchedSettings<ShimSettings> settings_;
};

bool ShimEffect::Make(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface, ShimmedSurface& shimmed) {
    if (creation.MiscFlags & kResourceMiscCrossAdapter) return false;
    MakeResult(creation, surface, creation.Format, D3D10_DDI_BIND_SHADER_RESOURCE | D3D11_DDI_BIND_UNORDERED_ACCESS,
               shimmed);
    const D3D10DDIRESOURCE_TYPE dimension = D3D10DDIRESOURCE_TEXTURE2D;
    shimmed.seen = {surface,
                    shimmed.picture,
                    shimmed.result,
                    shimmed.ofResult.Create(D3D11DDIARG_CREATESHADERRESOURCEVIEW{
                        shimmed.result, creation.Format, dimension, {.Tex2D = {.MipLevels = 1, .ArraySize = 1}}}),
                    shimmed.ofResult.Create(D3D11DDIARG_CREATEUNORDEREDACCESSVIEW{
                        shimmed.result, creation.Format, dimension, {.Tex2D = {.ArraySize = 1}}}),
                    creation.Format,
                    (creation.MiscFlags & kProtectedContents) != 0,
                    creation.pPrimaryDesc->VidPnSourceId};
    return true;
}

void ShimEffect::NoteSettings() {
    const ShimSettings settings = settings_.Get();
    ofLibrary_.hasFailed = IsOff();
    ofLibrary_.isEnabled = settings.isEnabled && !IsOff();
    ofLibrary_.isPaused = settings.isPaused;
}

D3D10DDI_HRESOURCE ShimEffect::Run(const Showing& showing) {
    NoteSettings();
    ofLibrary_.shown = showing.surface;
    const ShimmedSurface* const shimmed = Find(showing.surface);
    const bool isOn = ofLibrary_.isEnabled && ofLibrary_.isReady && !ofLibrary_.isPaused;
    if (!isOn || !showing.isFlip || !shimmed) return showing.surface;

    ofLibrary_.constantBuffers.count = ofLibrary_.resources.count = 0;
    ofLibrary_.accessed.count = ofLibrary_.samplers.count = 0;
    ofLibrary_.surfaces = &shimmed->seen;
    ofLibrary_.surfaceCount = 1;
    ofLibrary_.version = kShimVersion;
    ofLibrary_.lastError = S_OK;
    ofLibrary_.isWorking = true;
    OwnErrors errors(&ofLibrary_.lastError);
    ShimPresent present{&ofLibrary_, shimmed->seen.format, shimmed->seen.isProtected, shimmed->seen.displaySource};
    const bool isDone = user_.Functions().pfnPresentNotification(&present) == 0;
    ofLibrary_.isWorking = false;
    ofLibrary_.surfaceCount = 0;
    if (errors.HaveCome()) TurnOff();

    device_.CsSetShader.NoteAll();
    device_.CsSetShaderResources.NoteAll();
    device_.CsSetUnorderedAccessViews.NoteAll();
    device_.CsSetSamplers.NoteAll();
    device_.CsSetConstantBuffers.NoteAll();
    return isDone && !IsOff() ? shimmed->result : showing.surface;
}

void ShimEffect::ChangeDisplayMode() {
    NoteSettings();
    OwnErrors errors(&ofLibrary_.lastError);
    ofLibrary_.isReady = false;
    Try([&] {
        user_.Functions().pfnDestroyIntermediateResources(&ofLibrary_);
        ShimCreation creation{&ofLibrary_};
        ofLibrary_.isReady = user_.Functions().pfnCreateNotification(&creation) == 0;
    });
    if (!ofLibrary_.isReady || errors.HaveCome()) TurnOff();
}

void ShimEffect::NoteBindings() {
    if (!ofLibrary_.isWorking) return;
    const auto note = [](const auto& call, const auto& bindings, auto... numbers) {
        const auto count = std::min<UINT>(bindings.count, bindings.handles.size());
        call.Note(0, count, bindings.handles.data(), numbers...);
    };
    note(device_.CsSetShaderResources, ofLibrary_.resources);
    note(device_.CsSetUnorderedAccessViews, ofLibrary_.accessed, nullptr);
    note(device_.CsSetSamplers, ofLibrary_.samplers);
    note(device_.CsSetConstantBuffers, ofLibrary_.constantBuffers, nullptr, nullptr);
    device_.CsSetShader.Note(ofLibrary_.shader);
}

}  // namespace

std::unique_ptr<Effect> Shim::MakeEffect(Device& device, const Runtime& runtime) {
    auto effect = std::make_unique<ShimEffect>(device, runtime, shared_from_this());
    return effect->IsReady() ? std::move(effect) : nullptr;
}

}  // namespace postfx
