/*
 * Brings a surface's memory up to date, picks the memory that the display reads, tells the kernel
 * driver how it flips, and submits the batch. PrepareToShow has to come first, since it rejects a
 * bad subresource index that the functions picking the memory use unchecked. Once a resource has a
 * resolve surface, that one stands for it.
 */
#include "driver/core/dxgi/present_steps.h"

#include "driver/core/cmdbuf/batch.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/passes/resolves/multisample_resolve.h"
#include "driver/core/passes/settling.h"
#include "driver/core/shaders/profiler_link.h"
#include "kernel_driver/escapes.h"

#include <utility>

namespace CORE {

HRESULT PrepareToShow(Device& device, const DXGI_DDI_PRESENT_SURFACE& surface) {
    Resource* const resource = ResourceFrom(surface.hSurface);
    if (!resource) return S_OK;
    const bool isThere = surface.SubResourceIndex < resource->desc.SubresourceCount();
    // The index is checked first, as AllocationOf is called only with one in range.
    if (!isThere || !resource->AllocationOf(surface.SubResourceIndex).hAllocation) return E_INVALIDARG;
    return resource->desc.sampleCount > 1 ? ResolveToShow(device, *resource, surface.SubResourceIndex)
                                          : SettleMemory(device, *resource);
}

// Has to choose as ShownMemory does, or pacing would compare other pixels than those presented.
SlicePart ShownPart(Resource& resource, uint32_t subresource) {
    if (resource.resolveSurface) return {.copy = resource.resolveSurface.get()};
    return {.subresource = subresource};
}

GpuAllocation& ShownMemory(Resource& resource, uint32_t subresource) {
    return resource.resolveSurface ? *resource.resolveSurface : resource.AllocationOf(subresource);
}

PassSurface PictureOf(Device& device, Resource& resource, const SlicePart& part, bool isWritten) {
    SurfaceFormat format = SurfaceFormatOf(resource.desc.format, false);
    // The second plane holds two channels: R8 becomes R8G8, and anything else is taken as R16G16.
    if (part.plane == 1)
        format = format == SurfaceFormat::R8_UNORM ? SurfaceFormat::R8G8_UNORM : SurfaceFormat::R16G16_UNORM;
    return SurfaceOf(device, resource, part, {format, ElementBytesOf(resource, part.plane, part.copy)}, isWritten);
}

void ReferencePresented(Device& device, GpuAllocation& memory, bool isWritten) {
    ReferenceAllocation(device, memory, isWritten);
    AwaitBatch(device.commands);
}

void AnnounceFlip(Device& device, GpuAllocation& memory, bool withoutWait) {
    // The exchange stores the new value at once, so that the kernel driver hears only of changes.
    // For memory that isn't primary the flag stays untouched.
    if (!memory.isPrimary || std::exchange(memory.flipsWithoutWait, withoutWait) == withoutWait) return;
    NoWaitFlipEscape notice{.withoutWait = withoutWait, .hAllocation = memory.hAllocation};
    SendEscape(device, 0, &notice, sizeof notice);
}

HRESULT SubmitForPresent(Device& device, ShownBy how) {
    // Before the flush below, so that what is owed to shared surfaces goes out too.
    SettleShared(device);
    if (device.recorder) device.recorder->ReleaseMemory();
    if (device.frames.End(how == ShownBy::Present)) EndProfiledFrame(device);
    device.modes.lasting.ChangeForGood([](LastingModes& modes) { modes.flipWaitArmed = true; });
    return FlushCommandBuffer(device);
}

}  // namespace CORE
