// Which application a process is, and which features of the profile layer it has. Found out when an adapter opens
// (layers/profile/features.cpp); whatever differs asks for it.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>

// Those that the driver knows. Whatever one gets bears its name, and profile.cpp lists it.
enum class App : uint8_t {
    None,
    Battlefield3,
    Battlefield5,
    CivilizationV,
    CivilizationVI,
    FarCry3,
    FarCry4,
    MutantYearZero,
    F1_2012,
    Showcase,
    ThreeDsMax,
    WWE2K16,
    Jigsaw,
    WorldOfTanks,
    AssassinsCreedOrigins,
    AssassinsCreedOdyssey,
    FinalFantasyXV,
    ReLegion,
    Anthem,
    XCom2,
    BatmanArkhamOrigins,
    BattlefrontII,
    BioShockInfinite,
    JediFallenOrder,
    MankindDivided,
    Fortnite,
    GolfWithYourFriends,
    CallOfDutyWWII,
    CodeVein,
    RainbowSixSiege,
    Control,
    Warhammer2,
    NeedForSpeedPayback,
};

enum class Feature : uint8_t {
    AntiAliasing,         // by the driver, of what is presented
    Sharpening,           // the same
    SampleCountOverride,  // of multisampled targets
    DisplayProcessing,    // by the maker's libraries, or with their kind of colour tables
    PlayerTool,           // presents at an even pace
    SharedShaders,        // equal ones are compiled once
    ProfileLibrary,       // has functions in front of the driver's own
    KnownShaders,         // some are compiled or tested in their own way
    TrimSimulation,       // no application has it yet
};

class Features {
public:
    constexpr Features() = default;
    constexpr Features(std::initializer_list<Feature> features) {
        for (const Feature feature : features) Add(feature);
    }

    constexpr void Add(Feature feature) { bits_ |= 1u << static_cast<uint32_t>(feature); }
    constexpr bool Has(Feature feature) const { return bits_ >> static_cast<uint32_t>(feature) & 1; }
    constexpr bool HasAnyOf(Features others) const { return bits_ & others.bits_; }
    friend constexpr bool operator==(Features, Features) = default;

private:
    uint32_t bits_ = 0;
};

// For which a device has effects, on what is shown or on what it is made of.
inline constexpr Features kEffects = {Feature::AntiAliasing, Feature::Sharpening, Feature::SampleCountOverride,
                                      Feature::DisplayProcessing};

struct Profile {
    App app = App::None;
    Features features{};

    template <class... Apps>
    constexpr bool Is(Apps... apps) const {
        return ((app == apps) || ...);
    }
    constexpr bool Has(Feature feature) const { return features.Has(feature); }
    friend constexpr bool operator==(const Profile&, const Profile&) = default;
};

// The application whose executable has this name.
App AppNamed(std::string_view name, uint32_t product);

// Whether it plays videos, or this process is a packaged application whose pictures come at an even pace.
bool IsPresentedEvenly(std::string_view name);
