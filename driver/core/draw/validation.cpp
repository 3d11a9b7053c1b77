#include "driver/core/draw/validation.h"

#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/cmdbuf/state_place.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/device/tool_link.h"
#include "driver/core/extensions/draw_requests.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/shaders/shader_object.h"
#include "driver/core/shaders/stages/program_choice.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "driver/core/shaders/stages/vertex_space.h"
#include "driver/core/stage_traits.h"
#include "driver/core/state/pipeline_facts.h"
#include "kernel_driver/adapter_fields.h"

#include <bit>
#include <optional>

namespace CORE {
namespace {

// --- state that the runtime sends again ------------------------------------------------------------------------------

constexpr StateMask kStateOfAll =
    AllOf(StateGroup::VertexBuffers) |
    MaskOf({StateGroup::InputLayout, StateGroup::Topology, StateGroup::IndexBuffer, StateGroup::StreamOutput,
            StateGroup::Rasterizer, StateGroup::Scissors, StateGroup::Viewports, StateGroup::Blend,
            StateGroup::DepthStencil, StateGroup::Outputs});

// What is bound to a stage matters only while the stage is on. By the mask of those that are.
constexpr auto kWantedState = [] {
    std::array<StateMask, kAllGraphicsStages + 1> state{};
    for (StageMask on = 0; on < state.size(); ++on) {
        state[on] = kStateOfAll | kShaderGroups;
        ForEachStage(on, [&](Stage stage) {
            const StageTraits& traits = TraitsOf(stage);
            state[on] |= AllOf(traits.samplers) | AllOf(traits.constants) | AllOf(traits.resources);
        });
    }
    return state;
}();

StateMask MarkedState(const Device& device) {
    return device.marks.stateDirty & kWantedState[device.shaders.on];
}

bool IsStateMissing(const Device& device) {
    return device.marks.stageDirty & kAllGraphicsStages || MarkedState(device);
}

// Which stages can draw together, one bit for each mask of them. A program is missing when its memory was refused; and
// of the two that make triangles of patches, neither can do without the other.
constexpr uint32_t kDrawable = [] {
    uint32_t drawable = 0;
    for (StageMask on = 0; on <= kAllGraphicsStages; ++on) {
        const bool makesPatches = on & MaskOf(Stage::Hull), takesPatches = on & MaskOf(Stage::Domain);
        drawable |= uint32_t{on & MaskOf(Stage::Vertex) && makesPatches == takesPatches} << on;
    }
    return drawable;
}();

// Groups know what the ones before them have bound, so that few are sent twice. The programs are chosen already.
std::optional<StateGroup> NextGroup(const Device& device) {
    const StageMask stages = device.marks.stageDirty & kAllGraphicsStages;
    if (stages) return kStageTraits[std::countr_zero(stages)].shader;
    const StateMask marked = MarkedState(device);
    if (!marked) return {};
    return marked & AllOf(StateGroup::Outputs) ? StateGroup::Outputs : StateGroup(std::countr_zero(marked));
}

bool IsDue(const Device& device, StateGroup group) {
    return device.marks.stateDirty & AllOf(group) || NextGroup(device) == group;
}

// Ends early when the batch goes away, with all that it had. After a failure, already reported, the group is still due.
[[gnu::noinline]] HRESULT SendMissingState(Device& device) {
    const uint64_t batch = device.commands.batchFence;
    while (device.commands.batchFence == batch) {
        if (device.marks.stateDirty & kShaderGroups) {
            ChoosePrograms(device);
            continue;
        }
        const std::optional<StateGroup> group = NextGroup(device);
        if (!group) break;
        const StatePlace place = PlaceOfState(device);
        device.live.Send(device, *group);
        if (IsDue(device, *group) && PlaceOfState(device) == place) return E_FAIL;
    }
    return S_OK;
}

// --- what the draw writes itself -------------------------------------------------------------------------------------

constexpr uint32_t kOwnBytes = kPrimitiveBytes + kVertexSpaceBytes + kPipelineSwitchBytes + SizeOf<HullStage> +
                               kBarrierBytes + kProfiledCallBytes + ByFamily(kModeBytes, 0u);

StageMask DueTables(const Device& device) {
    return device.marks.bindingTableDirty & device.shaders.on;
}

[[gnu::always_inline]] inline SpaceNeed OwnNeed(const Device& device) {
    SpaceNeed need{.commands = kOwnBytes};
    if (const StageMask due = DueTables(device)) need += BindingTableNeed(device, due);
    if (device.marks.DueConstants()) need += PushConstantNeed(device);
    return need;
}

// Whether the stencil test could spare pixels a shader that may drop some of them itself, and that gains by it.
bool WantsStencilOptimisation(const Device& device) {
    const PipelineFacts& facts = device.facts;
    if (!facts.testsStencil || !(facts.dropsPixels || facts.dropsPixelsByAlpha) || facts.forcedSamples) return false;
    const ShaderObject* const shader = device.shaders.At(Stage::Pixel).shader;
    return shader && shader->tuned ? shader->tuned->stencil.Wanted() == kStencilOptimised
                                   : OptimisesAllStencil(device.info);
}

void WriteOwnState(Device& device) {
    ReturnTo3DPipeline(device);
    if (device.marks.urbDirty) DivideVertexSpace(device);
    if (const StageMask due = DueTables(device)) EmitBindingTables(device, due);
    if (device.marks.DueConstants()) EmitPushConstants(device);
    if constexpr (kFamily == Family::Kin9) SetStencilOptimisation(device, WantsStencilOptimisation(device));
    RepeatHullStage(device);
    if (device.shaders.writeUavs) EmitBarrier(device, Barrier::RenderTargetFlush);  // the draws before may write there
}

// A tool may want other kernels for every draw.
void LetToolLook(Device& device) {
    device.tool->BeforeDraw();
    device.marks.stageDirty |= device.shaders.on;
}

}  // namespace

bool ValidateDrawState(Device& device, bool hasOneInstance) {
    constexpr uint32_t kMostRounds = 8;
    if (!device.shaders.hasVertexShader) return false;
    ReplayRecordedCalls(device);
    if (device.tool) [[unlikely]]
        LetToolLook(device);
    if (device.draws.hasRequests) [[unlikely]]
        CarryOutDrawRequests(device);
    MarkForDraw(device, hasOneInstance);

    // Making room may lose what was sent before. The second round has nearly a whole batch to itself.
    for (uint32_t round = 0; round < kMostRounds; ++round) {
        if (round >= 2 && Failed(EnlargeHeaps(device))) return false;
        if (IsStateMissing(device)) {
            device.draws.plain = {};
            if (Failed(SendMissingState(device))) return false;
            if (IsStateMissing(device)) continue;
        }
        if (!(kDrawable >> device.shaders.on & 1)) return false;
        if (device.marks.DueConstants() && Failed(PreparePushConstants(device))) return false;
        if (Failed(EnsureSpace(device, OwnNeed(device)))) return false;
        if (device.marks.stageDirty & kAllGraphicsStages) continue;  // as whatever loses state marks them
        WriteOwnState(device);
        return true;
    }
    ReportError(device, E_OUTOFMEMORY, ErrorSite::Memory);
    return false;
}

// --- after the primitive ---------------------------------------------------------------------------------------------

namespace {

// Whether the GPU is about to run dry while a part of this batch is worth having.
bool IsWantedEarly(const Device& device) {
    constexpr uint32_t kWorthSubmitting = 0x4000;
    const CommandBuffer& commands = device.commands;
    return commands.stream.Offset() > kWorthSubmitting &&
           commands.lastSubmittedFence <= CompletedFence(device.memory) + 1 &&
           !(kFamily == Family::Kin11 && device.info.Has(adapter_info::kNoEarlySubmission));
}

// Of what a batch may hold beside its commands.
bool IsNearlyFull(const CommandBuffer& commands) {
    return commands.dynamicHeap.IsNearlyFull() || commands.surfaceHeap.IsNearlyFull() ||
           commands.referencedBytes >= commands.batchMemoryBudget;
}

// Whether every draw needs more than its primitive, even if nothing changes.
bool NeedsMoreEachTime(const Device& device) {
    return device.tool || IsProfiled(device, Stage::Pixel) || device.shaders.writeUavs || RepeatsHullStage(device) ||
           AwaitsPrograms(device) || device.info.Has(adapter_info::kPeriodicStall);
}

// Everything that this draw needed is in the batch now.
PlainDraws DrawsAfterThis(const Device& device) {
    constexpr uint32_t kBetweenLooks = 1024;
    if (NeedsMoreEachTime(device)) return {};
    const CommandStream& stream = device.commands.stream;
    return {.until = std::min(stream.next + kBetweenLooks / sizeof(uint32_t),
                              stream.end - kKeptFreeCommands / sizeof(uint32_t)),
            .state = kWantedState[device.shaders.on]};
}

}  // namespace

void LookAfterBatch(Device& device) {
    const CommandBuffer& commands = device.commands;
    if (commands.stream.Room() < kKeptFreeCommands || IsNearlyFull(commands))
        EnsureSpace(device, {.commands = 1, .dynamic = 1, .surfaces = 1});
    else if (IsWantedEarly(device))
        FlushDevice(device);
}

void FinishDraw(Device& device) {
    if (device.commands.stream.next < device.draws.plain.until && !IsNearlyFull(device.commands)) [[likely]]
        return;
    LookAfterBatch(device);
    device.draws.plain = DrawsAfterThis(device);
}

}  // namespace CORE
