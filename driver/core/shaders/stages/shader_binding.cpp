// The functions that set a shader. What an application calls only marks the stage; these run when a draw has chosen a
// program, and write all that it needs.
#include "driver/core/bindings/bindings.h"
#include "driver/core/bindings/surface_states.h"
#include "driver/core/cmdbuf/compute_call.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/device/tool_link.h"
#include "driver/core/shaders/compiler/shader_compiler.h"
#include "driver/core/shaders/stages/program_choice.h"
#include "driver/core/shaders/stages/program_data.h"
#include "driver/core/shaders/stages/scratch.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "driver/core/stage_traits.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

SpaceNeed NeedOf(Stage stage, const BoundShader& bound) {
    SpaceNeed need = ProgramDataNeed(bound.program);
    need.commands += sizeof(StageCommands) + SizeOf<StateSip>;
    if (stage == Stage::Geometry) need.commands += kStreamOutputBytes;
    return need;
}

// --- commands --------------------------------------------------------------------------------------------------------

void WriteCommands(Device& device, Stage stage, const BoundShader& bound) {
    const std::span<const uint32_t> unbound = PartsOf(stage).unbound;
    CommandStream& stream = device.commands.stream;
    if (!bound.program) return stream.WriteReady(unbound);
    ReferenceAllocation(device, *bound.program->memory, false);
    if (bound.program->compiled->scratchPerThread) ReferenceAllocation(device, bound.shader->scratch.memory, true);
    stream.WriteReady(std::span(bound.program->commands.dwords).first(unbound.size()));
    LogKernels(device, stage, *bound.program);
}

// Code that the GPU runs by itself, and the data that it finds at the first entry of every table, unless the pixel
// stage has the depth surface there.
void BindSystemRoutine(Device& device) {
    PointToSystemRoutine(device);
    SystemRoutineMemory& routine = device.compiler->systemRoutine;
    if (!routine.data) return;
    SurfaceState surface;
    surface.MakeBuffer(SurfaceFormat::R32_FLOAT, sizeof(float),
                       static_cast<uint32_t>(routine.data.surfaceSize / sizeof(float)));
    RelocateSurfaceState(device, surface, routine.data, 0, true);
    const uint32_t offset = AllocSurfaceState(device, surface);
    const StageMask taken = device.bindings.outputs.hasDepthStencil ? MaskOf(Stage::Pixel) : 0;
    ForEachStage(kAllGraphicsStages & ~taken,
                 [&](Stage stage) { SetTableEntry(device, stage, kNullTargetIndex, offset); });
}

// What the program can reach of its table. Nobody needs the rest.
void SetReach(Device& device, Stage stage, const PlacedProgram* program) {
    constexpr TableBlocks kSystemRoutine = 1u << kNullTargetIndex / 16;
    if (!program) return;
    SetTableReach(device, stage,
                  program->reachedBlocks | (device.compiler->systemRoutine.data ? kSystemRoutine : TableBlocks{}));
}

// --- constants in registers ------------------------------------------------------------------------------------------

void PushConstantsOf(Device& device, Stage stage, const PlacedProgram* program) {
    PushedConstants& pushed = device.bindings.At(stage).pushed;
    pushed.SetVectors(program ? program->compiled->pushed : std::span<const PushedVector>());
    if (stage == Stage::Pixel) {
        const auto* const pixel = program ? &program->As<CompiledPixelProgram>() : nullptr;
        pushed.driverCount = pixel && pixel->wantsDriverConstant;
        pushed.describedUavs = pixel && pixel->usesUavTable ? pixel->usedUavs : 0;
        pushed.needsAny = pixel && PixelsNeedConstants(device);
    }
    device.marks.driverConstantsDirty |= MaskOf(stage);
    device.marks.cbRangesDirty |= MaskOf(stage);
}

// Some adapters forget them.
void SendViewsAgain(Device& device, Stage stage, const PlacedProgram* program) {
    if (!device.info.Has(adapter_info::kResendsViews) || !program) return;
    const bool readsAny = program->compiled->usedViews != std::array<uint32_t, 4>{};
    if (readsAny) device.marks.stateDirty |= AllOf(TraitsOf(stage).resources);
}

// --- a stage ---------------------------------------------------------------------------------------------------------

void BindShader(D3D10DDI_HDEVICE hDevice, Stage stage, D3D10DDI_HSHADER hShader, const ClassInstances* instances) {
    Device& device = DeviceFrom(hDevice);
    const BoundShader& bound = device.shaders.At(stage);
    if (ShaderFrom(hShader) != bound.shader) ChooseProgram(device, stage, hShader);
    if (Failed(BeginGraphicsCall(device, NeedOf(stage, bound)))) {
        device.marks.stateDirty |= MaskOf(TraitsOf(stage).shader);
        return;
    }

    if (device.tool && bound.program)
        SetTableEntry(device, stage, kToolBufferIndex,
                      PutToolBuffer(device, *bound.program, bound.program->commands.dwords[PartsOf(stage).kernelAt]));
    WriteCommands(device, stage, bound);
    if (stage == Stage::Pixel) BindSystemRoutine(device);
    if (stage == Stage::Geometry) WriteStreamOutput(device, bound.shader);
    SetTableEntry(device, stage, kImmediateConstantsIndex, PutImmediateConstants(device, bound.program));
    SetTableEntry(device, stage, kInterfaceDataIndex,
                  instances ? PutInterfaceData(device, stage, bound.program, *instances) : 0);
    SetReach(device, stage, bound.program);
    PushConstantsOf(device, stage, bound.program);
    SendViewsAgain(device, stage, bound.program);
    device.marks.stageDirty &= ~MaskOf(stage);
}

}  // namespace

#define SHADER_FUNCTIONS(Prefix, stage)                                                           \
    void DDI_CALL Prefix##SetShader(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader) {         \
        BindShader(hDevice, stage, hShader, nullptr);                                             \
    }                                                                                             \
    void DDI_CALL Prefix##SetShaderWithIfaces(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader, \
                                              UINT numClassInstances, const UINT* pIfaces,        \
                                              const D3D11DDIARG_POINTERDATA* pPointerData) {      \
        const ClassInstances instances{numClassInstances, pIfaces, pPointerData};                 \
        BindShader(hDevice, stage, hShader, &instances);                                          \
    }
SHADER_FUNCTIONS(Ps, Stage::Pixel)
SHADER_FUNCTIONS(Vs, Stage::Vertex)
SHADER_FUNCTIONS(Gs, Stage::Geometry)
SHADER_FUNCTIONS(Hs, Stage::Hull)
SHADER_FUNCTIONS(Ds, Stage::Domain)
#undef SHADER_FUNCTIONS

}  // namespace CORE
