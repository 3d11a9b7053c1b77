// How many lanes the threads of pixel and compute shaders have. The profiler measures that and chooses, unless the
// application's profile knows better (ShaderValues). Its modes are sets of kernels that may run, or for compute shaders
// the one kernel that there is.
#pragma once

#include "driver/core/shaders/shader_object.h"
#include "driver/profiler/shader_record.h"

namespace CORE {

struct VariantWish;

// LaneWidth bits of the kernels that a pixel or compute program has.
uint32_t KernelWidths(const CompiledProgram& program);

// The mode in which it runs with those that it may use.
uint32_t WidthModeOf(const PlacedProgram& program);

// --- for a shader that has got its own program, on any thread ------------------------------------------------------

void NoteNaturalWidth(ShaderObject& shader);

// Whether it may have to be compiled again for the sake of its width.
bool MayChangeWidth(const ShaderObject& shader);

// --- for binding shaders that the profiler knows -------------------------------------------------------------------

void AskForWidth(const ShaderObject& shader, VariantWish& wish);
bool ChangeWidth(Device& device, ShaderObject& shader, PlacedProgram& program);

// Whether the shader should run in another mode, or in none that was chosen. That may last until a program is compiled.
inline bool IsWidthDue(const ShaderObject& shader) {
    const Profiler::ShaderModes& width = shader.tuned->width;
    return width.chosen == Profiler::kNoMode ? shader.variants.currentKey.widths != 0 : width.running != width.chosen;
}

// Whether the shader runs as it should, so that binding it again would change nothing.
inline bool HasItsWidth(const ShaderObject& shader) {
    return !shader.tuned || shader.tuned->width.rightFor == shader.tuned->width.record->mode;
}

// Takes the profiler's mode, and adds what that needs beyond the shader's own program.
inline void AddWidth(const ShaderObject& shader, VariantWish& wish) {
    Profiler::ShaderModes& width = shader.tuned->width;
    width.chosen = width.Mode();
    if (width.chosen != Profiler::kNoMode && width.chosen != width.natural) [[unlikely]]
        AskForWidth(shader, wish);
}

// Before a program is bound: pixel programs leave out the kernels that are too wide. While nothing is decided they run
// as they were compiled, and one that fits what is bound may be wider than the shader's own. Says whether others run
// than before.
inline bool FitWidth(Device& device, ShaderObject& shader, PlacedProgram& program) {
    Profiler::ShaderModes& width = shader.tuned->width;
    const bool isFit = width.chosen == Profiler::kNoMode ? program.widths == kAllLanes : width.running == width.chosen;
    const bool changes = !(isFit && program.widthMode == width.running) && ChangeWidth(device, shader, program);
    const uint32_t mode = width.Mode();  // any thread may have changed it since it was asked for
    width.rightFor = width.chosen == mode && !IsWidthDue(shader) ? mode : Profiler::ShaderModes::kLooksAgain;
    return changes;
}

}  // namespace CORE
