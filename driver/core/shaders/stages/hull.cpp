// The hull stage comes with the tessellator, which is on exactly as long as there is a hull program.
#include "driver/adapter/adapter.h"
#include "driver/core/device/device.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "driver/core/state/pipeline_facts.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

void PrepareHull(const Device& device, const PlacedProgram& placed, CommandWriter commands) {
    const auto& program = placed.As<CompiledHullProgram>();
    // HullStage has to stay in front of Tessellator, because RepeatHullStage sends only the
    // beginning of these ready commands, as long as one HullStage.
    commands.Write(HullStage{.program = StageProgramOf(device, placed, program.input),
                             .dispatchMode = kHullDispatchMode[program.dispatchMode],
                             .instances = program.instances,
                             .singleProgramFlow = kSingleProgramFlow[program.programFlow],
                             .vertexHandles = program.includesVertexHandles,
                             .primitiveId = program.includesPrimitiveId},
                   Tessellator{.enabled = true,
                               .domain = static_cast<uint32_t>(program.domain),
                               .output = static_cast<uint32_t>(program.topology),
                               .partitioning = kPartitioning[static_cast<size_t>(program.partitioning)]});
}
constexpr auto kWithoutHull = Join(kUnboundHullStage, Tessellator{});

void NoteHull(Device& device, const CompiledProgram* program) {
    // Only some adapters need the count of patch points. On all others it stays 0 whatever program
    // is bound, as it does without a hull program.
    const bool matters = program && device.info.Has(adapter_info::kPatchesOfHullShader);
    const uint32_t points = matters ? static_cast<const CompiledHullProgram*>(program)->inputControlPoints : 0;
    device.facts.patchPoints.Set(device.marks.stateDirty, static_cast<uint8_t>(points));
}

// Finer or coarser tessellation than the application asks for.
void FitHull(const Device& device, const CompiledProgram&, VariantWish& wish) {
    const uint32_t percent = device.adapter.switches.tessellationPercent;
    // Both 0 and 100 leave the application's tessellation alone, so the wish stays as it was and
    // asks for no variant of its own.
    if (percent == 0 || percent == 100) return;
    // A setting of 50 becomes a scale of 0.5. It goes into the key as well as the options, so that
    // programs of different scales are told apart.
    wish.key.tessellationScale = wish.options.tessellationScale = static_cast<float>(percent) / 100;
}

}  // namespace

const StageParts kHullParts = {kWithoutHull, 5, KernelAt<3>, PrepareHull, NoteHull, FitHull, ThreadsOf};

bool RepeatsHullStage(const Device& device) {
    return device.shaders.Has(Stage::Hull) && device.info.Has(adapter_info::kForgetsHullStage);
}

void RepeatHullStage(Device& device) {
    // Tests for itself, so it may be called before any draw. The test also makes sure that the
    // stage has a hull program before its commands are read.
    if (!RepeatsHullStage(device)) return;
    const PlacedProgram* const program = device.shaders.At(Stage::Hull).program;
    // The size in bytes is divided by 4 to count dwords. The tessellator's commands behind them
    // aren't repeated.
    device.commands.stream.WriteReady(std::span(program->commands.dwords).first(SizeOf<HullStage> / sizeof(uint32_t)));
}

}  // namespace CORE
