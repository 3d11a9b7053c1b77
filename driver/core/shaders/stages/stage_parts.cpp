/*
 * Builds what the graphics stages have in common when a compiled program becomes commands.
 * PrepareCommands looks up the stage's entry in kStageParts and lets it fill program.commands, and
 * that entry can take its shared fields from StageProgramOf and StageOutputOf, as the vertex stage
 * does. LastThread stands behind both the command and ThreadsOf, so the limit in the command and
 * the count of threads agree.
 */
#include "driver/core/shaders/stages/stage_parts.h"

#include "driver/core/device/device.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

// Kin11 runs as many threads as the adapter says, whatever the program would like.
uint32_t LastThread(const Device& device, const CompiledProgram& program) {
    if constexpr (kFamily == Family::Kin11) {
        const uint32_t threads = device.info.Get(adapter_info::kStageThreads)[program.stage];
        // Zero means that the adapter gives no number. Subtracting from it would wrap, so the
        // program's own limit holds.
        if (threads != 0) return threads - 1;
    }
    return program.maximumThreads;
}

}  // namespace

const std::array<const StageParts*, kGraphicsStages> kStageParts = {&kPixelParts, &kVertexParts, &kGeometryParts,
                                                                    &kHullParts, &kDomainParts};

StageProgram StageProgramOf(const Device& device, const PlacedProgram& program, const VertexInput& input) {
    const CompiledProgram& compiled = *program.compiled;
    return {.enabled = true,
            .statistics = true,
            .accessesUav = compiled.accessesUavs,
            .kernel = AddressOf(*program.memory, program.offsets[0]),
            .scratchBytes = compiled.scratchPerThread,
            .lastThread = LastThread(device, compiled),
            .grfStart = compiled.kernels[0].grfStart,
            .urbReadLength = input.readLength,
            .urbReadOffset = input.readOffset};
}

StageOutput StageOutputOf(const VertexOutput& output) {
    return {output.readLength, output.readOffset, output.clipMask, output.cullMask};
}

uint64_t ThreadsOf(const Device& device, const CompiledProgram& program) {
    // Widened before adding, so that even a last thread of UINT32_MAX can't wrap to a count of 0.
    return uint64_t{LastThread(device, program)} + 1;
}

void PrepareCommands(const Device& device, PlacedProgram& program) {
    // Stages past the graphics ones have no entry in kStageParts.
    if (program.compiled->stage >= kGraphicsStages) return;
    const Stage stage{static_cast<uint8_t>(program.compiled->stage)};
    PartsOf(stage).prepare(device, program, CommandWriter(program.commands.dwords.data()));
}

}  // namespace CORE
