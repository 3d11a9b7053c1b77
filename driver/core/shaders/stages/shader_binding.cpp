// Binding a shader. What an application calls only marks the stage; this runs when a draw has chosen a program, and
// writes all that it needs.
#include "driver/core/bindings/draw_bindings.h"
#include "driver/core/cmdbuf/compute_call.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/cmdbuf/state_place.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/device/tool_link.h"
#include "driver/core/draw/kept_state.h"
#include "driver/core/resources/views/surface_states.h"
#include "driver/core/shaders/compiler/shader_compiler.h"
#include "driver/core/shaders/stages/program_choice.h"
#include "driver/core/shaders/stages/program_data.h"
#include "driver/core/shaders/stages/scratch.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "driver/core/stage_traits.h"
#include "driver/core/state/pipeline_facts.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

// Of all stages, but for the data of class instances.
constexpr uint32_t kStageBytes = sizeof(StageCommands) + SizeOf<PushConstants>;
constexpr SpaceNeed kNeed{.commands = kGraphicsStages * kStageBytes + SizeOf<StateSip> + kStreamOutputBytes,
                          .surfaces = kGraphicsStages * kProgramSurfaceBytes};

// --- commands --------------------------------------------------------------------------------------------------------

[[gnu::always_inline]] inline void WriteCommands(Device& device, Stage stage, const BoundShader& bound) {
    // The length of `unbound` is the number of dwords that the stage's commands take. Those of a
    // program are cut to it, so that both ways write the same amount.
    const std::span<const uint32_t> unbound = PartsOf(stage).unbound;
    CommandStream& stream = device.commands.stream;
    if (!bound.program) return stream.WriteReady(unbound);
    ReferenceAllocation(device, *bound.program->memory, false);
    if (bound.program->compiled->scratchPerThread) ReferenceAllocation(device, bound.shader->scratch, true);
    stream.WriteReady(std::span(bound.program->commands.dwords).first(unbound.size()));
    LogKernels(device, stage, *bound.program);
}

// Code that the GPU runs by itself, and the data that it finds at the first entry of every table, unless the pixel
// stage has the depth surface there.
void BindSystemRoutine(Device& device) {
    SystemRoutineMemory& routine = device.compiler->systemRoutine;
    if (!routine.code) [[likely]]
        return;
    PointToSystemRoutine(device);
    if (!routine.data) return;
    SurfaceState surface;
    surface.MakeBuffer(SurfaceFormat::R32_FLOAT, sizeof(float),
                       static_cast<uint32_t>(routine.data.surfaceSize / sizeof(float)));
    RelocateSurfaceState(device, surface, routine.data, 0, true);
    const uint32_t offset = AllocSurfaceState(device, surface);
    const StageMask taken = device.facts.hasDepthStencil ? MaskOf(Stage::Pixel) : 0;
    ForEachStage(kAllGraphicsStages & ~taken,
                 [&](Stage stage) { SetTableEntry(device, stage, kNullTargetIndex, offset); });
}

[[gnu::noinline]] void BindToolKernels(Device& device, Stage stage, PlacedProgram& program) {
    // A place of 0 means that there is no such kernel. PutToolBuffer gets the dword itself, as the
    // tool may put another kernel there, so this has to come before WriteCommands copies the
    // commands.
    for (uint32_t kernel = 0; kernel < program.toolValues.size(); ++kernel)
        if (const uint32_t place = PartsOf(stage).kernelAt(program, kernel))
            SetTableEntry(device, stage, ToolBufferIndex(stage, kernel),
                          PutToolBuffer(device, program.toolValues[kernel], program.commands.dwords[place]));
}

// What a program finds in its table beside what the application has bound, and how much of that it reaches. Nobody
// needs the rest.
[[gnu::always_inline]] inline void BindData(Device& device, Stage stage, PlacedProgram& program,
                                            const ClassInstances* instances) {
    // The division comes before the shift: the bit is that of the block of 16 entries in which the
    // index falls. Index 20 would give block 1 and the mask 2.
    constexpr TableBlocks kSystemRoutine = 1u << kNullTargetIndex / 16;
    if (device.tool) [[unlikely]]
        BindToolKernels(device, stage, program);
    const BindingTable& table = device.bindings.At(stage).table;
    // An entry left by an earlier program counts too: without constants the answer is 0, which
    // replaces it. The interface data below follow the same rule.
    if (!program.compiled->immediateConstants.empty() || table[kImmediateConstantsIndex])
        SetTableEntry(device, stage, kImmediateConstantsIndex, PutImmediateConstants(device, &program));
    if (instances || table[kInterfaceDataIndex])
        SetTableEntry(device, stage, kInterfaceDataIndex,
                      instances ? PutInterfaceData(device, stage, &program, *instances) : 0);
    SetTableReach(device, stage,
                  program.reachedBlocks | (device.compiler->systemRoutine.data ? kSystemRoutine : TableBlocks{}));
}

// --- constants -------------------------------------------------------------------------------------------------------

[[gnu::always_inline]] inline void SetConstantsOf(Device& device, Stage stage, PlacedProgram* program) {
    StageBindings& bindings = device.bindings.At(stage);
    // Without a program these become empty or null, so that nothing of the last one is used.
    // `pieces` points into the program, which must live as long as it is bound.
    bindings.usedConstants = program ? program->compiled->usedConstantBuffers & kAllConstantSlots : 0;
    bindings.surfaceConstants = program ? program->surfaceConstants & kAllConstantSlots : 0;
    PushedConstants& pushed = bindings.pushed;
    pushed.vectors = program ? program->compiled->pushed : std::span<const PushedVector>();
    pushed.pieces = program ? &program->pushed : nullptr;
    if (stage == Stage::Pixel) {
        const auto* const pixel = program ? &program->As<CompiledPixelProgram>() : nullptr;
        pushed.hasSampleCount = pixel && pixel->wantsSampleCount;
        pushed.describedUavs = pixel && pixel->usesUavTable ? pixel->usedUavs : 0;
        pushed.needsAny = pixel && PixelsNeedConstants(device);
    }
    // The constants can be copied as they are if the driver has nothing to add to them and the
    // device doesn't gather constants.
    const bool hasMore = pushed.hasSampleCount || !pushed.own.empty() || pushed.describedUavs || pushed.needsAny;
    pushed.areOnlyCopied = !hasMore && !device.traits.GathersConstants();
    // 0 bytes of commands stand for a need that isn't worked out yet. The program's is computed
    // once and kept, while the one of the device is reset here, since a stage has changed.
    if (program && program->needOfDraws.commands == 0) program->needOfDraws = NeedOfBindings(device, stage);
    device.bindings.needOfDraws.commands = 0;
    if (bindings.unreadyConstants) device.bindings.unreadyStages |= MaskOf(stage);
    device.marks.driverConstantsDirty |= MaskOf(stage);
    device.marks.cbRangesDirty |= MaskOf(stage);
}

// What is bound already may have to be read in another way.
void SetComparedViews(Device& device, Stage stage, const PlacedProgram* program) {
    if (!device.info.Has(adapter_info::kReadsComparedAsDepth)) return;
    StageBindings& bindings = device.bindings.At(stage);
    const ViewSlots compared = program ? program->compiled->comparedViews : ViewSlots();
    // With the same set of compared views, those sent before still hold. Otherwise the resource
    // groups of the stage are marked, so that they are sent again.
    if (std::exchange(bindings.comparedViews, compared) == compared) return;
    bindings.watchesViews = true;
    device.marks.stateDirty |= AllOf(TraitsOf(stage).resources);
}

// --- a stage ---------------------------------------------------------------------------------------------------------

// The caller has made room.
[[gnu::always_inline]] inline void Bind(Device& device, Stage stage, const ClassInstances* instances = nullptr) {
    const BoundShader& bound = device.shaders.At(stage);
    // The data come before the commands: a tool may change a dword in these, and the copy in the
    // stream must have it.
    if (bound.program) BindData(device, stage, *bound.program, instances);
    WriteCommands(device, stage, bound);
    if (stage == Stage::Pixel) BindSystemRoutine(device);
    if (stage == Stage::Geometry) WriteStreamOutput(device, bound.shader);
    SentState& sent = device.live.sent;
    // NoteProgram sets this bit. A stage that is marked without it gets its commands again but
    // keeps its constant setup.
    if (sent.newPrograms & MaskOf(stage)) SetConstantsOf(device, stage, bound.program);
    sent.newPrograms &= ~MaskOf(stage);
    // From the next time on, an inner stage without a shader takes the short way through
    // LeaveOutStage, until NoteProgram clears the bit.
    if (!bound.shader) sent.leftOut |= MaskOf(stage) & kInnerStages;
    SetComparedViews(device, stage, bound.program);
    device.marks.stageDirty &= ~MaskOf(stage);
}

template <Stage stage>
[[gnu::always_inline]] inline void BindIfMarked(Device& device) {
    if (!(device.marks.stageDirty & MaskOf(stage))) return;
    // A stage with class instances falls through both branches and stays marked, which BindShaders
    // takes as the sign to ask the runtime.
    if (device.live.sent.leftOut & MaskOf(stage))
        LeaveOutStage(device, stage);
    else if (!device.bindings.At(stage).hasClassInstances) [[likely]]
        Bind(device, stage);
}

// The runtime knows the instances.
void SetShader(Device& device, Stage stage, D3D10DDI_HSHADER hShader, const ClassInstances* instances) {
    // A shader that ChoosePrograms has taken already isn't chosen again.
    if (ShaderFrom(hShader) != device.shaders.At(stage).shader) ChooseProgram(device, stage, hShader);
    SpaceNeed need = ProgramDataNeed(device.shaders.At(stage).program);
    need.commands = kNeed.commands;
    if (Failed(BeginGraphicsCall(device, need)))
        device.marks.stateDirty |= MaskOf(TraitsOf(stage).shader);
    else
        Bind(device, stage, instances);
}

}  // namespace

void LeaveOutStage(Device& device, Stage stage) {
    CommandStream& stream = device.commands.stream;
    StateMarks& marks = device.marks;
    stream.WriteReady(PartsOf(stage).unbound);
    if (stage == Stage::Geometry) WriteStreamOutput(device, nullptr);
    marks.stageDirty &= ~MaskOf(stage);
    if (device.traits.GathersConstants()) return;  // the GPU wants to hear more, which the draw tells it
    // No constants are named here, and with that said the two marks below have nothing left to ask
    // for. In the case above they stay set for the draw.
    stream.Write(PushConstants{stage, MemoryControl(device, MemoryUsage::PushConstants)});
    marks.cbRangesDirty &= ~MaskOf(stage);
    marks.driverConstantsDirty &= ~MaskOf(stage);
}

bool BindShaders(Device& device) {
    // Making room may start another batch. The place differs then, and returning true with the
    // stages still marked lets the caller begin again.
    const StatePlace place = PlaceOfState(device);
    const HRESULT hr = BeginGraphicsCall(device, kNeed);
    if (PlaceOfState(device) != place) return true;
    if (Failed(hr)) return false;
    // A reference, so that the tests below see which marks the steps before them have cleared.
    const StageMask& marked = device.marks.stageDirty;
    BindIfMarked<Stage::Pixel>(device);
    BindIfMarked<Stage::Vertex>(device);
    // With all three inner stages marked and left out, one call deals with them together. The
    // three steps that follow pass over a stage whose mark is gone.
    if ((marked & device.live.sent.leftOut & kInnerStages) == kInnerStages) [[likely]]
        device.live.kept->LeaveOutStages(device);
    BindIfMarked<Stage::Geometry>(device);
    BindIfMarked<Stage::Hull>(device);
    BindIfMarked<Stage::Domain>(device);
    const StageMask withInstances = marked & kAllGraphicsStages;
    if (!withInstances) [[likely]]
        return true;
    // The lowest bit is taken first: 0b10100 gives 2. Just one stage is sent in a call, as the
    // runtime answers through SetShader, which makes room of its own and may so begin another
    // batch.
    const Stage next{static_cast<uint8_t>(std::countr_zero(withInstances))};
    device.live.Send(device, TraitsOf(next).shader);
    // If the stage is still marked, SetShader hasn't bound it. That is a failure unless the place
    // has changed meanwhile, in which case another call tries again.
    return !(marked & MaskOf(next)) || PlaceOfState(device) != place;
}

// Makes the two entry points of a stage. `instances` lives on the stack and points at the
// runtime's arrays, so Bind has to be done with them before the call returns. PutInterfaceData
// sees to that by filling in the data at once.
#define SHADER_FUNCTIONS(Prefix, stage)                                                           \
    void DDI_CALL Prefix##SetShader(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader) {         \
        SetShader(DeviceFrom(hDevice), stage, hShader, nullptr);                                  \
    }                                                                                             \
    void DDI_CALL Prefix##SetShaderWithIfaces(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader, \
                                              UINT numClassInstances, const UINT* pIfaces,        \
                                              const D3D11DDIARG_POINTERDATA* pPointerData) {      \
        const ClassInstances instances{numClassInstances, pIfaces, pPointerData};                 \
        SetShader(DeviceFrom(hDevice), stage, hShader, &instances);                               \
    }
SHADER_FUNCTIONS(Ps, Stage::Pixel)
SHADER_FUNCTIONS(Vs, Stage::Vertex)
SHADER_FUNCTIONS(Gs, Stage::Geometry)
SHADER_FUNCTIONS(Hs, Stage::Hull)
SHADER_FUNCTIONS(Ds, Stage::Domain)
#undef SHADER_FUNCTIONS

}  // namespace CORE
