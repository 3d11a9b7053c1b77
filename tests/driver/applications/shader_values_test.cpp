// What an application's profile wants of single shaders.
#include "driver/applications/shader_values.h"

#include "driver/applications/replacements.h"
#include "driver/applications/stencil_shaders.h"
#include "driver/common/hash.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/device_test.h"
#include "tests/shaders.h"

namespace {

constexpr uint32_t kPixel = 0, kVertex = 1, kUsual = 20;

ShaderValues ValuesFor(App app, uint32_t product, const StageSettings& settings = {}) {
    AdapterInfo info = host::DefaultAdapterInfo(Family::Kin9);
    info.Set(adapter_info::kProductFamily, product);
    return ShaderValues(info, app, settings);
}

TEST(ShaderValues, DependOnTheApplication) {
    EXPECT_EQ(ValuesFor(App::RainbowSixSiege, 19).WidthOf(0xD7B2715EC9A0DF8D), 8u);
    EXPECT_EQ(ValuesFor(App::BattlefrontII, 19).WidthOf(0x7A325BDDD13B690A), 32u);
    EXPECT_EQ(ValuesFor(App::Anthem, 19).WidthOf(0x7A325BDDD13B690A), 0u);

    constexpr uint64_t kListed = 0xE9819DF107EC7B1D;
    const ShaderValues fortnite = ValuesFor(App::Fortnite, 19);
    EXPECT_EQ(fortnite.LeastSavingOf(kPixel, kListed, kUsual), 3u);
    EXPECT_EQ(fortnite.LeastSavingOf(kPixel, 1, kUsual), 5u);
    EXPECT_EQ(fortnite.LeastSavingOf(kVertex, kListed, kUsual), kUsual);
    EXPECT_EQ(ValuesFor(App::Fortnite, 23).LeastSavingOf(kPixel, kListed, kUsual), kUsual);

    StageSettings settings{.ofShaders = {{kPixel, 7}}};
    EXPECT_EQ(ValuesFor(App::None, 19, settings).LeastSavingOf(kPixel, 7, kUsual), kUsual) << "named without a value";
    settings.ofShaders = {{kPixel, 7, 1}};
    EXPECT_EQ(ValuesFor(App::None, 19, settings).LeastSavingOf(kPixel, 8, kUsual), StageSettings::kNone);
    EXPECT_EQ(ValuesFor(App::None, 19, settings).LeastSavingOf(kVertex, 8, kUsual), kUsual);
    settings.ofStages = {StageSettings::kOnlyOfShaders, 9, 0, 0, 0, 0};
    const ShaderValues other = ValuesFor(App::None, 19, settings);
    EXPECT_EQ(other.LeastSavingOf(kPixel, 7, kUsual), 1u);
    EXPECT_EQ(other.LeastSavingOf(kPixel, 8, kUsual), kUsual);
    EXPECT_EQ(other.LeastSavingOf(kVertex, 7, kUsual), 9u);

    EXPECT_EQ(ShaderValues::CompilePriorityOf(0x6D1B69A5DC614186), UINT32_MAX);
    EXPECT_EQ(ShaderValues::CompilePriorityOf(1), 0u);
}

TEST(StencilShaders, AreThoseOfTheirGame) {
    AdapterInfo info = host::DefaultAdapterInfo(Family::Kin9);
    info.Set(adapter_info::kProductFamily, 19u);
    const StencilShaders* const some = FindStencilShaders(info, "bf4");
    const StencilShaders* const others = FindStencilShaders(info, "three_kingdoms");
    ASSERT_TRUE(some && others);
    EXPECT_TRUE(some->Gains(0x100000000 + 0x87F80B59));
    EXPECT_FALSE(some->Gains(0));
    EXPECT_FALSE(others->Gains(0x2EF16624));
    EXPECT_TRUE(others->Gains(1));
    EXPECT_FALSE(FindStencilShaders(info, "BF4"));
    info.Set(adapter_info::kProductFamily, 18u);
    EXPECT_FALSE(FindStencilShaders(info, "bf4"));
}

TEST(ShaderReplacements, TakeThePlaceOfWhatTheyWereMadeFor) {
    const AssembledShader theirs = PixelShader(1), ours = PixelShader(2);
    const uint64_t hash = HashDwords64(theirs.tokens);
    const auto length = static_cast<uint32_t>(theirs.tokens.size());
    const ShaderReplacement rows[] = {{App::Anthem, length, hash, {}},
                                      {App::Control, length, hash, ours.tokens},
                                      {App::CodeVein, length + 1, hash, ours.tokens},
                                      {App::ReLegion, 0, hash, ours.tokens}};
    const auto isReplaced = [&](App app) { return CodeFor(rows, app, theirs.Code()) == ours.Code(); };
    EXPECT_TRUE(isReplaced(App::Control));
    EXPECT_TRUE(isReplaced(App::ReLegion));
    EXPECT_FALSE(isReplaced(App::Anthem));
    EXPECT_FALSE(isReplaced(App::CodeVein));
    EXPECT_EQ(CodeFor(rows, App::Control, ours.Code()), ours.Code());
}

}  // namespace
