#include "driver/core/passes/settling.h"

#include "driver/core/passes/clears/hierarchical_depth.h"
#include "driver/core/passes/resolves/auxiliary.h"
#include "driver/core/resources/pending_work.h"

namespace CORE {
namespace {

bool IsBehind(const Resource& resource) {
    return resource.auxRecord && (resource.aux.resolvePending || resource.aux.writtenSinceResolve);
}

}  // namespace

HRESULT SettleMemory(Device& device, Resource& resource) {
    if (const HRESULT hr = PrepareResourceForUse(device, resource); Failed(hr)) return hr;
    if (IsBehind(resource)) return ResolveAuxiliary(device, resource);
    return resource.depth ? ResolveHierarchicalDepth(device, resource) : S_OK;
}

HRESULT ForgetContents(Device& device, Resource& resource) {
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

HRESULT SettleForView(Device& device, Resource& resource, const View& view) {
    if (const HRESULT hr = PrepareResourceForUse(device, resource); Failed(hr)) return hr;
    const bool knowsBlocks = view.surfaceState.Get<surface::kAuxiliaryMode>() != 0 &&
                             view.surfaceState.Format() == resource.surfaceState.Format();
    if (!resource.depth) return knowsBlocks || !resource.aux.resolvePending ? S_OK : ResolveAuxiliary(device, resource);
    if (view.memory == &resource.depth->stencil) return S_OK;
    if (!knowsBlocks) return ResolveHierarchicalDepth(device, resource);
    UpdateHierarchicalDepth(device, resource);
    return S_OK;
}

}  // namespace CORE
