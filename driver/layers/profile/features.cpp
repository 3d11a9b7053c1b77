#include "driver/layers/profile/features.h"

#include "driver/adapter/adapter.h"
#include "driver/adapter/instrumentation.h"
#include "driver/applications/identity.h"
#include "driver/applications/stencil_shaders.h"
#include "driver/layers/profile/library/library_profile.h"
#include "kernel_driver/adapter_fields.h"
#include "platform/loaded_modules.h"

namespace {

// The compositor has few shaders, and tools want to see each of them.
bool SharesShaders() {
    const bool isTool = platform::IsModuleLoaded("trazo.exe") && platform::IsModuleLoaded("trazo.dll");
    return !IsCompositor() && !isTool && !AttachedTool();
}

}  // namespace

Profile ProfileFor(const Adapter& adapter) {
    Profile profile;
    const auto add = [&](Feature feature, bool isOn) {
        if (isOn) profile.features.Add(feature);
    };
    const std::string name = ApplicationName();
    const LibraryProfile* const library = adapter.libraryProfile.get();
    add(Feature::ProfileLibrary, library != nullptr);
    if (!library || library->offer.keepsBuiltInProfiles)
        profile.app = AppNamed(name, adapter.info.Get(adapter_info::kProductFamily));
    add(Feature::PlayerTool, IsPresentedEvenly(name));
    add(Feature::SharedShaders, SharesShaders());
    add(Feature::KnownShaders, adapter.stageSettings != StageSettings() || FindStencilShaders(adapter.info, name));
    add(Feature::DisplayProcessing, adapter.displayProcessing != nullptr);

    const ApplicationSettings& settings = adapter.settings.application;
    const bool isAntiAliased = settings.antiAliasing == 1 || settings.antiAliasing == 2;
    add(Feature::AntiAliasing, isAntiAliased && IsWorthEffect(Feature::AntiAliasing));
    add(Feature::SampleCountOverride, settings.sampleCount != 0 && settings.antiAliasing == 0);
    add(Feature::Sharpening, settings.sharpens == 1 && IsWorthEffect(Feature::Sharpening));
    return profile;
}
