#include "driver/core/passes/settling.h"

#include "driver/core/passes/resolves/control_surface.h"

namespace CORE {

void SettleMemory(Device& device, Resource& resource) {
    PrepareResourceForUse(device, resource);
    if (resource.auxRecord && (resource.aux.resolvePending || resource.aux.writtenSinceResolve))
        ResolveControlSurface(device, resource);
}

}  // namespace CORE
