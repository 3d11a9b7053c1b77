#include "driver/core/passes/clears/target_fast_clear.h"

#include "driver/core/passes/resolves/auxiliary.h"

namespace CORE {
namespace {

// An instance of the rectangle for each slice.
constexpr PassCommands kClearingBlocks{{
    .generatedIds = {.instanceId = {true, 1, 0}},
    .clip = {.firstSliceOnly = false},
    .pixel = {.fastClear = true},
}};

// All cleared blocks of a resource stand for the same colour: those of another one are written out before.
HRESULT ChangeClearValue(Device& device, const RenderTargetView& view, Resource& resource, const ClearValue& value) {
    ClearValue& current = resource.auxRecord->clearValue;
    if (current == value) return S_OK;
    if (!view.coversResource && resource.aux.resolvePending)
        if (const HRESULT hr = ResolveAuxiliary(device, resource); Failed(hr)) return hr;
    current = value;
    device.marks.stateDirty |= resource.boundMask;
    return S_OK;
}

}  // namespace

bool CanClearBlocks(const Device& device, const RenderTargetView& view, const Resource& resource) {
    return resource.aux.enabled && resource.auxRecord->fastClears && !resource.slices && !device.predicationEnabled &&
           view.surfaceState.Format() == resource.surfaceState.Format();
}

HRESULT ClearBlocks(Device& device, const RenderTargetView& view, Resource& resource, const Color& color) {
    const ClearValue value = ValueInOwnFormat(FormatOf(view.format), color);
    if (const HRESULT hr = ChangeClearValue(device, view, resource, value); Failed(hr)) return hr;
    const PassRectangle blocks = BlocksOfMip(resource.desc, view.firstMip);
    InternalPass pass(device, {.kernel = kClearTargetKernel,
                               .commands = kClearingBlocks,
                               .width = static_cast<uint32_t>(blocks.right),
                               .height = static_cast<uint32_t>(blocks.bottom),
                               .samples = resource.desc.sampleCount,
                               .isPrimary = resource.desc.isPrimary,
                               .closing = Barrier::RenderTargetFlush});
    pass.SetRectangles({&blocks, 1});
    PassSurface surface = SurfaceOfMip(resource, view.firstMip, resource.main);
    surface.state.Set<surface::kFirstSlice>(view.firstSlice);
    if (!resource.desc.IsVolume()) surface.state.Set<surface::kDepth>(resource.desc.arraySize - view.firstSlice);
    pass.Draw({&surface, 1}, view.sliceCount);
    const HRESULT hr = pass.Finish();
    if (Succeeded(hr)) resource.aux.resolvePending = true;
    return hr;
}

}  // namespace CORE
