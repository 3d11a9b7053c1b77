#include "driver/core/dxgi/present_steps.h"

#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/resource.h"
#include "kernel_driver/escapes.h"

#include <utility>

namespace CORE {

HRESULT PrepareToShow(Device& device, const DXGI_DDI_PRESENT_SURFACE& surface) {
    Resource* const resource = ResourceFrom(surface.hSurface);
    if (!resource) return S_OK;
    if (surface.SubResourceIndex >= resource->desc.SubresourceCount()) return E_INVALIDARG;
    if (resource->desc.sampleCount > 1) return E_INVALIDARG;  // there is nothing that the display could read
    return SettleMemory(device, *resource);
}

void AnnounceFlip(Device& device, GpuAllocation& memory, bool withoutWait) {
    if (!memory.isPrimary || std::exchange(memory.flipsWithoutWait, withoutWait) == withoutWait) return;
    NoWaitFlipEscape notice{.withoutWait = withoutWait, .hAllocation = memory.hAllocation};
    SendEscape(device, 0, &notice, sizeof notice);
}

HRESULT SubmitForPresent(Device& device) {
    ReplayRecordedCalls(device, RecorderMemory::Release);
    device.modes.flipWaitArmed = true;
    return FlushCommandBuffer(device);
}

}  // namespace CORE
