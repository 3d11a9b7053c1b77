/*
 * Sets up the device's batch fence and paging queue, waits on fences, and gives back memory that
 * the GPU has passed. Progress is a rising number: batches have fence values, and the completed
 * value is read directly from memory, so WaitForFence calls the kernel driver only when that value
 * falls short. OpenMemory has to come first, as the waits and releases rely on the handles and
 * addresses it stores.
 */
#include "driver/core/memory/memory.h"

#include "driver/adapter/adapter.h"
#include "driver/core/device/device.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/memory/offers.h"
#include "kernel_driver/adapter_fields.h"

#include <algorithm>

namespace CORE {
namespace {

// By kind of address space.
constexpr std::array<bool, 6> kIsGlobal = {false, true, false, false, true, false};

void AskPolicies(SurfaceLayoutClient& layouts, MemoryPolicies& policies) {
    for (uint32_t usage = 0; usage < policies.cacheControl.size(); ++usage) {
        const uint8_t kind = layouts.AddressSpaceKind(MemoryUsage{usage});
        policies.cacheControl[usage] = layouts.CachePolicy(MemoryUsage{usage});
        // A kind beyond the table counts as not global; of the six in it, 1 and 4 are global.
        policies.isGlobal[usage] = kind < kIsGlobal.size() && kIsGlobal[kind];
    }
}

HRESULT CreateBatchFence(const RuntimeLink& runtime, Memory& memory) {
    D3DDDICB_CREATESYNCHRONIZATIONOBJECT2 arguments;
    if (const HRESULT hr = CreateFence(runtime, arguments); Failed(hr)) return hr;
    memory.hFence = arguments.hSyncObject;
    memory.completedFenceAddress = arguments.FenceValueCPUVirtualAddress;
    return S_OK;
}

HRESULT CreatePagingQueue(const RuntimeLink& runtime, Memory& memory) {
    D3DDDICB_CREATEPAGINGQUEUE arguments{};
    const HRESULT hr = runtime.kernel.pfnCreatePagingQueueCb(runtime.hRTDevice, &arguments);
    if (Failed(hr)) return hr;
    memory.hPagingQueue = arguments.hPagingQueue;
    memory.hPagingFence = arguments.hSyncObject;
    memory.pagingFenceAddress = arguments.FenceValueCPUVirtualAddress;
    return S_OK;
}

void DestroyFence(const RuntimeLink& runtime, D3DKMT_HANDLE hFence) {
    const D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT arguments{hFence};
    if (hFence) runtime.kernel.pfnDestroySynchronizationObjectCb(runtime.hRTDevice, &arguments);
}

}  // namespace

HRESULT CreateFence(const RuntimeLink& runtime, D3DDDICB_CREATESYNCHRONIZATIONOBJECT2& fence) {
    // Assigning the whole structure clears what the caller left in it, so the fence starts at 0.
    fence = {.Type = kMonitoredFence};
    return runtime.kernel.pfnCreateSynchronizationObject2Cb(runtime.hRTDevice, &fence);
}

HRESULT OpenMemory(Device& device) {
    Memory& memory = device.memory;
    // Set before anything is created, since ~Memory reaches the callbacks through it, also when a
    // later step here fails and leaves the fence behind.
    memory.runtime = &device.runtime;
    const AdapterInfo& info = device.info;
    memory.keepMapped = !info.Has(adapter_info::kNeverKeepMapped);
    memory.isAtCpuAddresses = info.GpuUsesCpuAddresses();
    if (memory.isAtCpuAddresses) memory.instructionBase = memory.generalStateBase = 0;
    AskPolicies(*device.adapter.layouts, memory.policies);
    const HRESULT hr = CreateBatchFence(device.runtime, memory);
    return Failed(hr) ? hr : CreatePagingQueue(device.runtime, memory);
}

Memory::~Memory() {
    // The highest value lets all deferred releases go without asking what the GPU has completed.
    releases.FreeAllPassed(UINT64_MAX);
    if (hPagingQueue) {
        const D3DDDI_DESTROYPAGINGQUEUE arguments{hPagingQueue};
        runtime->kernel.pfnDestroyPagingQueueCb(runtime->hRTDevice, &arguments);
    }
    if (runtime)
        for (const D3DKMT_HANDLE fence : {hFence, hTileFence}) DestroyFence(*runtime, fence);
}

void ReleasePassedMemory(Device& device) {
    device.memory.releases.FreeAfterSubmission(CompletedFence(device.memory));
    MakeWaitingOffers(device);
}

// Refused batches never run. What was released before, the kernel driver still keeps for those on their way.
bool FreeDeferredMemory(Device& device) {
    Memory& memory = device.memory;
    const uint64_t last = device.commands.batchFence - 1;
    // Has to be asked before the wait, after which the batch is no longer pending.
    const bool wasPending = IsPending(device, last);
    const bool isPassed = Succeeded(WaitForFence(device, last));
    const bool wasIdle = FreeIdleMemory(device);
    // With batchFence 8, `last` is 7. If the wait succeeds, the limit is 7, even when 7 was
    // refused and the wait was clamped to 6; if it fails with 5 completed, the limit is 5.
    const uint64_t freed = memory.releases.FreeAllPassed(isPassed ? last : CompletedFence(memory));
    return freed > 0 || wasIdle || (wasPending && isPassed);
}

HRESULT WaitForFence(Device& device, uint64_t fence) {
    if (fence >= device.commands.batchFence) {
        if (const HRESULT hr = FlushCommandBuffer(device); Failed(hr)) return hr;
    }
    // The value may lie beyond the last submission even after a flush, and a wait for it might not
    // end: 9 with 8 submitted last becomes 8.
    const uint64_t submitted = std::min(fence, device.commands.lastSubmittedFence);
    return submitted <= CompletedFence(device.memory) ? S_OK : WaitForSubmitted(device, submitted);
}

HRESULT WaitForSubmitted(Device& device, uint64_t fence) {
    return WaitOnCpu(device, device.memory.hFence, fence);
}

HRESULT WaitOnCpu(Device& device, D3DKMT_HANDLE hFence, uint64_t value) {
    ++device.memory.cpuWaits;
    // Without an event in the arguments, the call blocks until the fence reaches the value.
    const D3DDDICB_WAITFORSYNCHRONIZATIONOBJECTFROMCPU arguments{
        .ObjectCount = 1, .ObjectHandleArray = &hFence, .FenceValueArray = &value};
    return device.runtime.kernel.pfnWaitForSynchronizationObjectFromCpuCb(device.runtime.hRTDevice, &arguments);
}

}  // namespace CORE
