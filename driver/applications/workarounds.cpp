/*
 * Turns the name of an application and the product of its adapter into flags among the adapter's
 * facts. Each row of a constant table has one flag, with the products and the names it is for;
 * SetWorkarounds walks through the whole table and sets the flag wherever both fit. It takes no
 * flag back, so facts that were filled in for one application can't be used again for another.
 * Whoever reads such a flag has to do so after this has run.
 */
#include "driver/applications/workarounds.h"

#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/products.h"
#include "platform/same_name.h"

#include <algorithm>
#include <array>
#include <initializer_list>

namespace {

using namespace adapter_info;

using products::kAll, products::kKin9, products::kKin11;
// kAllButFirst ends at 32, so a row with it doesn't reach the later products below.
constexpr Products kFirst{18}, kAllButFirst{{19, 25}, {29, 32}};
// Those after Kin11.
constexpr Products kLater{{33, 38}}, kLaterAnd1210{{33, 38}, 1210}, kLaterAndDiscrete{{33, 38}, 1210, 1270},
    k1270{1270};

// Kernel drivers may give two of them the numbers that follow on the others'.
uint32_t ProductOf(const AdapterInfo& info) {
    const uint32_t number = info.Get(kProductFamily);
    // The sets above have 1210 and 1270, but neither 60 nor 61. An adapter that reports 61 is
    // looked up as 1270 and so gets, for F1_2020, the rows with k1270 and with kLaterAndDiscrete.
    // Other numbers pass unchanged.
    return number == 60 ? 1210 : number == 61 ? 1270 : number;
}

// --- the table -----------------------------------------------------------------------------------------------------

class Applications {
public:
    // Of a row that has too many, the compiler shows the names.
    consteval Applications(std::initializer_list<std::string_view> names) {
        // The constructor runs at compile time, where a throw ends the build. A 33rd name is thus
        // refused and not written past the array.
        if (names.size() > names_.size()) throw "Applications have room for fewer names";
        // The places behind the last name keep their empty views.
        std::ranges::copy(names, names_.begin());
    }

    // Goes over all 32 places, the empty ones too, so whoever compares names here must keep an
    // empty one out.
    auto begin() const { return names_.begin(); }
    auto end() const { return names_.end(); }

private:
    // The longest row has 24 names. A fixed array of views needs no heap, which lets the whole
    // table be a constant.
    std::array<std::string_view, 32> names_;
};

// The driver reads the flags that have a name. Those that are numbers are meant for companion libraries: the one that
// lays out surfaces sees the whole table of flags; the shader compiler, which could use most, isn't told of any.
struct WorkaroundRow {
    // Only for people: SetWorkarounds goes by the other three fields.
    std::string_view name;
    // Either a named constant or a pair of numbers such as {1088, 18}; SetWorkarounds treats both
    // alike.
    AdapterBit flag;
    // Where the flag may be set at all. A listed application gets nothing from the row on another
    // product: Overwatch has WaCommitEveryDirtyBindingTable on Kin9 only.
    Products products;
    // File names without their extension, or the application user model id of a packaged
    // application, as with the two that end in "!App". An empty list, as in
    // WaMSAADepthResolveToZWriteThru, stands for no application, not for all of them.
    Applications applications;
};

// clang-format off
constexpr WorkaroundRow kWorkarounds[] = {
    {"WaAvoidStcPMAStall", kOptimisesStencil, kKin9, {"AowPF", "bf1", "bfv", "bfvTrial", "IronHarvest", "Portia", "imperator", "Thrones", "Tropico6-Win64-Shipping", "Tropico6-Win64-Test", "Tropico6", "sekiro", "TheOccupation-Win64-Shipping", "TheOccupation", "Anthem", "Astro-Win64-Shipping", "TCF", "Risk of Rain 2", "TotallyAccurateBattleSimulator", "F1_2019", "Shenmue3-Win64-Shipping", "Shenmue3-Win64-Test", "Shenmue3", "TSCGame-Win64-Shipping"}},
    {"WaAliasConstantBufferNoOverwriteForBatman", kMoveBusyConstants, kAll, {"Batman_win8", "MassEffectAndromeda"}},
    {"WaCheckResourceFormatForSampleWithComparison", kReadsComparedAsDepth, kAll, {"NFS14_x86", "NFS14", "imperator"}},
    {"WaCheckSamplerForAssassinsCreedSyndicate", kNearestIntegerSamples, kAll, {"acs"}},
    {"WaDisableBlendSrcAlphaPSNOS", kShadesHiddenByAlpha, kAll, {"imperator"}},
    {"WaDisableReassocForFMul", {1088, 18}, kAll, {"superposition", "superposition_cli"}},
    {"WaDisableShaderCompilationThreadPool", kNoExtraThreads, kAll, {"Fallout4", "Mariner-Win64-Shipping", "BlackDesert64"}},
    {"WaDisableUnsafeArithmeticOperationRefactoring", {1088, 3}, kAll, {"Cities", "Portia", "witness_d3d11", "witness64_d3d11", "SpaceEngineers", "Devotion"}},
    {"WaForTrigRangeReduction", {1088, 1}, kAll, {"EoCApp", "Fallout4", "FarmingSimulator2019Game", "ffxv_s", "ffxv", "selkis_x64", "PES2018", "SkyrimSE", "SF3ClientFinal", "SAOLS", "rottr", "NieR Replicant ver.1.22474487139", "bf1", "thoth_x64", "BeamNG.drive.x64", "Phasmophobia"}},
    {"WaHiddenIndexableTempSlot", {1088, 6}, kAll, {"JustCause3"}},
    {"WaLoadStructuredToLdPtr", {1088, 17}, kAll, {"FIFA19", "FIFA19_demo"}},
    {"WaDisableVFAutoStrip", {1088, 11}, kAll, {"LEGONINJAGO", "titanfall2", "Arma3_x64"}},
    {"WaDisableEUFusion", {1088, 12}, kLaterAnd1210, {"DeadByDaylight-Win64-Shipping", "ShadowOfMordor", "F1_2018", "r5apex", "FIFA19", "SOTTR", "F1_2019", "NBA2K19", "NBA2K20"}},
    {"WaForceLogMulExpToPow", {1088, 10}, kKin9, {"ATOMEGA", "NieRAutomata", "Arma3_x64", "GenerationZero_F"}},
    {"WaEnableDummyPageBacking", {1088, 16}, kAllButFirst, {"AWayOut", "r5apex", "ACOrigins", "Arma3_x64", "bf1", "s2_sp64_ship", "chrome", "Dakar18Game-Win64-Shipping", "Dropbox", "FIFA18", "ffxiv_dx11", "firefox", "F1_2017", "GTA5", "Hearthstone", "Madden19", "MonsterHunterWorld", "NARUTO-Win64-Shipping", "TslGame", "sekiro", "AVGame-Win64-Shipping"}},
    {"WaAllowUnalignedLoadsforUntypedSurface", {1088, 22}, kAll, {"re2"}},
    {"WaAllowUnalignedLoadsforUntypedSurfaceForFifa", {1088, 21}, k1270, {"FIFA19", "FIFA21"}},
    {"WaClampCosineValue", {1088, 23}, kFirst, {"r5apex"}},
    {"WaForceDPEmulation", kForceShaderDoubles, kAll, {"GRB", "AtlasGame"}},
    {"WaCommitEveryDirtyBindingTable", {1088, 28}, kKin9, {"3DMarkSkyDiver", "ACOrigins", "ACOdyssey", "LP2DX11", "Overwatch"}},
    {"WaSelectiveHiZHeuristicsForKin11", {1088, 29}, kKin11, {"UnravelTwo", "AmericanFugitive", "imperator", "mgv", "ONINAKI", "WorldOfTanks", "dance_of_death", "Control_DX11", "StarCitizen", "DarksidersGenesis-Win64-Shipping", "Warcraft III", "Dungeons", "WL3", "Titus"}},
    {"WaE2ECDisableDepthStencilMsaa", {1088, 30}, kLaterAndDiscrete, {"GTA5", "XCom2", "Attila", "warhammer2", "Troy", "Thrones"}},
    {"WaSetIntDivision", {1088, 13}, kLaterAnd1210, {"witcher3", "WorldOfTanksEnCore", "MonsterHunterWorld"}},
    {"WaDisableLowQualityFilter", {1088, 14}, kLaterAndDiscrete, {"shootergame", "RaycastTerrain", "FarCryNewDawn"}},
    {"WaClampICBOOBAccess", {1088, 15}, kAll, {"bfv", "bfvTrial"}},
    {"WaEnablePriorityFifoWorkQueue", kTwoCompileClasses, kAll, {"Overwatch"}},
    {"WaEnableFastestCompileFirstStagedCompilationOnKin9", {1092, 0}, kKin9, {"Overwatch", "FortniteClient-Win64-Shipping", "FortniteClient-Win64-Shipping_BE", "FortniteClient-Win64-Shipping_EAC", "FortniteClient-Win64-Test", "bfv"}},
    {"WaEnableHSInputTopologyCorrection", kPatchesOfHullShader, kAll, {"h1_sp64_ship"}},
    {"WaEnableShaderCompilationWindow", kCompilesInKnownOrder, kAll, {"oriwotw", "oriandthewillofthewisps-pc", "bfv"}},
    {"WaMSAADepthResolveToZWriteThru", {1092, 3}, kLater, {}},
    {"WaEnableCpuVisibleOnDemand", {1092, 4}, kLaterAndDiscrete, {"mc5", "A278AB0D.ModernCombat5Blackout_h6adky7gbf63m!App", "_MOE_W8", "A278AB0D.MarchofEmpires_h6adky7gbf63m!App", "RE5DX10"}},
    {"WaEnableConstantBufferPooling", {1092, 5}, k1270, {"FortniteClient-Win64-Shipping", "FortniteClient-Win64-Shipping_BE", "FortniteClient-Win64-Shipping_EAC", "FortniteClient-Win64-Test", "Borderlands3", "ffxiv-endwalker-bench", "ffxiv_dx11", "dota2"}},
    {"WaEnableSeperateAllocationForSubresource", kSeparateDecoderSlices, kLaterAndDiscrete, {"HandBrake", "HandBrake.Worker", "HandBrakeCLI"}},
    {"WaExpediteAggregatedCBFlush", {1092, 7}, kLater, {"DX11NBodyGravity"}},
    {"WaEmulateReadUnorm10Format", {1092, 8}, kLaterAndDiscrete, {"NarakaBladepoint"}},
    {"WaDynamicSharedPrimamryResCreate", {1092, 9}, kLaterAndDiscrete, {"Launcher"}},
    {"WaDisableDDIThreading", kNoThreadingLayer, kAll, {"chrome"}},
    {"WaEnableDDIThreading", kThreadingLayerAnywhere, kAll, {"FortniteClient-Win64-Shipping", "FortniteClient-Win64-Shipping_BE", "FortniteClient-Win64-Shipping_EAC", "FortniteClient-Win64-Test"}},
    {"Wa_SamplerFifo_18015390431", {1092, 12}, kAll, {"SoTGame", "Wow", "WowT", "starwarsjedifallenorder"}},
    {"WaDisable2DTextureStaginig", {1092, 13}, kLaterAndDiscrete, {"tencentmeetingrooms"}},
    {"WaDisableProducerLock", {1092, 14}, kAll, {"FarCryNewDawn", "FarCry5", "ffxv_s", "AshesEscalation_DX11", "FortniteClient-Win64-Shipping", "FortniteClient-Win64-Shipping_BE", "FortniteClient-Win64-Shipping_EAC", "FortniteClient-Win64-Test", "F1_2020"}},
    {"WaAllowMatchMadOptimizationforVS", {1092, 15}, kAll, {"SOTTR", "InsurgencyClient-Win64-Shipping", "WatchDogsLegion"}},
    {"WaDisableDrawIndirectPatching", {1092, 16}, kLaterAndDiscrete, {"FarCry5", "F1_2020", "GTA5", "WatchDogsLegion"}},
    {"WaForceShaderCacheMultihreading", kShaderCacheThread, kAll, {"chrome", "msedge", "iw6sp64_ship", "iw6mp64_ship"}},
    {"WaTexture3DAniso", {1092, 18}, k1270, {"DXMD", "Borderlands3", "InsurgencyClient-Win64-Shipping", "Three_Kingdoms", "GenshinImpact", "EscapeFromTarkov", "Going Medieval", "FTK", "dota2", "SOTTR", "FortniteClient-Win64-Shipping", "FortniteClient-Win64-Shipping_BE", "FortniteClient-Win64-Shipping_EAC", "FortniteClient-Win64-Test"}},
    {"WaDisableSyncToFenceOnMapStagingResource", {1092, 19}, kAll, {"TheDivision2"}},
    {"Wa_16015599008_DisableRBFonQX1", {1092, 20}, kAll, {"FortniteClient-Win64-Shipping", "FortniteClient-Win64-Shipping_BE", "FortniteClient-Win64-Shipping_EAC", "FortniteClient-Win64-Test"}},
    {"WaSetCrossSliceHashMode", {1092, 21}, k1270, {"F1_2020", "Borderlands3"}},
    {"WaEnableFastestLinearScan", {1092, 22}, k1270, {"FlightSimulator"}},
};
// clang-format on

}  // namespace

// For example, bfv gets four flags on a Kin9 product: those of WaAvoidStcPMAStall,
// WaClampICBOOBAccess, WaEnableFastestCompileFirstStagedCompilationOnKin9 and
// WaEnableShaderCompilationWindow. On other products the second and the last remain, as their rows
// are for kAll.
void SetWorkarounds(AdapterInfo& info, std::string_view application) {
    // Without this, an empty name would match those places, and each row for this product with
    // fewer than 32 names would set its flag.
    if (application.empty()) return;  // as the unused places of a row are
    // The rows are asked with the translated number, never with the one that the kernel driver
    // gave.
    const uint32_t product = ProductOf(info);
    // Goes on after a match, since an application may stand in several rows.
    for (const WorkaroundRow& row : kWorkarounds) {
        // Names count as a whole, so bfvTrial needs a place beside bfv in the rows that are meant
        // for both.
        const auto isMeant = [&](std::string_view name) { return platform::IsSameName(name, application); };
        // The product is checked first, which spares the comparison with up to 32 names.
        if (row.products.Has(product) && std::ranges::any_of(row.applications, isMeant)) info.Set(row.flag);
    }
}
