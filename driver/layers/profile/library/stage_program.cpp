#include "driver/layers/profile/library/stage_program.h"

#include "driver/layers/profile/library/library_profile.h"

#include <optional>

namespace {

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
    return settings ? *settings : BuiltInStageSettings(application);
}
