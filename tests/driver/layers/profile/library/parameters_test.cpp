// What the profile library's parameters set: flags of an adapter, and how single shaders are compiled.
#include "driver/layers/profile/library/flag_parameters.h"
#include "driver/layers/profile/library/library_profile.h"
#include "driver/layers/profile/library/stage_program.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/driver/layers/profile/library/installed_profiles.h"

#include <set>

namespace {

// Sets the flags of an adapter, and returns the words that the parameters could reach.
std::vector<uint32_t> WordsAfter(ProfileCategory category, const std::vector<ProfileParameter>& parameters,
                                 uint32_t before = 0) {
    AdapterInfo info;
    std::vector<uint32_t> words(77);
    constexpr uint16_t kFirst = adapter_info::kWorkaroundTable.byte;
    for (uint32_t i = 0; i < words.size(); ++i) info.Set(AdapterField<uint32_t>{uint16_t(kFirst + 4 * i)}, before);
    SetFlags(info, category, parameters);
    for (uint32_t i = 0; i < words.size(); ++i) words[i] = info.Get(AdapterField<uint32_t>{uint16_t(kFirst + 4 * i)});
    return words;
}

TEST(ProfileParameters, SetAndClearFlags) {
    constexpr uint64_t kSecond = 0xD6DC04A14BEB1F10, kThird = 0x4F6A807858D41C3F;
    struct Row {
        std::vector<ProfileParameter> parameters;
        uint32_t ifOff, ifOn;  // the first word, whatever it was before
    };
    const Row rows[] = {
        {{}, 0, ~0u},
        {{{kSecond, 1}}, 2, ~0u},
        {{{kSecond, 0}, {kSecond, 1}}, 0, ~2u},                   // the first of a key counts
        {{{kSecond, 3}, {kThird, 0xFFFFFFFF00000002}}, 2, ~4u},   // only the lowest bit does
        {{{0x2E2F1357621BFC8B, 1}}, 0, ~0u},                      // a flag that no parameter changes
        {{{kSecond ^ 1, 1}, {kSecond ^ 1ull << 63, 1}}, 0, ~0u},  // no key
        {{{0x5C4A2C29579CD969, 1}, {0, 1}}, 0, ~0u},              // a key of the other category
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(&row - rows);
        for (const uint32_t before : {0u, ~0u}) {
            std::vector<uint32_t> expected(77, before);
            expected[0] = before ? row.ifOn : row.ifOff;
            EXPECT_EQ(WordsAfter(ProfileCategory::Workarounds, row.parameters, before), expected);
        }
    }

    struct Place {
        ProfileCategory category;
        uint64_t key;
        uint32_t word, bit;
    };
    constexpr auto kOfAdapter = ProfileCategory::Workarounds, kOfApplication = ProfileCategory::ApplicationWorkarounds;
    for (const Place& place : {Place{kOfAdapter, 0xF7528804A35C1349, 40, 0},
                               {kOfAdapter, 0x856238EE9466E207, 74, 0},
                               {kOfApplication, 0x5C4A2C29579CD969, 75, 0},
                               {kOfApplication, 0x9DC048C6FA8DDE80, 75, 31},
                               {kOfApplication, 0x89304E05826B9880, 76, 22}}) {
        std::vector<uint32_t> expected(77);
        expected[place.word] = 1u << place.bit;
        EXPECT_EQ(WordsAfter(place.category, {{place.key, 1}}), expected);
    }
}

TEST(ProfileParameters, HaveAKeyForEachFlag) {
    std::set<uint64_t> keys;
    size_t count = 0, changeable = 0;
    const auto add = [&](uint32_t mask, std::initializer_list<uint64_t> ofWord) {
        keys.insert(ofWord);
        count += ofWord.size();
        changeable += std::popcount(mask);
    };
#define KEYS(mask, ...) add(mask, {__VA_ARGS__});
#include "driver/layers/profile/library/parameter_keys.def"
#undef KEYS
    EXPECT_EQ(count, 2390u + 55);
    EXPECT_EQ(changeable, 1882u + 55);
    EXPECT_EQ(keys.size(), count);
}

TEST(ProfileParameters, SayHowShadersAreCompiled) {
    using OfShader = StageSettings::OfShader;
    constexpr uint32_t kNone = StageSettings::kNone;
    const auto onlyShaders = [](std::vector<OfShader> shaders) {
        StageSettings settings{.ofShaders = std::move(shaders)};
        settings.ofStages.fill(StageSettings::kOnlyOfShaders);
        return settings;
    };
    const StageSettings builtIn = onlyShaders({{5, 0xDBA3127ED9AB2EA4, 1}});
    struct Row {
        std::vector<ProfileParameter> program;
        StageSettings settings;
    };
    const Row rows[] = {
        {{}, {}},
        {{{1, 2}, {2, 0xABCDEF0123456789}, {3, 1}}, {.ofShaders = {{0, 0xABCDEF0123456789, 1}}}},
        {{{0, 1}, {3, 7}, {3, 8}, {0, 6}, {3, 9}}, {.ofStages = {kNone, 8, kNone, kNone, kNone, 9}}},
        // A shader without a stage is none, and leaves what was selected.
        {{{0, 5}, {2, 99}, {3, 1ull << 32 | 4}}, {.ofStages = {kNone, kNone, kNone, kNone, 4, kNone}}},
        {{{4, 1}, {1ull << 32 | 3, 1}, {1, 3}, {2, 5}, {2, 6}}, {.ofShaders = {{2, 5, kNone}, {2, 6, kNone}}}},
        // A value for nothing makes the whole program faulty.
        {{{3, 1}}, builtIn},
        {{{0, 1}, {3, 1}, {0, 7}, {3, 1}}, builtIn},
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(&row - rows);
        const ProfileMachine machine;
        host::Install(ForGame()).parameters[ProfileCategory::StageSettings] = row.program;
        const auto library = FindLibraryProfile(host::DefaultAdapterInfo(Family::Kin11));
        ASSERT_TRUE(library);
        EXPECT_EQ(FindStageSettings(library.get(), "thedivision"), row.settings);
    }
    EXPECT_EQ(FindStageSettings(nullptr, "TheDivision"), builtIn);
    EXPECT_EQ(FindStageSettings(nullptr, "FM").ofShaders.size(), 5u);
    for (const char* other : {"", "f", "TheDivision2", "Warhammer2"})
        EXPECT_EQ(FindStageSettings(nullptr, other), StageSettings()) << other;
}

}  // namespace
