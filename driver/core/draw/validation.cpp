#include "driver/core/draw/validation.h"

#include "driver/core/bindings/draw_bindings.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/device/tool_link.h"
#include "driver/core/draw/kept_state.h"
#include "driver/core/extensions/draw_requests.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/shaders/shader_object.h"
#include "driver/core/shaders/stages/program_choice.h"
#include "driver/core/shaders/stages/program_marks.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "driver/core/shaders/stages/vertex_space.h"
#include "driver/core/stage_traits.h"
#include "driver/core/state/pipeline_facts.h"
#include "kernel_driver/adapter_fields.h"

#include <bit>

namespace CORE {
namespace {

// --- state that the runtime sends again ------------------------------------------------------------------------------

constexpr StateMask kStateOfAll =
    AllOf(StateGroup::VertexBuffers) |
    MaskOf({StateGroup::InputLayout, StateGroup::Topology, StateGroup::IndexBuffer, StateGroup::StreamOutput,
            StateGroup::Rasterizer, StateGroup::Scissors, StateGroup::Viewports, StateGroup::Blend,
            StateGroup::DepthStencil, StateGroup::Outputs, kKeptGroup});

// What is bound to a stage matters only while its program reads it.
StateMask WantedState(const Device& device) {
    return kStateOfAll | kShaderGroups | device.live.sent.read;
}

StateMask MarkedState(const Device& device) {
    return device.marks.stateDirty & WantedState(device);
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

// Half of the marks, since each 64-bit step takes several here.
uint32_t HalfOf(StateMask marks, uint32_t half) {
    return static_cast<uint32_t>(marks >> 32 * half);
}

void Send(Device& device, uint32_t half, uint32_t mark) {
    const StateGroup group{static_cast<uint8_t>(32 * half + std::countr_zero(mark))};
    if (group == kKeptGroup)
        device.live.kept->PutBack(device);
    else if (half == 0 && mark & device.live.sent.lost)
        device.live.kept->Send(device, group);
    else
        device.live.Send(device, group);
}

// Says whether the groups are in the batch now, or were lost again with the surfaces. What one of them marks in its
// turn is left for later.
bool SendGroups(Device& device, StateMask marked) {
    const uint32_t place = device.bindings.surfacePlace;
    for (uint32_t half = 0; half < 2; ++half) {
        for (uint32_t left = HalfOf(marked, half); left != 0; left &= left - 1) {
            const uint32_t mark = left & -left;
            Send(device, half, mark);
            if (device.bindings.surfacePlace != place) return true;
            if (HalfOf(device.marks.stateDirty, half) & mark) return false;
        }
    }
    return true;
}

// Groups know what the ones before them have bound, so that few are sent twice. Ends early when the batch goes away,
// with all that it had. On failure, already reported, what failed stays marked.
[[gnu::noinline]] HRESULT SendMissingState(Device& device) {
    constexpr StateMask kOutputs = AllOf(StateGroup::Outputs);
    const uint64_t batch = device.commands.batchFence;
    while (device.commands.batchFence == batch) {
        if (device.marks.stateDirty & kShaderGroups) ChoosePrograms(device);
        const StageMask stages = device.marks.stageDirty & kAllGraphicsStages;
        const StateMask marked = stages ? 0 : MarkedState(device);
        if (!stages && !marked) break;
        const bool isSent = stages ? BindShaders(device) : SendGroups(device, marked & kOutputs ? kOutputs : marked);
        if (!isSent) return E_FAIL;
    }
    return S_OK;
}

// --- what the draw writes itself -------------------------------------------------------------------------------------

constexpr uint32_t kDrawBytes = kPrimitiveBytes + kVertexSpaceBytes + kPipelineSwitchBytes + SizeOf<HullStage> +
                                kBarrierBytes + kProfiledCallBytes + ByFamily(kModeBytes, 0u);

SpaceNeed NeedOfDraw(const Device& device) {
    SpaceNeed need{.commands = kDrawBytes + kGraphicsStages * kNeedOfStageOff.commands};
    ForEachStage(device.shaders.on, [&](Stage stage) { need += device.shaders.At(stage).program->needOfDraws; });
    return need;
}

// With what heaps keep free at least.
void WorkOutNeed(Device& device) {
    const CommandBuffer& commands = device.commands;
    SpaceNeed need = NeedOfDraw(device);
    need.commands = std::max(need.commands, kKeptFreeCommands);
    need.dynamic = std::max(need.dynamic, commands.dynamicHeap.limits.keptFree);
    need.surfaces = std::max(need.surfaces, commands.surfaceHeap.limits.keptFree);
    device.bindings.needOfDraws = need;
}

// Few adapters have any.
[[gnu::noinline]] bool HasRoomInPools(const Device& device) {
    return HasRoom(device.commands, device.bindings.needOfDraws);
}

// Debug builds go by what the draw itself needs. Always true.
[[gnu::always_inline]] inline bool PromiseNeed(Device& device) {
    if constexpr (kChecksRoom) Promise(device.commands, NeedOfDraw(device));
    return true;
}

// Whether the draw can write all that it needs.
[[gnu::always_inline]] inline bool IsReady(Device& device) {
    const CommandBuffer& commands = device.commands;
    const SpaceNeed& need = device.bindings.needOfDraws;
    return AreBindingsReady(device, device.shaders.on) && need.commands <= commands.stream.Room() &&
           need.dynamic <= commands.dynamicHeap.Room() && need.surfaces <= commands.surfaceHeap.Room() &&
           commands.MayReferToMore() && ((need.tables | need.gathered) == 0 || HasRoomInPools(device)) &&
           PromiseNeed(device);
}

// May lose what was sent.
[[gnu::noinline]] HRESULT GetReady(Device& device) {
    if (const HRESULT hr = PrepareBindings(device, device.shaders.on); Failed(hr)) return hr;
    SpaceNeed need = device.bindings.needOfDraws;
    need.commands += BytesOfLateBindings(device, device.shaders.on);
    return EnsureSpace(device, need);
}

// Whether the stencil test could spare pixels a shader that may drop some of them itself, and that gains by it.
bool WantsStencilOptimisation(const Device& device) {
    const PipelineFacts& facts = device.facts;
    if (!facts.testsStencil || !(facts.dropsPixels || facts.dropsPixelsByAlpha) || facts.forcedSamples) return false;
    const ShaderObject* const shader = device.shaders.At(Stage::Pixel).shader;
    return shader ? StencilModeOf(device, *shader) == kStencilOptimised : OptimisesAllStencil(device.info);
}

// What changes from draw to draw. What is bound otherwise is in the batch.
void WriteOwnState(Device& device) {
    EmitBindings(device, device.shaders.on);
    if constexpr (kFamily == Family::Kin9) SetStencilOptimisation(device, WantsStencilOptimisation(device));
    RepeatHullStage(device);
    if (device.shaders.accessUavs) EmitBarrier(device, Barrier::RenderTargetFlush);  // the draws before may write there
}

// A tool may want other kernels for every draw.
void LetToolLook(Device& device) {
    device.tool->BeforeBinding();
    device.marks.stageDirty |= device.shaders.on;
}

// What the next draws have to look at.
NextDraws DrawsAfterThis(const Device& device) {
    return {.state = WantedState(device), .haveState = !device.tool && !device.shaders.tryAgain};
}

// False when nothing can be drawn.
[[gnu::noinline]] bool BringState(Device& device, bool hasOneInstance) {
    constexpr uint32_t kMostRounds = 8;
    device.draws.next = {};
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
            if (Failed(SendMissingState(device))) return false;
            if (IsStateMissing(device)) continue;
        }
        if (!(kDrawable >> device.shaders.on & 1)) return false;
        if (device.bindings.needOfDraws.commands == 0) WorkOutNeed(device);
        if (!IsReady(device)) {
            if (Failed(GetReady(device))) return false;
            if (IsStateMissing(device)) continue;
        }
        ReturnTo3DPipeline(device);
        if (device.marks.urbDirty) device.live.kept->DivideVertexSpace(device);
        if (!AreBindingsReady(device, device.shaders.on)) EmitLateBindings(device, device.shaders.on);
        device.draws.next = DrawsAfterThis(device);
        return true;
    }
    ReportError(device, E_OUTOFMEMORY, ErrorSite::Memory);
    return false;
}

}  // namespace

// Many draws have other constants and textures than the one before, and all else in common with it.
bool ValidateDrawState(Device& device, bool hasOneInstance) {
    const bool hasState =
        device.draws.next.haveState && !device.marks.DueStages() && KeepsState(device, hasOneInstance);
    if (!(hasState && IsReady(device)) && !BringState(device, hasOneInstance)) return false;
    WriteOwnState(device);
    return true;
}

// --- after the primitive ---------------------------------------------------------------------------------------------

namespace {

// Whether the GPU is about to run dry while a part of this batch is worth having.
bool IsWantedEarly(const Device& device) {
    const CommandBuffer& commands = device.commands;
    return commands.stream.Offset() > device.draws.early.WorthIn(device.frames.number) &&
           commands.lastSubmittedFence <= CompletedFence(device.memory) + 1 &&
           !(kFamily == Family::Kin11 && device.info.Has(adapter_info::kNoEarlySubmission));
}

// Whether every draw needs more than its primitive, even if nothing changes.
bool NeedsMoreEachTime(const Device& device) {
    return device.tool || IsProfiled(device, Stage::Pixel) || device.shaders.accessUavs || RepeatsHullStage(device) ||
           AwaitsPrograms(device) || device.info.Has(adapter_info::kPeriodicStall);
}

}  // namespace

void LookAfterBatch(Device& device) {
    constexpr SpaceNeed kWhatIsKeptFree{.commands = 1, .dynamic = 1, .surfaces = 1};
    if (!HasRoom(device.commands, kWhatIsKeptFree) || !device.commands.MayReferToMore()) {
        EnsureSpace(device, kWhatIsKeptFree);
    } else if (IsWantedEarly(device)) {
        device.draws.early.Note(device.frames.number);
        FlushDevice(device);
    }
}

void LookAhead(Device& device) {
    constexpr uint32_t kBetweenLooks = 2048;
    LimitReleases(device, device.ends);
    LookAfterBatch(device);
    const CommandStream& stream = device.commands.stream;
    NextDraws& next = device.draws.next;
    next.lookAt =
        std::min(stream.next + kBetweenLooks / sizeof(uint32_t), stream.end - kKeptFreeCommands / sizeof(uint32_t));
    next.plainUntil = NeedsMoreEachTime(device) ? nullptr : next.lookAt;
}

}  // namespace CORE
