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
#include "driver/core/shaders/stages/scratch.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "driver/core/stage_traits.h"

#include <bit>

namespace CORE {
namespace {

// What the application has chosen for the interfaces of a shader.
struct ClassInstances {
    UINT count = 0;
    const UINT* interfaces = nullptr;
    const D3D11DDIARG_POINTERDATA* pointers = nullptr;
};

constexpr uint32_t kDataAlignment = 64;
constexpr uint32_t kSurfaces = 4;

SpaceNeed NeedOf(Stage stage, const BoundShader& bound) {
    SpaceNeed need{.commands = sizeof(StageCommands) + SizeOf<StateSip>,
                   .surfaces = (kSurfaces + 1) * sizeof(SurfaceState)};
    if (bound.program) need.dynamic = bound.program->compiled->interfaceDataSize + kDataAlignment;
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
}

// --- data that kernels find in the binding table ---------------------------------------------------------------------

// The program's own constants, as far as they don't stand in its code.
uint32_t PutImmediateConstants(Device& device, PlacedProgram* program) {
    if (!program || !program->immediateConstants.memory) return 0;
    ProgramData& data = program->immediateConstants;
    RelocateSurfaceState(device, data.surface, data.memory, 0, false);
    return AllocSurfaceState(device, data.surface);
}

// The GPU may still read what was written for other instances, so that these get a place of their own.
uint32_t PutInterfaceData(Device& device, Stage stage, const PlacedProgram* program, const ClassInstances& instances) {
    constexpr std::array kFill = {
        &CompilerInterface::fillPixelInterfaces,    &CompilerInterface::fillVertexInterfaces,
        &CompilerInterface::fillGeometryInterfaces, &CompilerInterface::fillHullInterfaces,
        &CompilerInterface::fillDomainInterfaces,   &CompilerInterface::fillComputeInterfaces};
    if (!program || program->compiled->interfaceDataSize == 0) return 0;
    StateHeap& heap = device.commands.dynamicHeap;
    const HeapSpace space = heap.Take(program->compiled->interfaceDataSize, kDataAlignment);
    const PfnFillInterfaceData fill = device.compiler->functions.*kFill[static_cast<size_t>(stage)];
    fill(program->compiled, instances.count, instances.interfaces, instances.pointers, space.cpu);

    SurfaceState surface = DataBuffer(program->compiled->interfaceDataSize, MemoryControl(device, *heap.memory));
    surface.SetAddress(heap.Address(space.offset));
    return AllocSurfaceState(device, surface);
}

// A tool that has put kernels of its own in the place of the driver's may choose again whenever they are bound, and
// give them a buffer.
uint32_t PutToolBuffer(Device& device, Stage stage, PlacedProgram* program) {
    if (!device.tool || !program || !program->toolValue) return 0;
    uint32_t* const kernel = &program->commands.dwords[PartsOf(stage).kernelAt];
    GpuAllocation* const buffer = device.tool->KernelBound(program->toolValue, *kernel);
    if (!buffer) return 0;
    SurfaceState surface = DataBuffer(static_cast<uint32_t>(buffer->surfaceSize), MemoryControl(device, *buffer));
    RelocateSurfaceState(device, surface, *buffer, 0, true);
    return AllocSurfaceState(device, surface);
}

// Code that the GPU runs by itself, and the data that it finds at the first entry of every table.
void BindSystemRoutine(Device& device) {
    SystemRoutineMemory& routine = device.compiler->systemRoutine;
    if (!routine.code) return;
    ReferenceAllocation(device, routine.code, false);
    device.commands.stream.Write(StateSip{AddressOf(routine.code)});
    if (!routine.data) return;
    SurfaceState surface;
    surface.MakeBuffer(SurfaceFormat::R32_FLOAT, sizeof(float),
                       static_cast<uint32_t>(routine.data.surfaceSize / sizeof(float)));
    RelocateSurfaceState(device, surface, routine.data, 0, true);
    const uint32_t offset = AllocSurfaceState(device, surface);
    for (uint32_t stage = 0; stage < kGraphicsStages; ++stage)
        SetTableEntry(device, Stage(stage), kNullTargetIndex, offset);
}

// Entries of the table that the program can reach: nobody else's have to be written.
class TableReach {
public:
    TableReach(Stage stage, const CompiledProgram& program) {
        if (stage == Stage::Pixel) Add(kNullTargetIndex, kFirstTargetIndex + kRenderTargets);
        for (uint32_t i = 0; i < program.usedViews.size(); ++i)
            AddSlots(kFirstResourceIndex + 32 * i, program.usedViews[i]);
        AddSlots(kFirstUavIndex, program.usedUavs);
        AddSlots(kFirstConstantBufferIndex, program.usedConstantBuffers);
        if (!program.immediateConstants.empty()) AddSlots(kImmediateConstantsIndex, 1);
        if (program.interfaceDataSize) AddSlots(kInterfaceDataIndex, 1);
    }

    void Add(uint32_t from, uint32_t to) {
        first = std::min(first, from);
        end = std::max(end, to);
    }
    uint32_t first = BindingTable::kEntries, end = 0;

private:
    void AddSlots(uint32_t index, uint64_t slots) {
        if (slots) Add(index + std::countr_zero(slots), index + std::bit_width(slots));
    }
};

void SetReach(Device& device, Stage stage, const PlacedProgram* program) {
    if (!program) return;
    TableReach reach(stage, *program->compiled);
    if (device.tool) reach.Add(kToolBufferIndex, kToolBufferIndex + 1);
    if (device.compiler->systemRoutine.data) reach.Add(kNullTargetIndex, kNullTargetIndex + 1);
    SetTableReach(device, stage, std::min(reach.first, reach.end), reach.end);
}

// --- constants in registers ------------------------------------------------------------------------------------------

void PushConstantsOf(Device& device, Stage stage, const PlacedProgram* program) {
    PushedConstants& pushed = device.bindings.At(stage).pushed;
    pushed.vectors = program ? program->compiled->pushed : std::span<const PushedVector>();
    if (stage == Stage::Pixel) {
        const auto* const pixel = program ? &program->As<CompiledPixelProgram>() : nullptr;
        pushed.driverCount = pixel && pixel->wantsDriverConstant;
        pushed.describedUavs = pixel && pixel->usesUavTable ? pixel->usedUavs : 0;
        pushed.needsAny = pixel && device.adapter.info.Has(adapter_info::kNoEmptyPixelConstants);
    }
    device.marks.driverConstantsDirty |= MaskOf(stage);
    device.marks.cbRangesDirty |= MaskOf(stage);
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

    SetTableEntry(device, stage, kToolBufferIndex, PutToolBuffer(device, stage, bound.program));
    WriteCommands(device, stage, bound);
    if (stage == Stage::Pixel) BindSystemRoutine(device);
    if (stage == Stage::Geometry) WriteStreamOutput(device, bound.shader);
    SetTableEntry(device, stage, kImmediateConstantsIndex, PutImmediateConstants(device, bound.program));
    SetTableEntry(device, stage, kInterfaceDataIndex,
                  instances ? PutInterfaceData(device, stage, bound.program, *instances) : 0);
    SetReach(device, stage, bound.program);
    PushConstantsOf(device, stage, bound.program);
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

// --- the compute stage -----------------------------------------------------------------------------------------------

namespace {

// Null when the shader can't run; failures are reported.
PlacedProgram* ComputeProgramOf(Device& device, ShaderObject& shader, ComputeCommands& commands) {
    constexpr uint32_t kScratchAt = 1;
    PlacedProgram* const program = WaitForProgram(device, shader);
    if (!program || !program->compiled->HasKernel()) return nullptr;
    commands = ComputeCommandsOf(device, *program);
    const uint64_t scratch = ComputeScratchOf(device.adapter.info, program->compiled->scratchPerThread).size;
    return Failed(PlaceScratch(device, shader.scratch, scratch, &commands.threads[kScratchAt])) ? nullptr : program;
}

void SetComputeShader(Device& device, D3D10DDI_HSHADER hShader, std::span<const UINT> interfaces,
                      std::span<const D3D11DDIARG_POINTERDATA> pointers) {
    BoundCompute& compute = device.compute;
    compute = {.shader = ShaderFrom(hShader), .samplerTable = compute.samplerTable};
    if (!compute.shader) return;
    PlacedProgram* const program = ComputeProgramOf(device, *compute.shader, compute.commands);
    if (!program) return;

    const SpaceNeed need{.dynamic = program->compiled->interfaceDataSize + kDataAlignment,
                         .surfaces = (kSurfaces + 1) * sizeof(SurfaceState)};
    if (!BeginComputeCall(device, need)) return;
    const ClassInstances instances{static_cast<UINT>(interfaces.size()), interfaces.data(), pointers.data()};
    SetTableEntry(device, Stage::Compute, kImmediateConstantsIndex, PutImmediateConstants(device, program));
    SetTableEntry(device, Stage::Compute, kInterfaceDataIndex,
                  interfaces.empty() ? 0 : PutInterfaceData(device, Stage::Compute, program, instances));
    compute.program = program;
}

}  // namespace

void DDI_CALL CsSetShader(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader) {
    RecordForDispatch<SetComputeShader>(DeviceFrom(hDevice), hShader, std::span<const UINT>(),
                                        std::span<const D3D11DDIARG_POINTERDATA>());
}

void DDI_CALL CsSetShaderWithIfaces(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader, UINT numClassInstances,
                                    const UINT* pIfaces, const D3D11DDIARG_POINTERDATA* pPointerData) {
    const size_t count = pIfaces && pPointerData ? numClassInstances : 0;
    RecordForDispatch<SetComputeShader>(DeviceFrom(hDevice), hShader, std::span(pIfaces, count),
                                        std::span(pPointerData, count));
}

}  // namespace CORE
