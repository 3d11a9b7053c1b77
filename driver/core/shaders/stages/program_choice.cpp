/*
 * Settles, before a draw, which program each graphics stage runs. ChooseIfMarked takes a marked
 * shader and either reuses its `lasting` program or goes through ChooseProgram and FindProgram,
 * which build a wish and select a variant. The result passes through TakeProgram and Take into
 * device.shaders, where NoteProgram updates the masks that later steps read. Programs linked
 * across stages replace the single ones after that, so the last stage before the rasterizer is
 * noted at the very end, when the choice is final.
 */
#include "driver/core/shaders/stages/program_choice.h"

#include "driver/common/exceptions.h"
#include "driver/core/bindings/bindings.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/shaders/compiler/shader_compiler.h"
#include "driver/core/shaders/constant_watch.h"
#include "driver/core/shaders/linked_pipelines.h"
#include "driver/core/shaders/profiler_link.h"
#include "driver/core/shaders/stages/known_bindings.h"
#include "driver/core/shaders/stages/known_constants.h"
#include "driver/core/shaders/stages/scratch.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "driver/core/shaders/stages/vertex_space.h"
#include "driver/core/shaders/widths.h"
#include "driver/core/stage_traits.h"
#include "driver/core/state/pipeline_facts.h"

#include <bit>

namespace CORE {
namespace {

// --- one stage -------------------------------------------------------------------------------------------------------

bool IsEnabled(const CompiledProgram& program) {
    if (!program.HasKernel()) return false;
    switch (Stage{static_cast<uint8_t>(program.stage)}) {
        case Stage::Geometry:
            return static_cast<const CompiledGeometryProgram&>(program).enabled;
        case Stage::Hull:
            return static_cast<const CompiledHullProgram&>(program).enabled;
        case Stage::Domain:
            return static_cast<const CompiledDomainProgram&>(program).enabled;
        default:
            return true;
    }
}

// The one that every variant is chosen by. A variant may lack what decides about the others.
const CompiledProgram* OwnProgram(const ShaderObject& shader) {
    return shader.program->IsDone() ? shader.program->program.compiled : nullptr;
}

// False while samplers or views have still to be sent. They will ask again, and until then nothing is drawn.
bool AddBindings(Device& device, Stage stage, KnownBindings& known, VariantWish& wish) {
    known.Watch(device);
    const bool isKnown = !AreBindingsDue(device, stage);
    if (isKnown)
        known.AddTo(wish);
    else
        known.AskAgain();
    return isKnown;
}

// Most shaders get one program for good. Those of pixels may have others where blending hides some, or triangles are
// culled.
bool MayVaryWithState(const Device& device, const ShaderObject& shader) {
    if (!shader.source) return false;
    // Reads through `lasting` for a pixel shader, so KeepsProgram has to test that pointer first.
    // A shader of another stage that has a source counts as varying at all times and goes through
    // FindProgram whenever it is marked.
    return shader.stage != Stage::Pixel || shader.lasting->As<CompiledPixelProgram>().dependsOnRasterizer ||
           std::bit_cast<uint64_t>(device.facts.blendReductions.Get()) != 0;
}
// A lasting program is bound again without FindProgram, so whatever that would have to look at
// rules it out: watched constants or bindings, a current variant, a better program or one still to
// come. Scratch memory rules it out too, because only TakeProgram gets that ready, and most stages
// skip it for a lasting program.
bool IsLasting(const ShaderObject& shader, const PlacedProgram& program) {
    return !shader.better && shader.program->IsThorough() && !shader.constantWatch && !shader.knownBindings &&
           !shader.variants.current && !MayGetProgram(shader) && program.compiled->scratchPerThread == 0;
}

// Whether the shader would get the program that it had last.
[[gnu::always_inline]] inline bool KeepsProgram(const Device& device, const ShaderObject& shader) {
    return shader.lasting && HasItsWidth(shader) && !MayVaryWithState(device, shader);
}

// A variant that has still to be compiled holds nobody up.
PlacedProgram* FindProgram(Device& device, Stage stage, ShaderObject& shader) {
    WaitForProgram(device, shader);
    const CompiledProgram* const own = OwnProgram(shader);
    if (!own) return nullptr;
    // The wish is gathered from the constants, the needs of the stage, the width and the bindings,
    // and SelectVariant gets its key when it is complete. With bindings still due, the selection
    // is left as it was.
    VariantWish wish = WishFor(LookAtConstants(device, shader));
    PartsOf(stage).fit(device, *own, wish);
    if (shader.tuned) AddWidth(shader, wish);
    if (!shader.knownBindings || AddBindings(device, stage, *shader.knownBindings, wish)) [[likely]]
        SelectVariant(device, shader, wish.key, wish.options);

    PlacedProgram* const selected = SelectedProgram(shader);
    // A program without a kernel, or one that says it isn't enabled, counts as none, so that
    // NoteProgram turns the stage off. `lasting` is written with null as well, so that an outdated
    // one isn't reused.
    PlacedProgram* const program = selected && IsEnabled(*selected->compiled) ? selected : nullptr;
    shader.lasting = program && IsLasting(shader, *program) ? program : nullptr;
    return program;
}

[[gnu::always_inline]] inline void SetBit(StageMask& mask, Stage stage, bool on) {
    mask = on ? mask | MaskOf(stage) : mask & ~MaskOf(stage);
}

bool CountsInstances(const CompiledProgram& program) {
    const auto& vertex = static_cast<const CompiledVertexProgram&>(program);
    return vertex.dependsOnInstancing || vertex.hasVertexOption;
}

// A variant needn't say what other variants depend on.
void NoteWhatDecides(Device& device, Stage stage, const CompiledProgram& own) {
    // Runs after TakeProgram: there NoteProgram has set countInstances from the variant in use,
    // and this puts the answer of the shader's own program in its place. Otherwise a variant made
    // for one kind of draw could hide that the next kind wants another.
    if (stage == Stage::Vertex) SetBit(device.shaders.countInstances, stage, CountsInstances(own));
    if (stage == Stage::Pixel)
        device.facts.pixelsDependOnCulling = static_cast<const CompiledPixelProgram&>(own).dependsOnRasterizer;
}

// The groups of a stage that make a difference to its program. Without views there is nothing to sample either.
struct GroupsRead {
    StateMask constants, all;
};
constexpr auto kGroupsRead = [] {
    std::array<GroupsRead, kGraphicsStages> groups{};
    for (size_t i = 0; i < groups.size(); ++i) {
        const StageTraits& traits = kStageTraits[i];
        groups[i].constants = AllOf(traits.constants);
        groups[i].all = AllOf(traits.constants) | AllOf(traits.resources) | AllOf(traits.samplers);
    }
    return groups;
}();

// Variants that are made for what is bound hear of it even if they read nothing of it themselves.
bool ReadsViews(const BoundShader& bound) {
    // The table is counted in blocks of 16 entries with one bit each, and the difference gives the
    // bits from the first resource's block up to the one before the UAVs. Were these blocks 1 and
    // 3, it would be 8 - 2 = 6, which is bits 1 and 2.
    constexpr TableBlocks kViews = (1u << kFirstUavIndex / 16) - (1u << kFirstResourceIndex / 16);
    return bound.program->reachedBlocks & kViews || bound.shader->knownBindings;
}

[[gnu::always_inline]] inline void NoteProgram(Device& device, Stage stage) {
    BoundShaders& shaders = device.shaders;
    BoundShader& bound = shaders.At(stage);
    const CompiledProgram* const program = bound.program ? bound.program->compiled : nullptr;
    SetBit(shaders.on, stage, program != nullptr);
    SetBit(shaders.accessUavs, stage, program && program->accessesUavs);
    if (stage == Stage::Vertex) SetBit(shaders.countInstances, stage, program && CountsInstances(*program));
    const GroupsRead& groups = kGroupsRead[static_cast<size_t>(stage)];
    SentState& sent = device.live.sent;
    // The groups of the stage are cleared first, so that what the program before it read doesn't
    // linger. A program without views leaves just the constants, and no program leaves nothing.
    sent.read &= ~groups.all;
    if (program) sent.read |= ReadsViews(bound) ? groups.all : groups.constants;
    // Bind takes newPrograms as its cue to set up the constants anew. Clearing leftOut makes it
    // write the stage in full once, even if that is off, before LeaveOutStage may do instead.
    sent.newPrograms |= MaskOf(stage);
    sent.leftOut &= ~MaskOf(stage);
    PartsOf(stage).note(device, program);

    if (stage == Stage::Pixel) return;
    const uint32_t slots = program ? bound.program->vertexSlots : 0;
    if (ChangesVertexSpace(device, stage, std::exchange(bound.vertexSlots, slots), slots))
        device.marks.urbDirty |= MaskOf(stage);
}

[[gnu::always_inline]] inline void Take(Device& device, Stage stage, ShaderObject* shader, PlacedProgram* program) {
    BoundShader& bound = device.shaders.At(stage);
    StageMask& stageDirty = device.marks.stageDirty;
    // Equal pointers don't prove that nothing changed, as a new shader may lie where an old one
    // was. NoteShader and TakeProgram can mark the stage beforehand, and a mark that is there
    // already makes the stage be noted again too.
    if (shader != bound.shader || program != bound.program) stageDirty |= MaskOf(stage);
    if (!(stageDirty & MaskOf(stage))) return;
    bound.shader = shader;
    bound.program = program;
    NoteProgram(device, stage);
}

// Without scratch memory for its threads a program can't run.
bool MakeReady(Device& device, Stage stage, ShaderObject& shader, PlacedProgram& program) {
    if (program.compiled->scratchPerThread == 0) return true;
    const StageParts& parts = PartsOf(stage);
    const uint64_t threads = parts.threads(device, *program.compiled);
    return Succeeded(PrepareScratch(device, shader.scratch, program, threads, parts.scratchAt));
}

void TakeProgram(Device& device, Stage stage, ShaderObject* shader, PlacedProgram* program) {
    // FitWidth and FitRectangles leave the program pointer as it is and may yet call for its
    // commands to be written again, so their answer goes into stageDirty before Take looks there.
    bool isFitted = program && shader->tuned && FitWidth(device, *shader, *program);
    if (program && !MakeReady(device, stage, *shader, *program)) {
        // Later draws try again, since a stage without a program counts as awaited while its
        // tryAgain bit is set.
        program = nullptr;
        SetBit(device.shaders.tryAgain, stage, true);
    }
    isFitted |= stage == Stage::Geometry && program && FitRectangles(device, *program);
    if (isFitted) device.marks.stageDirty |= MaskOf(stage);
    Take(device, stage, shader, program);
}

// --- all stages ------------------------------------------------------------------------------------------------------

// Takes the programs that were compiled together for the bound shaders, once they exist. They leave out what the next
// stage doesn't read, but stream output may. A shader with a variant of its own keeps that.
void UseLinkedPrograms(Device& device) {
    // The index in this order, not the number of the stage, picks the entries of `linked` and of
    // the pipeline's programs.
    constexpr std::array<Stage, kLinkedStages> kOrder = {Stage::Vertex, Stage::Hull, Stage::Domain, Stage::Geometry,
                                                         Stage::Pixel};
    BoundShaders& shaders = device.shaders;
    const ShaderObject* const geometry = shaders.At(Stage::Geometry).shader;
    if (geometry && geometry->streamOutput) return;
    LinkedShaders linked{};
    for (size_t i = 0; i < kLinkedStages; ++i) {
        if (!shaders.Has(kOrder[i])) continue;
        linked[i] = shaders.At(kOrder[i]).shader;
        // One stage with a current variant is enough to leave all of them with their single
        // programs.
        if (linked[i]->variants.current) return;
    }
    LinkedPipeline* const pipeline = device.compiler->pipelines->Find(device, linked);
    if (!pipeline) return;
    for (size_t i = 0; i < kLinkedStages; ++i)
        if (linked[i] && pipeline->programs[i]) TakeProgram(device, kOrder[i], linked[i], &pipeline->programs[i]);
}

// The last stage before the rasterizer says where its primitives go.
void NoteLastStage(Device& device) {
    const BoundShaders& shaders = device.shaders;
    // The stages are asked from the back, geometry before domain before vertex. With none of them
    // on, the defaults of `none` apply.
    const VertexOutput none{};
    const VertexOutput* output = &none;
    if (shaders.Has(Stage::Geometry))
        output = &shaders.At(Stage::Geometry).program->As<CompiledGeometryProgram>().output;
    else if (shaders.Has(Stage::Domain))
        output = &shaders.At(Stage::Domain).program->As<CompiledDomainProgram>().output;
    else if (shaders.Has(Stage::Vertex))
        output = &shaders.At(Stage::Vertex).program->As<CompiledVertexProgram>().output;
    device.facts.choosesSlice.Set(device.marks.stateDirty, output->writesTargetSlice);
    device.facts.choosesViewport.Set(device.marks.stateDirty, output->writesViewport);
}

// Two functions with the signatures of the runtime's calls, handed to live.Select for a shader
// with class instances. The instances aren't read here but when SetShader binds the stage.
template <Stage stage>
struct Chooser {
    static void DDI_CALL Choose(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader) {
        ChooseProgram(DeviceFrom(hDevice), stage, hShader);
    }
    static void DDI_CALL ChooseWithInterfaces(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader, UINT, const UINT*,
                                              const D3D11DDIARG_POINTERDATA*) {
        Device& device = DeviceFrom(hDevice);
        ChooseProgram(device, stage, hShader);
        // Other instances mean other data for the same program.
        const PlacedProgram* const program = device.shaders.At(stage).program;
        if (program && program->compiled->interfaceDataSize) device.marks.stageDirty |= MaskOf(stage);
    }
};

[[gnu::always_inline]] inline void TellProfiler(Device& device, Stage stage, const ShaderObject* shader) {
    if (ProfilerLink* const profiler = stage == Stage::Pixel ? ProfilerOf(device) : nullptr)
        profiler->ShaderBound(stage, shader);
}

template <Stage stage>
[[gnu::always_inline]] inline void ChooseIfMarked(Device& device) {
    constexpr StateMask kMark = MaskOf(TraitsOf(stage).shader);
    if (!IsAnyMarked(device.marks.stateDirty, kMark)) return;
    device.marks.stateDirty &= ~kMark;
    const StageBindings& bindings = device.bindings.At(stage);
    if (bindings.hasClassInstances) [[unlikely]]
        return device.live.Select(device, stage, {Chooser<stage>::Choose, Chooser<stage>::ChooseWithInterfaces});
    ShaderObject* const shader = ShaderFrom(bindings.shader);
    if (shader && !KeepsProgram(device, *shader)) return ChooseProgram(device, stage, bindings.shader);

    PlacedProgram* const program = shader ? shader->lasting : nullptr;
    TellProfiler(device, stage, shader);
    // IsLasting has ruled out both reasons for which ChooseProgram would set this bit.
    SetBit(device.shaders.tryAgain, stage, false);
    // What FitRectangles looks at may change though the program doesn't, so a geometry program
    // takes the long way. The others go straight to Take: they use no scratch memory, and
    // HasItsWidth has been asked.
    const bool dependsOnMore = stage == Stage::Geometry && program;
    dependsOnMore ? TakeProgram(device, stage, shader, program) : Take(device, stage, shader, program);
}

}  // namespace

// The runtime may be in between, which no exception passes. The next draw asks again.
[[gnu::noinline]] void ChooseProgram(Device& device, Stage stage, D3D10DDI_HSHADER hShader) try {
    ShaderObject* const shader = ShaderFrom(hShader);
    TellProfiler(device, stage, shader);
    PlacedProgram* const program = shader ? FindProgram(device, stage, *shader) : nullptr;
    // Set before TakeProgram, which may turn the bit on when scratch memory is lacking. The other
    // way round, this would wipe that out.
    SetBit(device.shaders.tryAgain, stage, shader && (MayGetProgram(*shader) || shader->constantWatch));
    TakeProgram(device, stage, shader, program);
    if (program && shader->variants.current) NoteWhatDecides(device, stage, *OwnProgram(*shader));
} catch (...) {
    // The locals of the try block are gone here, so the shader is looked up from the handle again.
    // With a null program TakeProgram asks for no memory and fits nothing, and the stage is off
    // until a later choice succeeds.
    ReportError(device, ResultOfException(), ErrorSite::Memory);
    SetBit(device.shaders.tryAgain, stage, true);
    TakeProgram(device, stage, ShaderFrom(hShader), nullptr);
}

void ChoosePrograms(Device& device) {
    StateMask& stateDirty = device.marks.stateDirty;
    if (device.compiler->pipelines) stateDirty |= kShaderGroups;  // those that were linked lack what others may read
    ChooseIfMarked<Stage::Pixel>(device);
    ChooseIfMarked<Stage::Vertex>(device);
    ChooseIfMarked<Stage::Geometry>(device);
    ChooseIfMarked<Stage::Hull>(device);
    ChooseIfMarked<Stage::Domain>(device);
    if (device.compiler->pipelines) UseLinkedPrograms(device);
    NoteLastStage(device);
}

}  // namespace CORE
