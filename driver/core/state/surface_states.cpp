/*
 * On adapters that need it, emits a texture invalidate when a resource's surface format differs
 * from the one the previous call noted.
 */
#include "driver/core/state/surface_states.h"

#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/resources/resource.h"

namespace CORE {

void TrackSurfaceFormatChange(Device& device, Resource& resource) {
    if (!device.adapter.info.Has(adapter_info::kFormatChangeInvalidates)) return;
    const SurfaceFormat format = resource.surfaceState.Format();
    // With nothing noted yet there is no change: a first call only records.
    const bool changed = resource.passFormat && *resource.passFormat != format;
    if (kFamily == Family::Kin9 && changed) EmitBarrier(device, Barrier::TextureInvalidate);
    resource.passFormat = format;
}

}  // namespace CORE
