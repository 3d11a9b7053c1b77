#include "driver/core/passes/settling.h"

#include "driver/core/passes/blocks/color_blocks.h"
#include "driver/core/passes/blocks/depth_blocks.h"
#include "driver/core/passes/clears/target_fast_clear.h"
#include "driver/core/resources/waiting_work.h"

namespace CORE {
namespace {

bool IsBehind(const Resource& resource) {
    return resource.auxRecord && (resource.auxRecord->blocks->anyCleared || resource.auxRecord->blocks->anyCompressed);
}

// What a surface in this format shows of cleared blocks, if it can show them as they are.
std::optional<ClearValue> SeenClearValue(const Resource& resource, const SurfaceState& state) {
    const BlockColor& clear = resource.auxRecord->blocks->clear;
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
    if (!knowsBlocks) return SettleDepthBlocks(device, resource);
    UpdateHierarchicalDepth(device, resource);
    return S_OK;
}

// Flushes ask, and seldom find any.
[[gnu::noinline]] void SettleBlocksOf(Device& device, const RingPlace& shared) {
    for (const RingPlace* place = shared.next; place != &shared; place = place->next) {
        Resource& resource = *static_cast<const SharedBlocks&>(*place).resource;
        if (IsBehind(resource)) SettleBlocks(device, resource);
    }
}

}  // namespace

HRESULT SettleMemory(Device& device, Resource& resource) {
    if (const HRESULT hr = PrepareResourceForUse(device, resource); Failed(hr)) return hr;
    if (IsBehind(resource)) return SettleBlocks(device, resource);
    return resource.depth ? SettleDepthBlocks(device, resource) : S_OK;
}

void SettleShared(Device& device) {
    const RingPlace& shared = device.resources.shownToOthers;
    if (!shared.IsAlone()) SettleBlocksOf(device, shared);
}

HRESULT ForgetContents(Device& device, Resource& resource) {
    if (device.predicationEnabled || IsCopied(resource)) return SettleMemory(device, resource);
    DropClear(resource);
    if (IsBehind(resource)) {
        if (const HRESULT hr = ForgetBlocks(device, resource); Failed(hr)) return hr;
    }
    return SettleMemory(device, resource);
}

Replacement::~Replacement() {
    if (holdsClear_) resource_.waitingClear->busy = false;
}

// Blocks that are cleared hide what is written beneath. Compressed ones would take it for something else, and can't be
// forgotten yet: the next batch may be refused, and with it the texels that come instead. Nor is a copy's target
// forgotten if the copy had to wait: it waits again when the batch with its texels is refused, and no other. What tells
// several samples apart comes with them, and has to stay.
HRESULT Replacement::Begin() {
    WaitingClear* const clear = resource_.waitingClear.get();
    const bool isReplaced = !device_.predicationEnabled && !IsCopied(resource_) && (!clear || !clear->busy);
    if (!isReplaced) return SettleMemory(device_, resource_);
    if (clear) holdsClear_ = clear->busy = true;
    if (IsBehind(resource_) && (resource_.auxRecord->blocks->anyCompressed || resource_.desc.sampleCount > 1))
        return SettleBlocks(device_, resource_);
    return resource_.depth ? SettleDepthBlocks(device_, resource_) : S_OK;
}

HRESULT Replacement::End() {
    if (IsBehind(resource_))
        if (const HRESULT hr = ForgetBlocks(device_, resource_); Failed(hr)) return hr;
    if (holdsClear_) resource_.waitingClear->clear.Change(device_.commands.journal) = {};
    return S_OK;
}

HRESULT SettleForSurface(Device& device, Resource& resource, const SurfaceState& state) {
    if (const HRESULT hr = PrepareResourceForUse(device, resource); Failed(hr)) return hr;
    return !resource.HasClearedBlocks() || SeenClearValue(resource, state) ? S_OK
                                                                           : SettleClearedBlocks(device, resource);
}

HRESULT SettleForSampling(Device& device, Resource& resource, const View& view) {
    if (const HRESULT hr = PrepareResourceForUse(device, resource); Failed(hr)) return hr;
    if (resource.depth) return SettleDepthForSampling(device, resource, view);
    if (IsBehind(resource) && view.surfaceState.Get<surface::kAuxiliaryMode>() == 0)
        return SettleBlocks(device, resource);
    const bool isReady = !resource.HasClearedBlocks() || CanSampleClears(device, resource, view.surfaceState);
    return isReady ? S_OK : SettleClearedBlocks(device, resource);
}

}  // namespace CORE
