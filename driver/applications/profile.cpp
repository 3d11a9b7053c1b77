#include "driver/applications/profile.h"

#include "driver/applications/same_name.h"
#include "kernel_driver/products.h"
#include "platform/process.h"

#include <algorithm>
#include <string>
#include <string_view>

namespace {

constexpr Products kKin9AndLast{{18, 25}, {1270, 1273}};

struct AppRow {
    App app;
    std::string_view executable;
    const Products& products = products::kAll;
};

// clang-format off
constexpr AppRow kApps[] = {
    {App::Battlefield3, "bf3"},  // replace CS loads from shader resource with loads from TGSM
    {App::Battlefield5, "bfv"},  // forcing SIMD32 for selected compute shaders
    {App::Battlefield5, "bfvTrial"},  // forcing SIMD32 for selected compute shaders
    {App::CivilizationV, "CivilizationV_Tablet"},  // reduce sampler pressure with optimized shaders
    {App::CivilizationV, "CivilizationV_DX11"},  // reduce sampler pressure with optimized shaders
    {App::CivilizationVI, "CivilizationVI"},  // reduce sampler pressure with optimized shaders
    {App::FarCry3, "farcry3_d3d11"},  // replace the clear RT color 0.5 with the smaller floating point value
    {App::FarCry4, "FarCry4"},  // extend the solution of FC3 to FC4
    {App::MutantYearZero, "ZoneUE4-Win64-Test", kKin9AndLast},  // replace stencil clear value with 128, and disable stencil calls with this value
    {App::MutantYearZero, "ZoneUE4-Win64-Shipping", kKin9AndLast},  // replace stencil clear value with 128, and disable stencil calls with this value
    {App::F1_2012, "f1_2012"},  // enable SIMD16 PS by replacing constant with immediate
    {App::Showcase, "Showcase"},  // flush more often to reduce memory fragmentation
    {App::ThreeDsMax, "3dsmax"},  // initialize all texture resources that are using less than 4 bytes per pixel
    {App::WWE2K16, "WWE2K16"},  // initialize Texture2D on creation. Fix for ZeroedRecyclePages on Win10
    {App::Jigsaw, "Jigsaw"},  // initialize Texture2D on creation. Fix for ZeroedRecyclePages on Win10
    {App::WorldOfTanks, "WorldOfTanks"},  // initialize Texture2D on creation. Fix for ZeroedRecyclePages on Win10
    {App::AssassinsCreedOrigins, "ACOrigins"},  // forcing SIMD32 for selected compute shaders & Temp. Dummy Page Backing WA
    {App::AssassinsCreedOdyssey, "ACOdyssey"},  // forcing SIMD32 for selected compute shaders
    {App::FinalFantasyXV, "ffxv_s"},  // replace invalid VS
    {App::FinalFantasyXV, "ffxv"},  // replace invalid VS
    {App::ReLegion, "Re-Legion"},  // replace PS producing NaN output
    {App::Anthem, "Anthem"},  // forcing SIMD32 for selected compute shaders
    {App::Anthem, "AnthemDemo"},  // forcing SIMD32 for selected compute shaders
    {App::XCom2, "XCom2"},  // redundant copy elimination
    {App::BatmanArkhamOrigins, "BatmanOrigins"},  // redundant copy elimination
    {App::BattlefrontII, "starwarsbattlefrontii"},  // forcing SIMD32 for selected compute shader
    {App::BioShockInfinite, "BioShockInfinite"},  // replace HDAO with optimized shaders
    {App::JediFallenOrder, "starwarsjedifallenorder"},  // replace selected compute shader
    {App::MankindDivided, "DXMD"},  // forcing SIMD32 for selected compute shaders
    {App::Fortnite, "FortniteClient-Win64-Test"},  // custom Constant Folding optimization
    {App::Fortnite, "FortniteClient-Win64-Shipping"},  // custom Constant Folding optimization
    {App::Fortnite, "FortniteClient-Win64-Shipping_BE"},  // custom Constant Folding optimization
    {App::Fortnite, "FortniteClient-Win64-Shipping_EAC"},  // custom Constant Folding optimization
    {App::GolfWithYourFriends, "Golf With Your Friends", kKin9AndLast},  // replace invalid VS
    {App::CallOfDutyWWII, "s2_sp64_ship"},  // simple Push Constant Forcing
    {App::CodeVein, "CodeVein-Win64-Shipping"},  // workaround rounding issue in PS
    {App::RainbowSixSiege, "RainbowSix"},  // forcing SIMD8 for selected pixel shaders
    {App::Control, "Control_DX11"},  // forcing Simple Push Constants
    {App::Warhammer2, "Warhammer2"},  // route shaders through HDC
    {App::NeedForSpeedPayback, "NeedForSpeedPayback"},  // disable broken constant folding shader
};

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
    const auto row = std::ranges::find_if(
        kApps, [&](const AppRow& app) { return IsSameName(app.executable, name) && app.products.Has(product); });
    return row == std::end(kApps) ? App::None : row->app;
}

bool IsPresentedEvenly(std::string_view name) {
    constexpr std::string_view kPlayerTool = "CorvaplayQor";
    const std::u16string id = platform::ApplicationUserModelId();
    return IsSameName(name, kPlayerTool) || (!id.empty() && std::ranges::count(kStoreApps, id) != 0);
}
