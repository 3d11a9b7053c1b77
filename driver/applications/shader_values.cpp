/*
 * Gives out what single shaders get of their own, found by the hash of their code. The constructor
 * picks its application's rows from fixed tables once, so that the const lookups later read
 * nothing but the object's own members. The order of compiles alone comes from a table that holds
 * for all applications.
 */
#include "driver/applications/shader_values.h"

#include "driver/applications/identity.h"
#include "driver/applications/stencil_shaders.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/products.h"

#include <algorithm>

namespace {

struct Row {
    App app;
    uint64_t shader;
    uint32_t value;
};
constexpr Row kWidths[] = {
    {App::Battlefield5, 0xF5F4020BD44427B6, 32},          {App::AssassinsCreedOrigins, 0xC6D000056C13A255, 32},
    {App::AssassinsCreedOdyssey, 0xE4FBFF3C2545205D, 32}, {App::Anthem, 0x943FEE18B293D794, 32},
    {App::BattlefrontII, 0x7A952B7DAF0E2E72, 32},         {App::BattlefrontII, 0x7A325BDDD13B690A, 32},
    {App::MankindDivided, 0xBAD191B0F5B57F5A, 32},        {App::RainbowSixSiege, 0xD7B2715EC9A0DF8D, 8},
};

// These two gain from constants that spare little, but for some of their shaders.
constexpr uint32_t kEvenLittle = 5;
constexpr Row kSavings[] = {
    {App::Fortnite, 0xE9819DF107EC7B1D, 3},
    {App::Fortnite, 0xCD318C61CA2A69C7, 1},
    {App::NeedForSpeedPayback, 0x9750D9E75B19E471, StageSettings::kNone},
};

// By how late they are needed, as it was found out for games that create all shaders at once.
struct OrderRow {
    uint64_t shader;
    uint32_t place;
};
constexpr OrderRow kOrder[] = {{0x6D1B69A5DC614186, 0}};

bool GainsFromConstants(const AdapterInfo& info) {
    return info.RenderCoreFamily() != Family::Kin9 ||
           !products::kGainNothingFromConstants.Has(info.Get(adapter_info::kProductFamily));
}

}  // namespace

ShaderValues::ShaderValues(const AdapterInfo& info, App app, const StageSettings& settings)
    : savings(settings), stencil(FindStencilShaders(info, ApplicationName())) {
    constexpr uint32_t kPixel = 0;
    for (const auto& [itsApp, shader, lanes] : kWidths)
        if (itsApp == app) widths[shader] = static_cast<uint8_t>(lanes);
    if ((app != App::Fortnite && app != App::NeedForSpeedPayback) || !GainsFromConstants(info)) return;
    // Replaces what the caller's settings had for the pixel stage.
    savings.ofStages[kPixel] = kEvenLittle;
    // These go behind the caller's rows, and LeastSavingOf takes the first match, so the caller's
    // value for the same shader wins.
    for (const auto& [itsApp, shader, saving] : kSavings)
        if (itsApp == app) savings.ofShaders.push_back({kPixel, shader, saving});
}

uint32_t ShaderValues::WidthOf(uint64_t shader) const {
    const auto found = widths.find(shader);
    return found == widths.end() ? 0 : found->second;
}

// With the built-in values, Fortnite's pixel shader 0xE9819DF107EC7B1D gets 3 and one that isn't
// named gets 5. A stage for which nothing has a value gives the usual one.
uint32_t ShaderValues::LeastSavingOf(uint32_t stage, uint64_t shader, uint32_t usual) const {
    const uint32_t ofStage = savings.ofStages[stage];
    bool hasValue = ofStage != StageSettings::kNone;  // shaders may be named without any
    const StageSettings::OfShader* named = nullptr;
    for (const StageSettings::OfShader& one : savings.ofShaders) {
        if (one.stage != stage) continue;
        hasValue |= one.value != StageSettings::kNone;
        if (one.shader == shader && !named) named = &one;
    }
    if (!hasValue) return usual;
    // May be kNone, which then raises the bar to 0xFFFFFFFF instructions for this shader.
    if (named) return named->value;
    return ofStage == StageSettings::kOnlyOfShaders ? usual : ofStage;
}

// The complement turns the places around: 0 becomes 0xFFFFFFFF, 1 would become 0xFFFFFFFE, and a
// shader that isn't listed comes last with 0.
uint32_t ShaderValues::CompilePriorityOf(uint64_t shader) {
    const auto row = std::ranges::find(kOrder, shader, &OrderRow::shader);
    return row == std::end(kOrder) ? 0 : ~row->place;
}
