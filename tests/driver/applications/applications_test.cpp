// Who runs, and what the driver does differently for it.
#include "driver/adapter/adapter.h"
#include "driver/applications/identity.h"
#include "driver/applications/workarounds.h"
#include "driver/layers/profile/features.h"
#include "driver/layers/profile/library/library_profile.h"
#include "host/kernel/default_adapter.h"
#include "kernel_driver/adapter_fields.h"
#include "platform/process.h"
#include "tests/running_as.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using namespace adapter_info;

struct Case {
    std::string_view file;
    uint32_t product;
    App app;
    std::vector<AdapterBit> flags;
};
const Case kCases[] = {
    {"Quake.exe", 18, App::None, {}},
    {"bfv.exe", 18, App::Battlefield5, {{864, 20}, {1088, 15}, {1092, 0}, {1092, 2}}},
    {"bfv.exe", 29, App::Battlefield5, {{1088, 15}, {1092, 2}}},
    {"FARCRY5.EXE", 33, App::None, {{1092, 14}, {1092, 16}}},
    {"FortniteClient-Win64-Shipping.exe", 1210, App::Fortnite, {kThreadingLayerAnywhere, {1092, 14}, {1092, 20}}},
    {"Borderlands3.exe", 1270, App::None, {{1092, 5}, {1092, 18}, {1092, 21}}},
    {"Borderlands3.exe", 61, App::None, {{1092, 5}, {1092, 18}, {1092, 21}}},
    {"Borderlands3.exe", 18, App::None, {}},
    {"ZoneUE4-Win64-Shipping.exe", 25, App::MutantYearZero, {}},
    {"ZoneUE4-Win64-Shipping.exe", 1210, App::None, {}},
    {"NieR Replicant ver.1.22474487139.exe", 18, App::None, {{1088, 1}}},
    {"chrome.exe", 29, App::None, {{1088, 16}, kNoThreadingLayer, kShaderCacheThread}},
};

TEST(Applications, AreKnownByTheirFiles) {
    for (const Case& known : kCases) {
        SCOPED_TRACE(std::string(known.file) + " on " + std::to_string(known.product));
        const RunningAs process(known.file);
        Adapter adapter;
        adapter.info = host::DefaultAdapterInfo(Family::Kin9);
        adapter.info.Set(kProductFamily, known.product);
        AdapterInfo expected = adapter.info;
        for (const AdapterBit flag : known.flags) expected.Set(flag);

        SetWorkarounds(adapter.info, ApplicationName());
        EXPECT_EQ(adapter.info.bytes, expected.bytes);
        EXPECT_EQ(ProfileFor(adapter), (Profile{known.app, {Feature::SharedShaders}}));
    }
}

TEST(Applications, AreKnownByTheirPackages) {
    const RunningAs process("bfv.exe");
    Adapter adapter;
    adapter.info.Set(kProductFamily, 33);

    const PackagedAs game(u"A278AB0D.ModernCombat5Blackout_h6adky7gbf63m!App");
    SetWorkarounds(adapter.info, ApplicationName());
    EXPECT_TRUE(adapter.info.Has({1092, 4}));
    EXPECT_FALSE(adapter.info.Has({1088, 15})) << "its file may have any name";
    EXPECT_EQ(ApplicationName(Extension::Kept), ApplicationName());
    EXPECT_FALSE(ProfileFor(adapter).Has(Feature::PlayerTool));

    const PackagedAs paced(u"MobiTouch.Freddy_q18etkmmgdmrj!App");
    EXPECT_TRUE(ProfileFor(adapter).Has(Feature::PlayerTool));
    const PackagedAs other(u"mobitouch.freddy_q18etkmmgdmrj!app");
    EXPECT_FALSE(ProfileFor(adapter).Has(Feature::PlayerTool));
}

TEST(Applications, ArePresentedAtAnEvenPaceIfTheyPlayVideos) {
    for (const auto& [file, isPaced] : {std::pair("CorvaplayQor.exe", true), {"game.exe", false}}) {
        const RunningAs process(file);
        EXPECT_EQ(ProfileFor(Adapter()).Has(Feature::PlayerTool), isPaced) << file;
    }
}

// A profile library may know the application better.
TEST(Applications, LeaveTheirProfileToTheLibrary) {
    const RunningAs process("FarCry4.exe");
    Adapter adapter;
    adapter.libraryProfile.reset(new LibraryProfile{});
    EXPECT_EQ(ProfileFor(adapter), (Profile{App::None, {Feature::SharedShaders, Feature::ProfileLibrary}}));
    adapter.libraryProfile->offer.keepsBuiltInProfiles = 1;
    EXPECT_EQ(ProfileFor(adapter).app, App::FarCry4);
}

TEST(Applications, HaveTheEffectsThatAreSetForThem) {
    struct EffectCase {
        ApplicationSettings settings;
        std::string_view file;
        Features features;
    };
    using enum Feature;
    const EffectCase kEffects[] = {
        {{0, 0, 4, 1, 0, 0, 1, 50}, "game.exe", {SharedShaders, AntiAliasing, Sharpening}},
        {{0, 0, 4, 0, 0, 0, 0, 0}, "game.exe", {SharedShaders, SampleCountOverride}},
        {{0, 0, 4, 2, 0, 0, 1, 50}, "firefox.exe", {SharedShaders}},
        {{0, 0, 0, 1, 0, 0, 1, 50}, "SearchHost.exe", {SharedShaders, Sharpening}},
        {{0, 0, 0, 1, 0, 0, 0, 0}, "Excel.exe", {SharedShaders, AntiAliasing}},  // without its office's library
    };
    for (const auto& [settings, file, features] : kEffects) {
        const RunningAs process(file);
        Adapter adapter;
        adapter.settings.application = settings;
        EXPECT_EQ(ProfileFor(adapter).features, features) << file;
    }
}

}  // namespace
