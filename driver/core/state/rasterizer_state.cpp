/*
 * Packs a rasterizer description into clip, setup and raster commands at creation and sends all
 * three on binding. Only the clip command depends on the bound shaders, so it is the one that is
 * patched, in a copy. Binding then publishes the cull mode, conservative rasterization, forced
 * samples and wireframe, which may mark shaders and outputs to be sent again.
 */
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/state/pipeline_facts.h"
#include "driver/core/state/state_creation.h"

namespace CORE {
namespace {

// Multisampling wins: with both flags set, the antialiased width isn't used.
constexpr uint32_t LineWidthOf(const D3D11_1_DDI_RASTERIZER_DESC& given) {
    if (given.MultisampleEnable) return kMultisampledLineWidth;
    return given.AntialiasedLineEnable ? kAntialiasedLineWidth : 0;
}

HRESULT TranslateRasterizer(Device& device, const D3DWDDM2_0DDI_RASTERIZER_DESC& given, RasterizerState& state) {
    // TakeRequest stands first in its condition, so a waiting request is taken even if the
    // description asks for conservative rasterization itself. The depth offset can stay on
    // throughout, because a bias and slope of 0 add nothing.
    const RasterState raster{
        .depthClip = given.DepthClipEnable != 0,
        .conservative = TakeRequest(device, RequestTarget::Rasterizer) || given.ConservativeRasterizationMode == 1,
        .frontCounterClockwise = given.FrontCounterClockwise != 0,
        .forcedSamples = given.ForcedSampleCount,
        .cull = CodeFor(kCullMode, given.CullMode),
        .multisample = given.MultisampleEnable != 0,
        .depthOffset = true,
        .wireframe = given.FillMode == D3D10_DDI_FILL_WIREFRAME,
        .antialiasedLines = given.AntialiasedLineEnable != 0,
        .scissor = given.ScissorEnable != 0,
        .offsetConstant = static_cast<float>(given.DepthBias),
        .offsetScale = given.SlopeScaledDepthBias,
        .offsetClamp = given.DepthBiasClamp,
    };
    state.clip = kApplicationClip.Dwords();
    state.setup = SetupState{.viewportTransform = true, .statistics = true, .lineWidth = LineWidthOf(given)}.Dwords();
    state.raster = raster.Dwords();
    // Kept apart from the packed dwords, so that binding can publish them without unpacking
    // anything.
    state.cull = raster.cull;
    state.forcedSamples = raster.forcedSamples;
    state.isWireframe = raster.wireframe;
    state.isConservative = raster.conservative;
    return S_OK;
}

constexpr SpaceNeed kRasterizerNeed{.commands = SizeOf<ClipState, SetupState, RasterState>};

}  // namespace

void DDI_CALL CreateRasterizerState(D3D10DDI_HDEVICE hDevice, const D3DWDDM2_0DDI_RASTERIZER_DESC* pRasterDesc,
                                    D3D10DDI_HRASTERIZERSTATE hState, RuntimeHandle) {
    CreateStateObject<RasterizerState>(hDevice, pRasterDesc, hState.pDrvPrivate, ErrorSite::RasterizerState,
                                       TranslateRasterizer);
}

void DDI_CALL DestroyRasterizerState(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRASTERIZERSTATE hState) {
    ReleaseObject<RasterizerState>(hDevice, hState.pDrvPrivate);
}

void DDI_CALL SetRasterizerState(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRASTERIZERSTATE hState) {
    Device& device = DeviceFrom(hDevice);
    PipelineFacts& facts = device.facts;
    StateMarks& marks = device.marks;
    const RasterizerState* const state = StateFrom<RasterizerState>(hState);
    // Nothing is sent without a state, and the facts keep the values of the one bound before.
    if (!state) return NoteSent(device, StateGroup::Rasterizer);
    if (Failed(BeginGraphicsCall(device, kRasterizerNeed))) return;

    // A shader that chooses the viewport may use indices up to 15; otherwise the limit is 0. All
    // three facts mark this group when they change, so the clip command is fitted again after a
    // change of shaders.
    ClipState::Ready clip = state->clip;
    ClipState::FitShaders(clip, facts.interpolatesLinearly, !facts.choosesSlice,
                          facts.choosesViewport ? kMostViewports - 1 : 0);
    CommandStream& stream = device.commands.stream;
    stream.WriteReady(clip);
    stream.WriteReady(state->setup);
    stream.WriteReady(state->raster);

    // A new cull mode concerns the pixel shader only if another of its programs would then fit
    // better, and wireframe concerns the geometry shader only if it makes rectangles. The other
    // two mark their dependents on any change.
    facts.cull.Set(marks.stateDirty, state->cull, facts.pixelsDependOnCulling);
    facts.isConservative.Set(marks.stateDirty, state->isConservative);
    facts.forcedSamples.Set(marks.stateDirty, state->forcedSamples);
    facts.isWireframe.Set(marks.stateDirty, state->isWireframe, facts.makesRectangles);
    NoteSent(device, StateGroup::Rasterizer);
}

}  // namespace CORE
