#include "driver/core/memory/cpu_access.h"

#include "driver/adapter/adapter.h"
#include "driver/core/device/device.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/memory/memory_failure.h"

namespace CORE {
namespace {

bool IsRead(LockFlags flags) {
    return Has(flags, LockFlags::ReadOnly) ||
           (!Has(flags, LockFlags::WriteOnly) && Has(flags, LockFlags::IgnoreReadSync));
}

// Nobody knows how far a GPU came that is gone.
HRESULT WaitForGpu(Device& device, LockFlags flags, const AllocationState& memory) {
    if (Has(flags, LockFlags::IgnoreSync)) return S_OK;
    const uint64_t fence = IsRead(flags) ? memory.lastWriteFence : memory.lastUseFence;
    if (IsPending(device, fence)) {
        if (Has(flags, LockFlags::DonotWait)) return D3DDDIERR_WASSTILLDRAWING;
        if (const HRESULT hr = WaitForFence(device, fence); Failed(hr)) return hr;
    }
    return IsGone(device) ? D3DDDIERR_DEVICEREMOVED : S_OK;
}

bool MayWait(LockFlags flags) {
    return Has(flags, LockFlags::IgnoreSync) || !Has(flags, LockFlags::DonotWait);
}

// Released memory keeps its own while it waits. Who has another way than to wait for it takes that.
bool FreeAddresses(Device& device, LockFlags flags) {
    Memory& memory = device.memory;
    return MayWait(flags) ? FreeDeferredMemory(device) : memory.releases.FreeAllPassed(CompletedFence(memory)) > 0;
}

// Whether some will be free without anybody's doing, so that it makes sense to ask again.
bool AreAddressesOnTheirWay(const Device& device) {
    return !device.memory.releases.IsEmpty() && IsPending(device, device.commands.lastSubmittedFence);
}

HRESULT MapForCpu(Device& device, LockFlags flags, GpuAllocation& allocation) {
    if (allocation.cpuAddress) return S_OK;
    D3DDDICB_LOCK2 arguments{.hAllocation = allocation.hAllocation};
    const auto lock = [&] { return device.runtime.kernel.pfnLock2Cb(device.runtime.hRTDevice, &arguments); };
    HRESULT hr = lock();
    if (IsOutOfMemory(hr) && FreeAddresses(device, flags)) hr = lock();
    if (IsOutOfMemory(hr) && !MayWait(flags) && AreAddressesOnTheirWay(device)) return D3DDDIERR_WASSTILLDRAWING;
    if (Succeeded(hr)) allocation.cpuAddress = static_cast<std::byte*>(arguments.pData);
    return hr;
}

bool StaysMapped(const Device& device, const GpuAllocation& allocation) {
    const LayoutFlags& flags = allocation.layout->request.flags;
    return device.memory.keepMapped && !flags.Has(LayoutFlag::NotKeptMapped) && !flags.Has(LayoutFlag::Compressed);
}

}  // namespace

HRESULT LockAllocationForCpu(Device& device, LockFlags flags, GpuAllocation& allocation) {
    if (const HRESULT hr = WaitForGpu(device, flags, allocation); Failed(hr)) return hr;
    return MapForCpu(device, flags, allocation);
}

HRESULT UnlockAllocation(Device& device, GpuAllocation& allocation, bool force) {
    if (!allocation.cpuAddress || !allocation.hAllocation) return S_OK;
    if (allocation.systemMemory || device.memory.isAtCpuAddresses) return S_OK;
    if (!force && StaysMapped(device, allocation)) return S_OK;
    allocation.cpuAddress = nullptr;
    const D3DDDICB_UNLOCK2 arguments{.hAllocation = allocation.hAllocation};
    return device.runtime.kernel.pfnUnlock2Cb(device.runtime.hRTDevice, &arguments);
}

CpuMapping::~CpuMapping() {
    if (unlocks_) UnlockAllocation(*device_, *allocation_);
}

HRESULT CpuMapping::Lock(Device& device, LockFlags flags, GpuAllocation& allocation) {
    const bool wasLocked = allocation.cpuAddress != nullptr;
    const HRESULT hr = LockAllocationForCpu(device, flags, allocation);
    if (Failed(hr)) return hr;
    device_ = &device;
    allocation_ = &allocation;
    unlocks_ = !wasLocked;
    return S_OK;
}

// --- fresh memory --------------------------------------------------------------------------------------------------

namespace {

HRESULT TakeLike(Device& device, const SurfaceLayout& layout, GpuAllocation& allocation) {
    if (!device.memory.releases.TakeLike(layout, CompletedFence(device.memory), allocation)) {
        SurfaceLayout* const copy = device.adapter.layouts->CloneLayout(layout);
        if (const HRESULT hr = AllocateForLayout(device, copy, nullptr, allocation); Failed(hr)) return hr;
    }
    return MapForCpu(device, LockFlags::WriteUnsynchronised, allocation);
}

}  // namespace

HRESULT RenameAllocation(Device& device, GpuAllocation& allocation, GpuAllocation* old) {
    if (!old && !IsBusy(device, allocation)) return MapForCpu(device, LockFlags::WriteUnsynchronised, allocation);

    GpuAllocation fresh;
    const HRESULT hr = TakeLike(device, *allocation.layout, fresh);
    if (Failed(hr)) return IsOutOfMemory(hr) ? LockAllocationForCpu(device, LockFlags::Write, allocation) : hr;

    allocation.changesHands = fresh.changesHands = true;
    if (old) *old = std::move(allocation);
    allocation = std::move(fresh);
    return S_OK;
}

}  // namespace CORE
