#include "driver/core/shaders/stages/program_marks.h"

#include "driver/core/bindings/bindings.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/shaders/compiler/shader_compiler.h"
#include "driver/core/shaders/constant_watch.h"
#include "driver/core/shaders/stages/known_constants.h"
#include "driver/core/shaders/widths.h"
#include "driver/core/stage_traits.h"

namespace CORE {
namespace {

// Constants that are bound or written anew are marked until a draw has them.
bool HasSameConstants(const Device& device, ShaderObject& shader) {
    const StateMarks& marks = device.marks;
    const bool isMarked =
        marks.cbRangesDirty & MaskOf(shader.stage) || marks.stateDirty & AllOf(TraitsOf(shader.stage).constants);
    if (!shader.constantWatch || (!isMarked && shader.constantWatch->HasSeen(device.frames.number))) return true;
    const bool isSame = HashOfList(LookAtConstants(device, shader)) == shader.variants.wantedKey.constants;
    if (!isSame && shader.constantWatch) shader.constantWatch->TakeLookBack();  // the choice that follows looks again
    return isSame;
}

// A program may still be compiled, or get the memory that it lacks.
bool IsAwaited(const BoundShader& bound) {
    return !bound.program || MayGetProgram(*bound.shader);
}

// Of the stages that try again, those that may find another program now. A shader that was set since the last draw is
// marked already, and the one before it may be gone.
StageMask StagesToChoose(const Device& device) {
    StageMask stages = 0;
    ForEachStage(device.shaders.tryAgain, [&](Stage stage) {
        const BoundShader& bound = device.shaders.At(stage);
        if (device.marks.stateDirty & MaskOf(TraitsOf(stage).shader)) return;
        if (IsAwaited(bound) || !HasSameConstants(device, *bound.shader)) stages |= MaskOf(stage);
    });
    return stages;
}

[[gnu::noinline]] void MarkStages(Device& device, StageMask changed) {
    ForEachStage(changed | StagesToChoose(device),
                 [&](Stage stage) { device.marks.stateDirty |= MaskOf(TraitsOf(stage).shader); });
}

}  // namespace

// The old shader may be destroyed before the next draw, and another one created in its place.
void NoteShader(Device& device, Stage stage, D3D10DDI_HSHADER hShader, bool withInstances) {
    if (stage == Stage::Compute) return;
    StageBindings& bindings = device.bindings.At(stage);
    ShaderObject* const shader = ShaderFrom(hShader);
    bindings.shader = {shader};
    bindings.hasClassInstances = withInstances;
    if (stage == Stage::Vertex) device.shaders.hasVertexShader = shader != nullptr;
    if (shader != device.shaders.At(stage).shader) device.marks.stageDirty |= MaskOf(stage);
}

// Whatever a draw changes that programs depend on.
void MarkForDraw(Device& device, bool drawsOneInstance) {
    BoundShaders& shaders = device.shaders;
    StageMask changed = 0;
    if (std::exchange(shaders.drawsOneInstance, drawsOneInstance) != drawsOneInstance) changed = shaders.countInstances;
    if (changed | shaders.tryAgain) [[unlikely]]
        MarkStages(device, changed);
}

// What was set since the last draw is marked already, and the shader before it may be gone.
StateMask ImprovableShaders(const Device& device) {
    if (!device.compiler || device.compiler->pipelines) return kShaderGroups;
    StateMask improvable = 0;
    for (uint32_t stage = 0; stage < kGraphicsStages; ++stage) {
        const ShaderObject* const shader = device.shaders.stages[stage].shader;
        if (!shader) continue;
        const StateMask mark = MaskOf(kStageTraits[stage].shader);
        if (device.marks.stateDirty & mark) continue;
        if (!shader->lasting || !HasItsWidth(*shader)) improvable |= mark;
    }
    return improvable;
}

bool AwaitsPrograms(const Device& device) {
    bool isAny = false;
    ForEachStage(device.shaders.tryAgain, [&](Stage stage) { isAny |= IsAwaited(device.shaders.At(stage)); });
    return isAny;
}

}  // namespace CORE
