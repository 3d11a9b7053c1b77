#include "driver/core/passes/settling.h"

#include "driver/core/passes/resolves/control_surface.h"

namespace CORE {

HRESULT SettleMemory(Device& device, Resource& resource) {
    const HRESULT hr = PrepareResourceForUse(device, resource);
    if (resource.auxRecord && (resource.aux.resolvePending || resource.aux.writtenSinceResolve))
        ResolveControlSurface(device, resource);
    return hr;
}

}  // namespace CORE
