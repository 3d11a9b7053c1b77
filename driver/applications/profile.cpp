#include "driver/applications/profile.h"

#include "kernel_driver/products.h"
#include "platform/process.h"
#include "platform/same_name.h"

#include <algorithm>
#include <string>
#include <string_view>

namespace {

struct AppRow {
    App app;
    std::string_view executable;
    const Products& products = products::kAll;
};

// Needed on these alone.
constexpr Products kKin9AndLast{{18, 25}, {1270, 1273}};

// What each gets, and where. The wrappers are those of the profile layer.
constexpr AppRow kApps[] = {
    // Far Cry 3 and 4: clears to one half become clears to a little less (wrappers/clears.h).
    {App::FarCry3, "farcry3_d3d11"},
    {App::FarCry4, "FarCry4"},
    // Stencil is cleared to another value, and not tested against that (wrappers/clears.h).
    {App::MutantYearZero, "ZoneUE4-Win64-Test", kKin9AndLast},
    {App::MutantYearZero, "ZoneUE4-Win64-Shipping", kKin9AndLast},
    // New textures hold zeros (wrappers/zeroed_textures.h).
    {App::ThreeDsMax, "3dsmax"},
    {App::WWE2K16, "WWE2K16"},
    {App::Jigsaw, "Jigsaw"},
    {App::WorldOfTanks, "WorldOfTanks"},
    // Textures exchange their memory where a copy between two passes would do nothing else (wrappers/held_copies.h).
    {App::XCom2, "XCom2"},
    {App::BatmanArkhamOrigins, "BatmanOrigins"},

    // Some shaders run in a width of their own (shader_values.cpp).
    {App::Battlefield5, "bfv"},
    {App::Battlefield5, "bfvTrial"},
    {App::AssassinsCreedOrigins, "ACOrigins"},
    {App::AssassinsCreedOdyssey, "ACOdyssey"},
    {App::Anthem, "Anthem"},
    {App::Anthem, "AnthemDemo"},
    {App::BattlefrontII, "starwarsbattlefrontii"},
    {App::MankindDivided, "DXMD"},
    {App::RainbowSixSiege, "RainbowSix"},
    // Constants are compiled in that spare little (shader_values.cpp).
    {App::Fortnite, "FortniteClient-Win64-Test"},
    {App::Fortnite, "FortniteClient-Win64-Shipping"},
    {App::Fortnite, "FortniteClient-Win64-Shipping_BE"},
    {App::Fortnite, "FortniteClient-Win64-Shipping_EAC"},
    {App::NeedForSpeedPayback, "NeedForSpeedPayback"},

    // Their wrong or slow shaders are known, but there are no others for them yet (replacements.cpp).
    {App::Battlefield3, "bf3"},
    {App::CivilizationVI, "CivilizationVI"},
    {App::FinalFantasyXV, "ffxv_s"},
    {App::FinalFantasyXV, "ffxv"},
    {App::ReLegion, "Re-Legion"},
    {App::BioShockInfinite, "BioShockInfinite"},
    {App::JediFallenOrder, "starwarsjedifallenorder"},
    {App::GolfWithYourFriends, "Golf With Your Friends", kKin9AndLast},
    {App::CodeVein, "CodeVein-Win64-Shipping"},

    // Known, but the driver does nothing for them.
    {App::CivilizationV, "CivilizationV_Tablet"},  // would like fewer samples
    {App::CivilizationV, "CivilizationV_DX11"},
    {App::F1_2012, "f1_2012"},              // would like a pixel shader with one constant compiled in
    {App::Showcase, "Showcase"},            // would like more flushes, for less scattered memory
    {App::CallOfDutyWWII, "s2_sp64_ship"},  // would like its constants in registers
    {App::Control, "Control_DX11"},         // the same
    {App::Warhammer2, "Warhammer2"},        // would like its shaders to read through another cache
};

// clang-format off
// Packaged applications that are presented at an even pace.
constexpr std::u16string_view kStoreApps[] = {
    u"",  // Spider Solitaire HD
    u"89006A2E.SketchBookExpress_tf1gferkr813w!App",  // SketchBook Express
    u"828B5831.MahjonggArtifacts_ytsefhwckbdv6!com.g5e.mahjonga",  // Mahjong Artifacts
    u"3rdFloorGames.3rdFloorBlackjack_6s8xxjhexmxkj!App",  // 3rd Floor Blackjack
    u"SprakelsoftUG.JewelFever_ge3twpst8dtre!App",  // Jewel Fever
    u"Microsoft.MicrosoftMahjong_8wekyb3d8bbwe!MicrosoftMahjong",  // Microsoft Mahjong
    u"GAMELOFTSA.SharkDashByGameloft_0pp20fcewvvtj!App",  // Shark Dash
    u"GAMELOFTSA.SharkDash_0pp20fcewvvtj!App",  // Shark Dash
    u"Microsoft.MicrosoftMinesweeper_8wekyb3d8bbwe!App",  // Microsoft Minesweeper
    u"Microsoft.ShuffleParty_8wekyb3d8bbwe!App",  // Shuffle Party
    u"43844A19.JoiningHands2_j6tmt3vnwnhry!App",  // Joining Hands 2
    u"0EB8BD08.MyCountry_erk4rrwmt7jyt!App",  // My Country
    u"AdvancedMobileApplication.HillsOfGlory3DFree_e8bwa11sm2b6c!App",  // Hills of Glory 3D Free
    u"43844A19.JoiningHands_j6tmt3vnwnhry!App",  // Joining Hands
    u"1ED5AEA5.AngryBirdsBlack_p2gbknwb5d8r2!App",  // Angry Birds Star Wars
    u"1ED5AEA5.AngryBirdsSpace_p2gbknwb5d8r2!App",  // Angry Birds Space
    u"33047StormtekGames.CandyFun_2f2q84ddd4hgc!App",  // Candy Fun
    u"09B6C2D8.TheTreasuresofMontezuma3_hbbh9szp6erha!App",  // The Treasures of Montezuma 3
    u"Microsoft.Taptiles_8wekyb3d8bbwe!App",  // Taptiles
    u"HalfbrickStudiosPtyLtd.FruitNinja_w77bc8x1h5kya!App",  // Fruit Ninja
    u"PopCap.BejweledLIVE_dw446q17t8sdy!App",  // Bejeweled LIVE
    u"NoBrakesGames.30106E3AE3D9C_zqh638gbb1trm!App",  // Pocket Sheep
    u"SprakelsoftUG.Astrovaders_ge3twpst8dtre!App",  // Astrovaders
    u"33047StormtekGames.Jewel_2f2q84ddd4hgc!App",  // Jewel³
    u"Microsoft.MicrosoftSolitaireCollection_8wekyb3d8bbwe!App",  // Microsoft Solitaire Collection
    u"828B5831.SupermarketMania_ytsefhwckbdv6!com.g5e.smm",  // Supermarket Mania
    u"ArtifexMundi.NightmaresfromtheDeepTheCursedHeart_xmkq9zz36w32m!App",  // Nightmares
    u"ArtifexMundi.NightmaresfromtheDeepTheSirensCall_xmkq9zz36w32m!App",  // Nightmares 2
    u"MobiTouch.Freddy_q18etkmmgdmrj!App",  // Freddy
};
// clang-format on

}  // namespace

App AppNamed(std::string_view name, uint32_t product) {
    const auto row = std::ranges::find_if(kApps, [&](const AppRow& app) {
        return platform::IsSameName(app.executable, name) && app.products.Has(product);
    });
    return row == std::end(kApps) ? App::None : row->app;
}

bool IsPresentedEvenly(std::string_view name) {
    constexpr std::string_view kPlayerTool = "CorvaplayQor";
    const std::u16string id = platform::ApplicationUserModelId();
    return platform::IsSameName(name, kPlayerTool) || (!id.empty() && std::ranges::count(kStoreApps, id) != 0);
}
