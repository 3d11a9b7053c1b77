/*
 * Turns a compiled domain program into the ready commands of its stage, and offers this with the
 * stage's other hooks as kDomainParts.
 */
#include "driver/core/device/device.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

void PrepareDomain(const Device& device, const PlacedProgram& placed, CommandWriter commands) {
    const auto& program = placed.As<CompiledDomainProgram>();
    // The second kernel is optional: without kernels[1], its address is written as 0 and
    // offsets[1] isn't used.
    const bool hasSecond{program.kernels[1]};
    commands.Write(DomainStage{.program = StageProgramOf(device, placed, program.input),
                               .output = StageOutputOf(program.output),
                               .secondKernel = hasSecond ? AddressOf(*placed.memory, placed.offsets[1]) : 0,
                               .dispatchMode = kDomainDispatchMode[program.dispatchMode],
                               .computeW = program.computesW,
                               .cacheDisable = program.disablesCache || device.info.Has(adapter_info::kNoDomainCache)});
}
constexpr auto kWithoutDomain = Join(kUnboundDomainStage);

// No pipeline fact and no variant depends on the domain program, so both hooks are empty and only
// fill their places in kDomainParts.
void NoteDomain(Device&, const CompiledProgram*) {}
void FitDomain(const Device&, const CompiledProgram&, VariantWish&) {}

}  // namespace

const StageParts kDomainParts = {kWithoutDomain, 4, KernelAt<1, 9>, PrepareDomain, NoteDomain, FitDomain, ThreadsOf};

}  // namespace CORE
