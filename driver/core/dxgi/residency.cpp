// Which memory the system may take first, and what it may take now.
#include "driver/core/cmdbuf/batch_memory.h"
#include "driver/core/cmdbuf/predication_off.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/memory/offers.h"
#include "driver/core/passes/blocks/color_blocks.h"

#include <algorithm>
#include <span>

namespace CORE {
namespace {

// Null: there is none of its own.
const D3DKMT_HANDLE* MemoryOf(D3D10DDI_HRESOURCE hResource) {
    const Resource* const resource = ResourceFrom(hResource);
    return resource && resource->main.hAllocation ? &resource->main.hAllocation : nullptr;
}

}  // namespace

// Any thread may ask, while another one gives the resource fresh memory. That has no priority yet, as after any discard.
HRESULT DDI_CALL SetResourcePriority(DXGI_DDI_ARG_SETRESOURCEPRIORITY* arguments) {
    if (!arguments) return S_OK;
    const Resource* const resource = ResourceFrom(arguments->hResource);
    if (!resource || resource->slices || resource->tiles || resource->tilePool) return E_INVALIDARG;
    const D3DKMT_HANDLE memory = resource->main.hAllocation;
    if (memory == 0) return S_OK;
    const D3DDDICB_SETPRIORITY priority{
        .NumAllocations = 1, .HandleList = &memory, .pPriorities = &arguments->Priority};
    const RuntimeLink& runtime = DeviceFrom(arguments->hDevice).runtime;
    const HRESULT hr = runtime.kernel.pfnSetPriorityCb(runtime.hRTDevice, &priority);
    return resource->main.hAllocation == memory ? hr : S_OK;
}

HRESULT DDI_CALL QueryResourceResidency(DXGI_DDI_ARG_QUERYRESOURCERESIDENCY* arguments) {
    if (!arguments) return S_OK;
    Device& device = DeviceFrom(arguments->hDevice);
    for (UINT i = 0; i < arguments->Resources; ++i) {
        const D3DDDICB_QUERYRESIDENCY query{.NumAllocations = 1,
                                            .HandleList = MemoryOf(arguments->phResources[i]),
                                            .pResidencyStatus = &arguments->pStatus[i]};
        if (!query.HandleList) return E_INVALIDARG;
        const HRESULT hr = device.runtime.kernel.pfnQueryResidencyCb(device.runtime.hRTDevice, &query);
        if (Failed(hr)) return hr;
    }
    return S_OK;
}

// --- trimming --------------------------------------------------------------------------------------------------------

// Memory goes that wasn't used during a whole period, as far as the kernel driver lets it go, or as much as the runtime
// wants. It may ask on any thread, while another one draws.
HRESULT DDI_CALL TrimResidencySet(DXGI_DDI_ARG_TRIMRESIDENCYSET* arguments) {
    if (!arguments) return S_OK;
    Device& device = DeviceFrom(arguments->hDevice);
    Memory& memory = device.memory;
    const UINT flags = arguments->TrimFlags;
    if (flags & kTrimRestartPeriodic) memory.lastTrimFence = CompletedFence(memory);
    if (flags & kTrimPeriodic) {
        const uint64_t lastTrim = memory.lastTrimFence;
        uint64_t all = UINT64_MAX;  // the GPU has passed it, so nobody waits
        memory.releases.FreeAllPassed(lastTrim);
        EvictIdleBatchMemory(device, lastTrim);
        EvictOldest(device, lastTrim, all);
        memory.lastTrimFence = CompletedFence(memory);
    }
    if (!(flags & kTrimToBudget)) return S_OK;
    const uint64_t lastSubmitted = device.commands.lastSubmittedFence;
    uint64_t& bytes = arguments->NumBytesToTrim;
    if (bytes > 0) bytes -= std::min(bytes, memory.releases.FreeAllPassed(CompletedFence(memory)));
    const HRESULT hr = EvictOldest(device, lastSubmitted ? lastSubmitted - 1 : 0, bytes);
    memory.lastTrimFence = CompletedFence(memory);
    return hr;
}

// --- lending ---------------------------------------------------------------------------------------------------------

namespace {

// What can be lent of a resource, the more important first.
template <class Visit>
HRESULT ForEachMemory(Resource& resource, Visit visit) {
    HRESULT hr = S_OK;
    const auto visitOne = [&](GpuAllocation& memory) {
        if (Succeeded(hr) && memory) hr = visit(memory);
    };
    std::ranges::for_each(resource.Allocations(), visitOne);
    if (resource.depth) visitOne(resource.depth->stencil);
    if (resource.auxRecord) visitOne(resource.auxRecord->own);
    if (resource.resolveSurface) visitOne(*resource.resolveSurface);
    return hr;
}

// The worst result of a resource's memory is that of the resource. Lost contents may be anything, but its blocks must
// not stand for something else than what is written next. Where memory is missing, nobody writes any more.
HRESULT Reclaim(Device& device, Resource& resource, D3DDDI_RECLAIM_RESULT& worst) {
    const HRESULT hr = ForEachMemory(resource, [&](GpuAllocation& memory) {
        D3DDDI_RECLAIM_RESULT result;
        const HRESULT reclaimed = ReclaimAllocation(device, memory, result);
        worst = std::max(worst, result);
        return reclaimed;
    });
    if (Failed(hr) || worst != D3DDDI_RECLAIM_RESULT_DISCARDED || !resource.auxRecord) return hr;
    const ScopedPredicationOff predicationOff(device);
    return ForgetBlocks(device, resource);
}

using Resources = std::span<const D3D10DDI_HRESOURCE>;

template <class Report>
HRESULT Reclaim(Device& device, Resources resources, Report report) {
    for (size_t i = 0; i < resources.size(); ++i) {
        Resource* const resource = ResourceFrom(resources[i]);
        auto worst = D3DDDI_RECLAIM_RESULT_OK;
        const HRESULT hr = resource ? Reclaim(device, *resource, worst) : S_OK;
        report(i, worst);
        if (Failed(hr)) return hr;
    }
    return S_OK;
}

// After a failure the application tries again, and looks at the answers to that.
template <class Report>
HRESULT ReclaimForApplication(Device& device, Resources resources, Report report) {
    if (const HRESULT hr = Reclaim(device, resources, report); Failed(hr)) return hr;
    for (const D3D10DDI_HRESOURCE handle : resources) {
        if (Resource* const resource = ResourceFrom(handle))
            ForEachMemory(*resource, [](GpuAllocation& memory) { return NoteLossTold(memory), S_OK; });
    }
    return S_OK;
}

// Whether they are as if they had never been lent.
bool TakeBack(Device& device, Resources resources) {
    bool areKept = true;
    const auto look = [&](size_t, D3DDDI_RECLAIM_RESULT result) { areKept &= result == D3DDDI_RECLAIM_RESULT_OK; };
    return Succeeded(Reclaim(device, resources, look)) && areKept;
}

}  // namespace

// After a failure the application goes on using them all. If that can't be, it hears what is lost when it reclaims them.
HRESULT DDI_CALL OfferResources1(DXGI_DDI_ARG_OFFERRESOURCES1* arguments) {
    if (!arguments) return S_OK;
    Device& device = DeviceFrom(arguments->hDevice);
    // Older runtimes have a record without flags.
    const UINT flags = device.runtime.interfaceVersion >= kInterface22 ? arguments->Flags : 0;
    const std::span handles(arguments->phResources, arguments->Resources);
    for (size_t i = 0; i < handles.size(); ++i) {
        Resource* const resource = ResourceFrom(handles[i]);
        if (!resource) continue;
        PrepareResourceForUse(device, *resource);
        // What was presented last would wait for the next frame, and the application offers it since there is none.
        if (resource->desc.Binds(D3D10_DDI_BIND_PRESENT) && IsInBatch(device, *resource)) FlushDevice(device);
        const HRESULT hr = ForEachMemory(*resource, [&](GpuAllocation& memory) {
            return OfferAllocation(device, memory, static_cast<uint8_t>(arguments->Priority),
                                   static_cast<uint8_t>(flags));
        });
        if (Succeeded(hr)) continue;
        return hr == D3DDDIERR_DEVICEREMOVED || TakeBack(device, handles.first(i + 1)) ? hr : S_OK;
    }
    return S_OK;
}

HRESULT DDI_CALL ReclaimResources(DXGI_DDI_ARG_RECLAIMRESOURCES* arguments) {
    if (!arguments) return S_OK;
    return ReclaimForApplication(DeviceFrom(arguments->hDevice), {arguments->phResources, arguments->Resources},
                                 [&](size_t i, D3DDDI_RECLAIM_RESULT result) {
                                     if (arguments->pDiscarded)
                                         arguments->pDiscarded[i] = result != D3DDDI_RECLAIM_RESULT_OK;
                                 });
}

HRESULT DDI_CALL ReclaimResources1(DXGI_DDI_ARG_RECLAIMRESOURCES1* arguments) {
    if (!arguments) return S_OK;
    return ReclaimForApplication(DeviceFrom(arguments->hDevice), {arguments->phResources, arguments->Resources},
                                 [&](size_t i, D3DDDI_RECLAIM_RESULT result) {
                                     if (arguments->pResults) arguments->pResults[i] = result;
                                 });
}

}  // namespace CORE
