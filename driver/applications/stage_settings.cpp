/*
 * Collects an application's built-in rows into settings, which equal default ones where it has no
 * row.
 */
#include "driver/applications/stage_settings.h"

#include "platform/same_name.h"

namespace {

constexpr uint32_t kPixel = 0, kCompute = 5;

struct BuiltInRow {
    std::string_view application;
    StageSettings::OfShader shader;
};
constexpr BuiltInRow kBuiltIn[] = {
    {"fm", {kPixel, 0x3228D11FD81F6088, 1}}, {"fm", {kPixel, 0xA5CC80CA8DCC6EF7, 1}},
    {"fm", {kPixel, 0x878371D5C936C7EE, 1}}, {"fm", {kPixel, 0xD4617E35CB828F1D, 1}},
    {"fm", {kPixel, 0x3F21C15D49B6B5E8, 1}}, {"TheDivision", {kCompute, 0xDBA3127ED9AB2EA4, 1}},
};

}  // namespace

StageSettings BuiltInStageSettings(std::string_view application) {
    StageSettings settings;
    for (const auto& [name, shader] : kBuiltIn)
        if (platform::IsSameName(name, application)) settings.ofShaders.push_back(shader);
    // Left at kNone, a stage would give kNone to all its other shaders as soon as one has a value;
    // this way they keep the usual value.
    if (!settings.ofShaders.empty()) settings.ofStages.fill(StageSettings::kOnlyOfShaders);
    return settings;
}
