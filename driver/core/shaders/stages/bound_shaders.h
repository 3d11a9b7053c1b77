// The shaders that the next draw runs.
#pragma once

#include "driver/core/stage.h"

#include <array>
#include <cstdint>

namespace CORE {

struct PlacedProgram;
struct ShaderObject;

struct BoundShader {
    ShaderObject* shader = nullptr;
    PlacedProgram* program = nullptr;  // null: the stage is off
    uint32_t vertexSlots = 0;          // of an entry in the vertex space
};

struct BoundShaders {
    std::array<BoundShader, kGraphicsStages> stages;
    bool hasVertexShader = false;  // set by the application, whether or not there is a program yet
    bool drawsOneInstance = false;

    StageMask on = 0;              // stages that have a program,
    StageMask accessUavs = 0;      // those whose program reads or writes unordered-access views,
    StageMask countInstances = 0;  // those whose program depends on whether a draw has one instance or several,
    StageMask tryAgain = 0;        // and those for which the next draw may find a better one, or memory for one

    BoundShader& At(Stage stage) { return stages[static_cast<size_t>(stage)]; }
    const BoundShader& At(Stage stage) const { return stages[static_cast<size_t>(stage)]; }
    bool Has(Stage stage) const { return (on & MaskOf(stage)) != 0; }
};

}  // namespace CORE
