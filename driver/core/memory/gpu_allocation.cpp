#include "driver/core/memory/gpu_allocation.h"

#include "driver/adapter/adapter.h"
#include "driver/adapter/object_tracker.h"
#include "driver/core/device/device.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/memory/memory_failure.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

namespace CORE {
namespace {

// --- addresses -----------------------------------------------------------------------------------------------------

constexpr uint64_t kShortRange = uint64_t{1} << 32;  // what an offset in a command can span
constexpr AddressRange kDynamicState{kInstructionBase, kInstructionBase + kShortRange};
constexpr AddressRange kInstructions{kInstructionBase + 0x80'0000, kInstructionBase + kShortRange, kInstructionBase};
constexpr AddressRange kScratch{kGeneralStateBase, kGeneralStateBase + kShortRange, kGeneralStateBase};

const AddressRange& RangeFor(const SurfaceLayout& layout) {
    switch (layout.request.usage) {
        case MemoryUsage::DynamicStateHeap:
            return kDynamicState;
        case MemoryUsage::InstructionHeap:
            return kInstructions;
        case MemoryUsage::Scratch:
            return kScratch;
        default:
            return layout.pageSize > kPage ? kLargePages : kSmallPages;
    }
}

// The mapping lasts as long as the memory.
HRESULT UseCpuAddress(Device& device, GpuAllocation& allocation) {
    allocation.cpuAddress = nullptr;
    const HRESULT hr = LockAllocationForCpu(device, LockFlags::WriteUnsynchronised, allocation);
    allocation.gpuAddress = allocation.commandAddress = reinterpret_cast<uintptr_t>(allocation.cpuAddress);
    return hr;
}

// The address is valid at once; the GPU may use it when the paging queue has reached the fence.
HRESULT MapGpuAddress(Device& device, GpuAllocation& allocation) {
    if (device.memory.isAtCpuAddresses) return UseCpuAddress(device, allocation);
    const SurfaceLayout& layout = *allocation.layout;
    const AddressRange& range = RangeFor(layout);
    const bool isInternal = layout.request.flags.Has(LayoutFlag::DriverBuffer);
    D3DDDI_MAPGPUVIRTUALADDRESS arguments{
        .hPagingQueue = device.memory.hPagingQueue,
        .MinimumAddress = range.minimum,
        .MaximumAddress = range.maximum,
        .hAllocation = allocation.hAllocation,
        .SizeInPages = allocation.allocationSize / kPage,
        .Protection = isInternal ? kProtectionInternal : kProtectionResource,
        .DriverProtection = layout.pageSize,
    };
    const HRESULT hr = device.runtime.kernel.pfnMapGpuVirtualAddressCb(device.runtime.hRTDevice, &arguments);
    if (Failed(hr) && hr != E_PENDING) {
        TraceFailure(allocation, hr, MemoryFailure::NotMapped);
        return hr;
    }

    allocation.gpuAddress = arguments.VirtualAddress;
    allocation.commandAddress = arguments.VirtualAddress - range.base;
    allocation.pagingFence = arguments.PagingFenceValue;
    return S_OK;
}

// --- the kernel driver's part --------------------------------------------------------------------------------------

// The layout is the private data: whoever opens the memory later finds it there.
D3DDDI_ALLOCATIONINFO DescribeAllocation(SurfaceLayout& layout) {
    const LayoutRequest& request = layout.request;
    UINT flags = 0;
    if (request.flags.Has(LayoutFlag::Primary))
        flags = request.arraySize == 2 ? kAllocationPrimary | kAllocationStereo : kAllocationPrimary;
    return {
        .hAllocation = 0,
        .pSystemMem = reinterpret_cast<void*>(static_cast<uintptr_t>(request.existingMemory)),
        .pPrivateDriverData = &layout,
        .PrivateDriverDataSize = sizeof layout,
        .VidPnSourceId = request.vidPnSourceId,
        .Flags = flags,
    };
}

inline HRESULT Allocate(Device& device, RuntimeHandle kernelResource, std::span<D3DDDI_ALLOCATIONINFO> infos) {
    D3DDDICB_ALLOCATE arguments{
        .hResource = kernelResource,
        .NumAllocations = static_cast<UINT>(infos.size()),
        .pAllocationInfo = infos.data(),
    };
    device.memory.releases.FreeForAllocations(CompletedFence(device.memory), arguments.NumAllocations);
    const auto allocate = [&] { return device.runtime.kernel.pfnAllocateCb(device.runtime.hRTDevice, &arguments); };
    HRESULT hr = allocate();
    if (IsOutOfMemory(hr) && FreeDeferredMemory(device)) hr = allocate();
    return IsOutOfMemory(hr) ? E_OUTOFMEMORY : hr;
}

// Sessions that watch the live objects tell command buffers from other memory.
constexpr uint32_t kTrackedCommandBuffer = 1, kTrackedMemory = 5;

// Completes an allocation that has its layout and its handle.
HRESULT Adopt(Device& device, RuntimeHandle hRTResource, GpuAllocation& allocation) {
    const SurfaceLayout& layout = *allocation.layout;
    const LayoutRequest& request = layout.request;
    allocation.belongsToResource = hRTResource != nullptr;
    allocation.surfaceSize = layout.SurfaceSize();
    allocation.allocationSize = layout.AllocationSize();
    allocation.usage = request.usage;
    allocation.isPrimary = request.flags.Has(LayoutFlag::Primary);
    allocation.hasControlBit = request.protection != 0 || request.flags.Has(LayoutFlag::RenderCompression);
    allocation.deferredPlace = new (std::nothrow) DeferredMemory;
    if (!allocation.deferredPlace) return E_OUTOFMEMORY;
    TrackedObject& tracked = allocation.deferredPlace->tracked;
    tracked.handle = allocation.hAllocation;
    tracked.detail = static_cast<uint32_t>(request.usage);
    tracked.kind = request.flags.Has(LayoutFlag::DriverData) ? kTrackedCommandBuffer : kTrackedMemory;
    device.adapter.tracker->Track(tracked);
    return MapGpuAddress(device, allocation);
}

// All or none. What the kernel driver made is noted first, so that a failure gives all of it back.
HRESULT Allocate(Device& device, std::span<GpuAllocation> allocations, RuntimeHandle hRTResource,
                 std::span<D3DDDI_ALLOCATIONINFO> infos) {
    for (size_t i = 0; i < infos.size(); ++i) infos[i] = DescribeAllocation(*allocations[i].layout);
    const bool isShared = allocations[0].layout->request.flags.Has(LayoutFlag::CrossProcess);
    const RuntimeHandle kernelResource = isShared ? hRTResource : nullptr;
    HRESULT hr = Allocate(device, kernelResource, infos);
    if (Failed(hr)) return hr;
    for (size_t i = 0; i < infos.size(); ++i) {
        allocations[i].hAllocation = infos[i].hAllocation;
        allocations[i].kernelResource = kernelResource;
    }
    for (size_t i = 0; i < infos.size() && Succeeded(hr); ++i) hr = Adopt(device, hRTResource, allocations[i]);
    return hr;
}

}  // namespace

// --- ownership -----------------------------------------------------------------------------------------------------

namespace {

// Where another thread may be looking at them.
void LeaveResidents(Device& device, std::span<GpuAllocation> allocations) {
    const std::scoped_lock lock(device.memory.residency);
    for (GpuAllocation& allocation : allocations) allocation.Leave();
}

}  // namespace

GpuAllocation::GpuAllocation(GpuAllocation&& other) noexcept {
    *this = std::move(other);
}

GpuAllocation& GpuAllocation::operator=(GpuAllocation&& other) noexcept {
    if (this == &other) return *this;
    DestroyAllocation(*this);
    if (!other.device) return *this;
    const std::scoped_lock lock(other.device->memory.residency);
    static_cast<AllocationState&>(*this) = other;
    static_cast<AllocationState&>(other) = {};
    if (!other.IsAlone()) TakeOver(other);
    return *this;
}

namespace {

// Before others get its handle. What has failed before it was whole isn't known.
void Untrack(const AllocationState& memory) {
    if (memory.deferredPlace) memory.device->adapter.tracker->Untrack(memory.deferredPlace->tracked);
}

// Nobody gets memory back that only the batch being written still needs: when that is much, the next request for room
// ends the batch.
void LimitReleases(CommandBuffer& commands, uint64_t bytes) {
    constexpr uint64_t kMostBytes = 100 << 20;
    commands.releasedBytes += bytes;
    if (commands.releasedBytes > kMostBytes) commands.ReferToNoMore();
}

}  // namespace

void DestroyAllocation(GpuAllocation& allocation) {
    if (!allocation.device) return;
    Device& device = *allocation.device;
    LeaveResidents(device, {&allocation, 1});
    UnlockAllocation(device, allocation);

    // The kernel driver keeps what submitted batches use, but knows neither the batch being written nor when the driver
    // takes its own memory back, or addresses without memory.
    const bool isInBatch = IsInBatch(device, allocation);
    const bool hasToStay = isInBatch || ((allocation.systemMemory || allocation.tiles) && IsBusy(device, allocation));
    if (isInBatch) LimitReleases(device.commands, allocation.surfaceSize);
    if (!device.memory.releases.Add(allocation, device.commands.batchFence, hasToStay)) FreeMemory(allocation);
}

namespace {

void GiveBack(Device& device, const D3DDDICB_DEALLOCATE2& arguments) {
    device.runtime.kernel.pfnDeallocate2Cb(device.runtime.hRTDevice, &arguments);
}

// All memory of a kernel resource.
void FreeTogether(Device& device, std::span<GpuAllocation> allocations, RuntimeHandle kernelResource) {
    LeaveToRuntime(device, allocations);
    GiveBack(device, {.hResource = kernelResource});
}

}  // namespace

void LeaveToRuntime(Device& device, std::span<GpuAllocation> allocations) {
    std::ranges::for_each(allocations, Untrack);
    LeaveResidents(device, allocations);
    for (GpuAllocation& allocation : allocations) {
        allocation.hAllocation = 0;
        FreeMemory(allocation);
    }
}

void FreeMemory(AllocationState& memory) {
    if (!memory.device) return;
    Device& device = *memory.device;
    if (memory.hAllocation) {
        Untrack(memory);
        if (memory.kernelResource)
            GiveBack(device, {.hResource = memory.kernelResource});
        else
            GiveBack(device, {.NumAllocations = 1, .HandleList = &memory.hAllocation});
    }
    if (memory.layout) device.adapter.layouts->DestroyLayout(memory.layout);
    std::free(memory.systemMemory);
    delete memory.deferredPlace;
    memory = {};
}

void DestroySharedAllocations(Device& device, std::span<GpuAllocation> allocations, RuntimeHandle hRTResource) {
    // The kernel driver keeps it for the batches that it has.
    if (std::ranges::any_of(allocations, [&](const GpuAllocation& one) { return IsInBatch(device, one); }))
        FlushDevice(device);
    FreeTogether(device, allocations, hRTResource);
}

// --- creation ------------------------------------------------------------------------------------------------------

HRESULT AllocateForLayout(Device& device, SurfaceLayout* layout, RuntimeHandle hRTResource, GpuAllocation& allocation) {
    allocation.device = &device;
    allocation.layout = layout;
    D3DDDI_ALLOCATIONINFO info;
    const HRESULT hr = layout ? Allocate(device, {&allocation, 1}, hRTResource, {&info, 1}) : E_OUTOFMEMORY;
    if (Failed(hr)) FreeMemory(allocation);
    return hr;
}

HRESULT AllocateForLayouts(Device& device, std::span<GpuAllocation> allocations, RuntimeHandle hRTResource) {
    for (GpuAllocation& allocation : allocations) allocation.device = &device;
    HRESULT hr = E_OUTOFMEMORY;
    if (std::ranges::all_of(allocations, &GpuAllocation::layout)) {
        std::vector<D3DDDI_ALLOCATIONINFO> infos(allocations.size());
        hr = Allocate(device, allocations, hRTResource, infos);
    }
    if (Succeeded(hr)) return hr;
    if (const RuntimeHandle kernelResource = allocations[0].kernelResource)
        FreeTogether(device, allocations, kernelResource);
    else
        std::ranges::for_each(allocations, FreeMemory);
    return hr;
}

HRESULT OpenSharedAllocations(Device& device, std::span<const D3DDDI_OPENALLOCATIONINFO> opened,
                              std::span<GpuAllocation> allocations, RuntimeHandle hRTResource) {
    HRESULT hr = S_OK;
    for (size_t i = 0; i < opened.size() && Succeeded(hr); ++i) {
        const auto& [hAllocation, data, size] = opened[i];
        GpuAllocation& allocation = allocations[i];
        allocation.device = &device;
        allocation.hAllocation = hAllocation;
        allocation.kernelResource = hRTResource;
        allocation.layout = device.adapter.layouts->RestoreLayout(data, size);
        hr = allocation.layout ? Adopt(device, hRTResource, allocation) : E_OUTOFMEMORY;
    }
    return hr;
}

}  // namespace CORE
