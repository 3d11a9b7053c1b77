#include "driver/applications/stage_settings.h"

#include "driver/applications/same_name.h"
#include "driver/layers/profile/library/library_profile.h"

#include <algorithm>
#include <optional>

namespace {

// --- the driver's own ----------------------------------------------------------------------------------------------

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

StageSettings BuiltInSettings(std::string_view application) {
    StageSettings settings;
    for (const auto& [name, shader] : kBuiltIn)
        if (IsSameName(name, application)) settings.ofShaders.push_back(shader);
    if (!settings.ofShaders.empty()) settings.ofStages.fill(StageSettings::kOnlyOfShaders);
    return settings;
}

// --- the library's -------------------------------------------------------------------------------------------------

// The records are steps of a program, whose last ones say what the next ones are about.
enum class Step : uint64_t { SelectStage, BeginShaders, SelectShader, SetValue };

std::optional<uint32_t> StageOf(uint64_t identifier) {
    constexpr uint8_t kStages[] = {1, 0, 2, 3, 4, 5};
    return identifier - 1 < std::size(kStages) ? std::optional<uint32_t>(kStages[identifier - 1]) : std::nullopt;
}

// Nothing when the program is faulty.
std::optional<StageSettings> Run(const std::vector<ProfileParameter>& program) {
    StageSettings settings;
    uint32_t* selected = nullptr;
    std::optional<uint32_t> stage;  // of the next shaders
    for (const auto& [key, value] : program) {
        switch (Step{key}) {
            case Step::SelectStage: {
                const auto ofStage = StageOf(value);
                selected = ofStage ? &settings.ofStages[*ofStage] : nullptr;
                stage.reset();
                break;
            }
            case Step::BeginShaders:
                stage = StageOf(value);
                break;
            case Step::SelectShader:
                if (stage) selected = &settings.ofShaders.emplace_back(*stage, value).value;
                break;
            case Step::SetValue:
                if (!selected) return std::nullopt;
                *selected = static_cast<uint32_t>(value);
                break;
        }
    }
    return settings;
}

}  // namespace

StageSettings FindStageSettings(const LibraryProfile* library, std::string_view application) {
    const auto program = library ? FetchParameters(*library, ProfileCategory::StageSettings) : ProfileParameters();
    const auto settings = program.areComplete ? Run(program.records) : std::nullopt;
    return settings ? *settings : BuiltInSettings(application);
}
