// Settings for the compilation of single shaders, or of all of one stage.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

struct StageSettings {
    static constexpr uint32_t kNone = 0xFFFFFFFF;           // also for all others, where single shaders have one
    static constexpr uint32_t kOnlyOfShaders = 0xFFFFFFFE;  // the driver decides for all others

    struct OfShader {
        uint32_t stage;
        uint64_t shader;  // its hash
        uint32_t value = kNone;

        friend bool operator==(const OfShader&, const OfShader&) = default;
    };

    // By shader types, as everywhere.
    std::array<uint32_t, 6> ofStages{kNone, kNone, kNone, kNone, kNone, kNone};
    std::vector<OfShader> ofShaders{};

    friend bool operator==(const StageSettings&, const StageSettings&) = default;
};

// Those that the driver knows for an application.
StageSettings BuiltInStageSettings(std::string_view application);
