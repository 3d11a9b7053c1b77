#include "driver/core/device/device.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

void Prepare(const Device& device, const PlacedProgram& placed, CommandWriter commands) {
    const auto& program = placed.As<CompiledDomainProgram>();
    const bool hasSecond{program.kernels[1]};
    commands.Write(DomainStage{.program = StageProgramOf(device, placed, program.input),
                               .output = StageOutputOf(program.output),
                               .secondKernel = hasSecond ? AddressOf(*placed.memory, placed.offsets[1]) : 0,
                               .dispatchMode = kDomainDispatchMode[program.dispatchMode],
                               .computeW = program.computesW,
                               .cacheDisable = program.disablesCache || device.info.Has(adapter_info::kNoDomainCache)});
}
constexpr auto kUnbound = Join(kUnboundDomainStage);

void Note(Device&, const CompiledProgram*) {}
void Fit(const Device&, const CompiledProgram&, VariantWish&) {}

}  // namespace

const StageParts kDomainParts = {kUnbound, 1, 4, Prepare, Note, Fit, ThreadsOf};

}  // namespace CORE
