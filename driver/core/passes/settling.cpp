#include "driver/core/passes/settling.h"

#include "driver/core/passes/resolves/control_surface.h"

namespace CORE {

HRESULT SettleMemory(Device& device, Resource& resource) {
    if (const HRESULT hr = PrepareResourceForUse(device, resource); Failed(hr)) return hr;
    const bool isBehind = resource.aux.resolvePending || resource.aux.writtenSinceResolve;
    return resource.auxRecord && isBehind ? ResolveControlSurface(device, resource) : S_OK;
}

void NoteWritten(Device& device, Resource& resource) {
    resource.onlyTexel.reset();
    if (resource.depth) resource.depth->cpuWritten = true;
    for (uint32_t stage = 0; stage < kStages; ++stage)
        if (resource.boundCbSlots[stage] != 0) device.marks.cbRangesDirty |= MaskOf(Stage(stage));
}

}  // namespace CORE
