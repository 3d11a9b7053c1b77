// How many lanes the threads of pixel and compute shaders have. The profiler measures that and chooses. Its modes are
// sets of kernels that may run, or for compute shaders the one kernel that there is.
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

// Whether the shader runs in another mode than it should. That may last until a program is compiled.
inline bool IsWidthDue(const ShaderObject& shader) {
    return shader.tuned->width.running != shader.tuned->width.chosen;
}

// Whether the shader runs as it should, so that binding it again would change nothing.
inline bool HasItsWidth(const ShaderObject& shader) {
    return !shader.tuned || shader.tuned->width.rightFor == shader.tuned->width.record->mode;
}

// Chooses the mode, and adds what that takes beyond the shader's own program.
inline void AddWidth(const ShaderObject& shader, VariantWish& wish) {
    Profiler::ShaderModes& width = shader.tuned->width;
    width.chosen = width.Wanted();
    if (width.chosen != width.natural) [[unlikely]]
        AskForWidth(shader, wish);
}

// Before a program is bound: pixel programs leave out the kernels that are too wide. Says whether others run than
// before.
inline bool FitWidth(Device& device, ShaderObject& shader, PlacedProgram& program) {
    Profiler::ShaderModes& width = shader.tuned->width;
    const bool isRight = program.widthMode == width.chosen && !IsWidthDue(shader);
    const bool changes = !isRight && ChangeWidth(device, shader, program);
    width.NoteRunning();
    return changes;
}

}  // namespace CORE
