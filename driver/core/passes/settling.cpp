#include "driver/core/passes/settling.h"

#include "driver/core/passes/resolves/control_surface.h"

namespace CORE {

HRESULT SettleMemory(Device& device, Resource& resource) {
    if (const HRESULT hr = PrepareResourceForUse(device, resource); Failed(hr)) return hr;
    const bool isBehind = resource.aux.resolvePending || resource.aux.writtenSinceResolve;
    return resource.auxRecord && isBehind ? ResolveControlSurface(device, resource) : S_OK;
}

}  // namespace CORE
