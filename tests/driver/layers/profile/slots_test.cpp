// Which steps each slot gets, by application and features.
#include "driver/layers/profile/wrappers/all_steps.h"
#include "tests/driver/layers/profile/profiled_device.h"

#include <numeric>
#include <string>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Cuts the name of the type out of the text that the compiler gives for this function. From "[with
// Step = MakesBlock; ...]" or "[Step = MakesBlock]" it takes what is between "Step = ", which has
// 7 characters, and the next semicolon or bracket. Renaming the template parameter breaks the
// search.
template <class Step>
std::string NameOfStep() {
    const std::string_view name = __PRETTY_FUNCTION__;
    const size_t start = name.find("Step = ") + 7;
    return std::string(name.substr(start, name.find_first_of(";]", start) - start));
}

// Lists the names of the wanted steps in the order of the slot's list, each with a space in front.
// The result is empty if the profile wants none, which the caller uses to leave the slot out.
template <class... Each>
std::string Wanted(Steps<Each...>, const Profile& profile) {
    std::string names;
    ((Each::IsWanted(profile) ? void(names += " " + NameOfStep<Each>()) : void()), ...);
    return names;
}

// Of all device functions that have any: "Draw: MakesHeldCopy".
std::vector<std::string> StepsWantedBy(const Profile& profile) {
    std::vector<std::string> slots;
    const auto add = [&](std::string_view name, const std::string& steps) {
        if (!steps.empty()) slots.push_back(std::string(name) + ":" + steps);
    };
// Goes through the slots in the order of the definition file. The expected lists below have to
// keep that order.
#define DEVICE_FUNCTION(slot, name, ...) add(#name, Wanted(StepsOf<&Slots::pfn##name>::All(), profile));
#include "ddi/device_functions.def"
    return slots;
}

struct Case {
    App app;
    std::vector<std::string> slots;  // beyond what everyone gets
};
// What an empty profile gets, in full. Other cases are compared after these entries are taken
// away.
const std::vector<std::string> kForAll = {
    "CalcPrivateResourceSize: HasRoomForBlock",
    "CalcPrivateOpenedResourceSize: HasRoomForBlock",
    "CreateResource: MakesBlock",
    "OpenResource: MakesBlock",
    "DestroyResource: FreesBlock",
};
// An entry that adds to a slot from the list above names the common step too. "CreateResource:
// MakesBlock ZeroesTargets" is another text than "CreateResource: MakesBlock", so it is not taken
// away.
const Case kCases[] = {
    {App::None, {}},
    {App::Showcase, {}},
    {App::FarCry3, {"ClearRenderTargetView: ClearsBelowHalf"}},
    {App::FarCry4, {"ClearRenderTargetView: ClearsBelowHalf"}},
    {App::MutantYearZero,
     {"SetDepthStencilState: BindsTwin", "ClearDepthStencilView: ClearsStencilToItsValue",
      "CalcPrivateDepthStencilStateSize: MakesRoomForTwin", "CreateDepthStencilState: LeavesRoomForTwin",
      "DestroyDepthStencilState: DestroysTwin"}},
    {App::ThreeDsMax, {"CreateResource: MakesBlock ZeroesSmallTexels"}},
    {App::WWE2K16, {"CreateResource: MakesBlock ZeroesTargets"}},
    {App::Jigsaw, {"CreateResource: MakesBlock ZeroesTargets"}},
    {App::WorldOfTanks, {"CreateResource: MakesBlock ZeroesTargets"}},
};

// Compares whole entries, name and steps together. A slot with one more step than in others
// therefore stays, with all of its steps.
std::vector<std::string> Without(std::vector<std::string> slots, const std::vector<std::string>& others) {
    std::erase_if(slots, [&](const std::string& slot) { return std::ranges::count(others, slot) != 0; });
    return slots;
}

TEST(ProfileSlots, HaveTheStepsOfTheirApplication) {
    EXPECT_EQ(StepsWantedBy({}), kForAll);
    for (const Case& each : kCases)
        EXPECT_EQ(Without(StepsWantedBy({each.app, {}}), kForAll), each.slots) << static_cast<int>(each.app);
}

// Both draw passes of the same kind, with other functions. Their copies are made before anything else sees them.
TEST(ProfileSlots, LookForHeldCopiesWhereverTexelsAreUsed) {
    const std::vector<std::string> xcom = StepsWantedBy({App::XCom2, {}});
    // What is left is how the two titles differ. For this one the pass is in DrawIndexed, while
    // Draw does nothing but make the held copy.
    const auto onlyXCom = Without(xcom, StepsWantedBy({App::BatmanArkhamOrigins, {}}));
    EXPECT_THAT(onlyXCom, ElementsAre(HasSubstr("DrawIndexed: DrawsPass"), "Draw: MakesHeldCopy"));
    std::string looking;
    for (const std::string& slot : Without(xcom, kForAll))
        if (slot.ends_with("MakesHeldCopy")) looking += slot.substr(0, slot.find(':')) + " ";
    EXPECT_EQ(looking,
              "DrawIndexed Draw DrawIndexedInstanced DrawInstanced ResourceCopyRegion ResourceUpdateSubresourceUP "
              "DrawAuto ClearRenderTargetView Flush GenMips ResourceCopy ResourceResolveSubresource "
              "DrawIndexedInstancedIndirect DrawInstancedIndirect ClearUnorderedAccessViewUint "
              "ClearUnorderedAccessViewFloat Dispatch DispatchIndirect ClearView ");
}

TEST(ProfileSlots, AreNearlyAllOpenToTheLibrary) {
    const auto slots = StepsWantedBy({App::None, {Feature::ProfileLibrary}});
    std::vector<std::string> others;
    size_t asked = 0, sizes = 0;
    for (const std::string& slot : slots) {
        // Functions that return a size cannot just ask the library: they have to add room for it.
        // The two groups are therefore counted apart, and a slot in the wrong group falls through
        // to the others.
        const bool isSize = slot.starts_with("CalcPrivate") || slot.starts_with("CalcDeferred");
        if (slot.ends_with(": AsksLibrary") && !isSize)
            ++asked;
        else if (slot.ends_with(": AddsRoomForLibrary") && isSize)
            ++sizes;
        else
            others.push_back(slot);
    }
    // Slots with nothing but the usual step are only counted; the 20 with anything else are
    // listed. A new slot changes one of the numbers or the list, so it cannot slip by.
    EXPECT_EQ(asked, 135);
    EXPECT_EQ(sizes, 16);
    // Where a slot has several steps, their order is part of what is checked.
    EXPECT_THAT(
        others,
        ElementsAre("Flush: TellsLibrary", "ResourceIsStagingBusy: TellsLibrary",
                    "CalcPrivateResourceSize: HasRoomForBlock", "CalcPrivateOpenedResourceSize: HasRoomForBlock",
                    "CreateResource: MakesBlock LibraryMayEnd", "OpenResource: TellsLibraryOfOpened MakesBlock",
                    "DestroyResource: TellsLibrary FreesBlock", "DestroyElementLayout: TellsLibrary",
                    "DestroyBlendState: TellsLibrary", "DestroyDepthStencilState: TellsLibrary",
                    "RecycleCreateCommandList: TellsLibrary", "RecycleCreateDeferredContext: TellsLibrary",
                    "CheckDirectFlipSupport: AsksLibraryOfDirectFlip", "Slot164: TellsLibrary",
                    "SetHardwareProtectionState: TellsLibrary", "AcquireResource: TellsLibrary",
                    "ReleaseResource: TellsLibrary",
                    "CalcPrivateShaderCacheSessionSize: AddsRoomForLibrary MakesRoomForSession",
                    "CreateShaderCacheSession: NamesSession", "DestroyShaderCacheSession: TellsLibrary"));
}

// Counts the slots among the first count in which the offered function is the next layer's own:
// equal pointers give 1 each, and these are added up. Slots that lead through the layer differ and
// add nothing.
size_t OwnFunctionsOf(ProfiledDevice& application, uint32_t count) {
    std::array<void*, kDeviceFunctionCount> offered, next;
    // Both tables are copied as plain arrays of pointers, which relies on their holding one
    // pointer for each slot, in the same order.
    std::memcpy(offered.data(), &application.functions, sizeof offered);
    std::memcpy(next.data(), &application.Layer().next, sizeof next);
    return std::inner_product(offered.begin(), offered.begin() + count, next.begin(), size_t{0}, std::plus(),
                              std::equal_to());
}

TEST(ProfileSlots, LeadToTheNextLayerWhereNothingIsWanted) {
    ProfiledDevice application(Profile{});
    // The empty profile wants steps in just five slots, yet more than those differ from the next
    // layer's functions. The number changes whenever a slot starts or stops leading through the
    // layer.
    EXPECT_EQ(OwnFunctionsOf(application, kDeviceFunctionCount), 111) << "65 lead through the layer";
}

}  // namespace
