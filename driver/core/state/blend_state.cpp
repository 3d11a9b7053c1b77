/*
 * Turns blend descriptions into ready command dwords when a state is created, and on binding
 * stores them in the dynamic heap and points the hardware at them. What depends on other bindings,
 * such as target formats and the pixel shader's outputs, is read from the device's facts and
 * patched into copies, so a state object stays as it was created. In return, binding publishes
 * reductions and additivity, which may mark shader groups for another round of the draw. The blend
 * factor sits in a colour calc record that the depth-stencil state sends as well, so the two have
 * to agree on it.
 */
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/hardware/commands/state_pointers.h"
#include "driver/core/state/pipeline_facts.h"
#include "driver/core/state/state_creation.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

// --- creation ------------------------------------------------------------------------------------------------------

constexpr bool IgnoresFactors(uint32_t operation) {
    // Minimum and maximum compare the plain source and target. Leaving their factors at the
    // defaults also makes two such equations equal in RecordOf, whatever factors the application
    // gave.
    return operation == D3D10_DDI_BLEND_OP_MIN || operation == D3D10_DDI_BLEND_OP_MAX;
}

// The target times the source is written as the source times the target.
BlendEquation ColorEquation(const D3D11_1_DDI_RENDER_TARGET_BLEND_DESC& target) {
    // The tables are indexed without a check, which relies on BlendDescription having brought the
    // values inside their enumerations.
    const BlendFunction function = kBlendFunction[target.BlendOp];
    // Past this line, ADD with ZERO and SRC_COLOR, source * 0 + target * source, becomes source *
    // target + target * 0. The sum is the same: 0.5 over 0.4 gives 0.2 either way.
    if (IgnoresFactors(target.BlendOp)) return {.function = function};
    if (target.BlendOp == D3D10_DDI_BLEND_OP_ADD && target.SrcBlend == D3D10_DDI_BLEND_ZERO &&
        target.DestBlend == D3D10_DDI_BLEND_SRC_COLOR)
        return {BlendFactor::TargetColor, BlendFactor::Zero, function};
    return {kBlendFactor[target.SrcBlend].color, kBlendFactor[target.DestBlend].color, function};
}

// Works as ColorEquation does, but takes the alpha member of each factor's entry. Both return the
// same type, so RecordOf can compare them.
BlendEquation AlphaEquation(const D3D11_1_DDI_RENDER_TARGET_BLEND_DESC& target) {
    const BlendFunction function = kBlendFunction[target.BlendOpAlpha];
    if (IgnoresFactors(target.BlendOpAlpha)) return {.function = function};
    if (target.BlendOpAlpha == D3D10_DDI_BLEND_OP_ADD && target.SrcBlendAlpha == D3D10_DDI_BLEND_ZERO &&
        target.DestBlendAlpha == D3D10_DDI_BLEND_SRC_ALPHA)
        return {BlendFactor::TargetAlpha, BlendFactor::Zero, function};
    return {kBlendFactor[target.SrcBlendAlpha].alpha, kBlendFactor[target.DestBlendAlpha].alpha, function};
}

// Independent alpha is one flag for the whole record. It starts out set, unless the adapter wants
// it on demand; then a single blending target whose colour and alpha equations differ is enough to
// set it.
BlendRecord RecordOf(const BlendDescription& description, bool independentAlphaOnDemand) {
    BlendRecord record{.alphaToCoverage = description.alphaToCoverage, .independentAlpha = !independentAlphaOnDemand};
    for (uint32_t i = 0; i < kRenderTargets; ++i) {
        const D3D11_1_DDI_RENDER_TARGET_BLEND_DESC& target = description.targets[i];
        const bool blend = target.BlendEnable;
        record.targets[i] = {
            .blend = blend,
            .color = ColorEquation(target),
            .alpha = AlphaEquation(target),
            .writeMask = target.RenderTargetWriteMask,
            .logicOperation = target.LogicOpEnable != 0,
            .logicFunction = kLogicFunction[target.LogicOp],
            .clampBefore = blend,
            .clampAfter = blend,
        };
        // A target that doesn't blend has no say here, even if its equations differ.
        record.independentAlpha |= blend && record.targets[i].color != record.targets[i].alpha;
    }
    return record;
}

// The pixel stage command is filled from target 0 alone. Its writableTarget stays false until
// SetBlendState knows what is bound.
HRESULT TranslateBlend(Device& device, const D3D11_1_DDI_BLEND_DESC& given, BlendState& state) {
    const AdapterInfo& info = device.info;
    const BlendDescription description(given);
    const BlendRecord record = RecordOf(description, info.Has(adapter_info::kIndependentAlphaOnDemand));
    const BlendTarget& first = record.targets[0];
    state.record = record.Dwords();
    state.pixelStage =
        PixelStageBlend{
            .alphaToCoverage = record.alphaToCoverage,
            .writableTarget = false,
            .blend = first.blend,
            .sourceAlpha = first.alpha.source,
            .targetAlpha = first.alpha.target,
            .source = first.color.source,
            .target = first.color.target,
            .independentAlpha = record.independentAlpha,
        }
            .Dwords();
    state.alphaToCoverage = record.alphaToCoverage;
    // One writable channel is enough. Masks of 0xF for target 0, 0x1 for target 2 and 0 for the
    // rest give 0b101. Bits are only added, so the field has to start at 0.
    for (uint32_t i = 0; i < kRenderTargets; ++i)
        state.writableTargets |= ((record.targets[i].writeMask & 0xF) != 0) << i;
    state.analysis = Analyse(description, info.Has(adapter_info::kReducesBlending));
    return S_OK;
}

// --- binding -------------------------------------------------------------------------------------------------------

// Behind the blend state, both in one piece of the heap.
constexpr uint32_t kColorCalcAt = 128;
// The blend record has to end before kColorCalcAt, or the colour calc record would overwrite it.
// The extra kStateAlignment leaves room for aligning the start.
constexpr SpaceNeed kBlendNeed{
    .commands = SizeOf<ColorCalcPointer, BlendPointer, PixelStageBlend, SampleMask>,
    .dynamic = kStateAlignment + kColorCalcAt + SizeOf<ColorCalcRecord>,
};

// With outputs 0b01, bound targets 0b11 and writable targets 0b10, the first test passes but the
// second yields 0, so nothing can be written.
bool HasWritableTarget(const PipelineFacts& facts, const BlendState& state) {
    return facts.blendsWithoutTargets ||
           ((facts.pixelOutputs & facts.boundTargets) != 0 && (facts.pixelOutputs & state.writableTargets) != 0);
}

// Some adapters must not clamp what is blended into R11G11B10_FLOAT.
BlendRecord::Ready WithoutClamps(BlendRecord::Ready record, const PipelineFacts& facts) {
    // The record came by value, so the state object keeps its clamps for other formats. A change
    // of targetFormats marks the blend group, which brings this decision up to date.
    for (uint32_t i = 0; i < kRenderTargets; ++i) {
        if (facts.targetFormats.Get()[i] == DXGI_FORMAT_R11G11B10_FLOAT) BlendRecord::DontClampBefore(record, i);
    }
    return record;
}

}  // namespace

void DDI_CALL CreateBlendState(D3D10DDI_HDEVICE hDevice, const D3D11_1_DDI_BLEND_DESC* pBlendDesc,
                               D3D10DDI_HBLENDSTATE hState, RuntimeHandle) {
    CreateStateObject<BlendState>(hDevice, pBlendDesc, hState.pDrvPrivate, ErrorSite::BlendState, TranslateBlend);
}

void DDI_CALL DestroyBlendState(D3D10DDI_HDEVICE hDevice, D3D10DDI_HBLENDSTATE hState) {
    ReleaseObject<BlendState>(hDevice, hState.pDrvPrivate);
}

void DDI_CALL SetBlendState(D3D10DDI_HDEVICE hDevice, D3D10DDI_HBLENDSTATE hState, const FLOAT* pBlendFactor,
                            UINT sampleMask) {
    Device& device = DeviceFrom(hDevice);
    PipelineFacts& facts = device.facts;
    StateMarks& marks = device.marks;
    const BlendState* const state = StateFrom<BlendState>(hState);
    // Without a state nothing is sent, but additivity is withdrawn, so a geometry shader that
    // makes rectangles no longer counts on it.
    if (!state) {
        facts.isAdditive.Set(marks.stateDirty, false, facts.makesRectangles);
        return NoteSent(device, StateGroup::Blend);
    }
    // Room is reserved before anything is written or any fact changes. On failure the group isn't
    // noted as sent.
    if (Failed(BeginGraphicsCall(device, kBlendNeed))) return;

    // The factor is kept in the facts because SetDepthStencilState builds its own colour calc
    // record from it. Depth-stencil commands sent earlier point at a record with the former
    // factor.
    std::copy_n(pBlendFactor, facts.blendFactor.size(), facts.blendFactor.begin());
    device.live.sent.Forget(marks.stateDirty, MaskOf(StateGroup::DepthStencil));  // which brings the factor too
    const HeapSpace records = device.commands.dynamicHeap.Take(kColorCalcAt + SizeOf<ColorCalcRecord>, kStateAlignment);
    auto* const place = reinterpret_cast<uint32_t*>(records.cpu);
    if (device.info.Has(adapter_info::kNoClampBeforeFloatBlend)) [[unlikely]]
        StoreDwords(place, WithoutClamps(state->record, facts));
    else
        StoreDwords(place, state->record);
    // The offset is in bytes but place counts dwords: 128 / 4 puts the record at dword 32.
    StoreDwords(place + kColorCalcAt / sizeof *place, ColorCalcRecord{facts.blendFactor}.Dwords());

    // Patched in a copy, since the same state may be bound again with other targets or another
    // pixel shader.
    PixelStageBlend::Ready pixelStage = state->pixelStage;
    PixelStageBlend::SetWritableTarget(pixelStage, HasWritableTarget(facts, *state));
    CommandStream& stream = device.commands.stream;
    stream.Write(ColorCalcPointer{records.offset + kColorCalcAt}, BlendPointer{records.offset});
    stream.WriteReady(pixelStage);
    stream.Write(SampleMask{sampleMask});

    // Set marks dependents only when the value differs, so binding an equal state causes no
    // further work. dropsPixelsByAlpha is a plain field and marks nothing.
    facts.blendReductions.Set(marks.stateDirty, state->analysis.reductions);
    facts.dropsPixelsByAlpha = state->alphaToCoverage;
    facts.isAdditive.Set(marks.stateDirty, state->analysis.isAdditive, facts.makesRectangles);
    NoteSent(device, StateGroup::Blend);
}

}  // namespace CORE
