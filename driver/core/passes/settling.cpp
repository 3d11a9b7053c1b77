#include "driver/core/passes/settling.h"

#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/passes/clears/hierarchical_depth.h"
#include "driver/core/passes/clears/target_fast_clear.h"
#include "driver/core/passes/resolves/auxiliary.h"
#include "driver/core/resources/pending_work.h"

namespace CORE {
namespace {

bool IsBehind(const Resource& resource) {
    return resource.auxRecord && (resource.aux.resolvePending || resource.aux.writtenSinceResolve);
}

// What a surface in this format shows of cleared blocks, if it can show them as they are.
std::optional<ClearValue> SeenClearValue(const Resource& resource, const SurfaceState& state) {
    const BlockColor& clear = resource.auxRecord->clear;
    if (state.Get<surface::kAuxiliaryMode>() == 0) return {};
    return state.Format() == clear.format ? clear.value : ValueOf(state.Format(), clear.texel);
}

bool CanSampleClears(const Device& device, const Resource& resource, const SurfaceState& state) {
    const std::optional<ClearValue> value = SeenClearValue(resource, state);
    if (!value || resource.desc.sampleCount > 1) return value.has_value();
    return CanSampleBlocks(device, resource, *value);
}

HRESULT SettleDepthForSampling(Device& device, Resource& resource, const View& view) {
    if (view.memory == &resource.depth->stencil) return S_OK;
    const bool knowsBlocks = view.surfaceState.Get<surface::kAuxiliaryMode>() != 0 &&
                             view.surfaceState.Format() == resource.surfaceState.Format();
    if (!knowsBlocks) return ResolveHierarchicalDepth(device, resource);
    UpdateHierarchicalDepth(device, resource);
    return S_OK;
}

}  // namespace

HRESULT SettleMemory(Device& device, Resource& resource) {
    if (const HRESULT hr = PrepareResourceForUse(device, resource); Failed(hr)) return hr;
    if (IsBehind(resource)) return ResolveAuxiliary(device, resource);
    return resource.depth ? ResolveHierarchicalDepth(device, resource) : S_OK;
}

HRESULT ForgetContents(Device& device, Resource& resource) {
    ReplayRecordedCalls(device);  // they may read what is forgotten now
    if (device.predicationEnabled) return SettleMemory(device, resource);
    if (resource.pendingClear && resource.pendingClear->IsWaiting()) resource.pendingClear->clear = {};
    if (IsBehind(resource)) {
        if (const HRESULT hr = ResetAuxiliary(device, resource); Failed(hr)) return hr;
    }
    return SettleMemory(device, resource);
}

void NoteWritten(Device& device, Resource& resource) {
    resource.onlyTexel.reset();
    device.marks.stateDirty |= resource.boundMask;  // binding it again makes its readers wait
    if (resource.depth) resource.depth->cpuWritten = true;
    for (uint32_t stage = 0; stage < kStages; ++stage)
        if (resource.boundCbSlots[stage] != 0) device.marks.cbRangesDirty |= MaskOf(Stage(stage));
}

HRESULT SettleForSurface(Device& device, Resource& resource, const SurfaceState& state) {
    if (const HRESULT hr = PrepareResourceForUse(device, resource); Failed(hr)) return hr;
    return !resource.aux.resolvePending || SeenClearValue(resource, state) ? S_OK : ResolveClears(device, resource);
}

HRESULT SettleForSampling(Device& device, Resource& resource, const View& view) {
    if (const HRESULT hr = PrepareResourceForUse(device, resource); Failed(hr)) return hr;
    if (resource.depth) return SettleDepthForSampling(device, resource, view);
    if (IsBehind(resource) && view.surfaceState.Get<surface::kAuxiliaryMode>() == 0)
        return ResolveAuxiliary(device, resource);
    const bool isReady = !resource.aux.resolvePending || CanSampleClears(device, resource, view.surfaceState);
    return isReady ? S_OK : ResolveClears(device, resource);
}

}  // namespace CORE
