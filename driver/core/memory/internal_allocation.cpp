/*
 * Makes and resizes the buffers that the driver uses for itself. A kind picks a row of a constant
 * table, the row becomes a layout request, and AllocateForLayout gives the resulting layout its
 * memory, into which initial data is then copied. All this happens on a local allocation that is
 * moved to the caller's as the last step, so a failure leaves the caller's as it was.
 */
#include "driver/core/memory/internal_allocation.h"

#include "driver/adapter/adapter.h"
#include "driver/common/copy.h"
#include "driver/common/round_up.h"
#include "driver/core/device/device.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace CORE {
namespace {

// What each kind asks of the surface-layout library.
struct KindTraits {
    AllocationKind kind;
    MemoryUsage usage;
    LayoutFlags flags;
    uint32_t tail = 0;  // bytes behind the contents, since the GPU fetches instructions ahead
};

using enum LayoutFlag;
constexpr uint32_t kPrefetched = 512;
constexpr std::array kKinds = {
    KindTraits{AllocationKind::CommandBuffer, MemoryUsage::CommandBuffer, {DriverData, CpuCached}},
    KindTraits{AllocationKind::Scratch, MemoryUsage::Scratch, {Heap, LayoutFlag::Scratch, LocalMemory}},
    KindTraits{AllocationKind::DynamicHeap, MemoryUsage::DynamicStateHeap, {Heap, CpuCached}},
    KindTraits{AllocationKind::SurfaceHeap, MemoryUsage::SurfaceStateHeap, {Heap, CpuCached}},
    KindTraits{
        AllocationKind::ShaderKernel, MemoryUsage::InstructionHeap, {Heap, ShaderKernels, CpuCached}, kPrefetched},
    KindTraits{AllocationKind::BindingTablePool, MemoryUsage::BindingTablePool, {Heap, CpuCached}},
    KindTraits{AllocationKind::GatherPool, MemoryUsage::GatherPool, {Heap, LocalMemory}},
    KindTraits{
        AllocationKind::InstructionHeap, MemoryUsage::InstructionHeap, {Heap, ShaderKernels, CpuCached}, kPrefetched},
    KindTraits{AllocationKind::VertexRing, MemoryUsage::VertexBuffer, {VertexBuffer, CpuCached}},
    KindTraits{AllocationKind::DataBlob, MemoryUsage::ConstantBuffer, {ConstantBuffer, CpuCached}},
    KindTraits{AllocationKind::SaveArea, MemoryUsage::CommandBuffer, {Heap, LocalMemory}},
};

const KindTraits& TraitsOf(AllocationKind kind) {
    // The search result is not checked, so a kind needs a row in kKinds before it is used here.
    return *std::ranges::find(kKinds, kind, &KindTraits::kind);
}

LayoutRequest RequestFor(const Device& device, const KindTraits& traits, uint64_t size, void* systemMemory) {
    LayoutRequest request{.flags = traits.flags, .usage = traits.usage, .width = size};
    request.flags.Set(Linear);
    request.flags.Set(DriverBuffer);
    // No separate local memory is asked for here: a gather pool's {Heap, LocalMemory} becomes
    // {Heap, CpuCached}, besides the two flags set above.
    if (device.memory.isAtCpuAddresses) {
        request.flags.Set(LocalMemory, false);
        request.flags.Set(CpuCached);
    }
    if (systemMemory) {
        request.flags.Set(LocalMemory, false);
        request.flags.Set(ExistingMemory);
        request.flags.Set(CpuBacked);
        request.existingMemory = reinterpret_cast<uintptr_t>(systemMemory);
        request.existingMemorySize = size;
    }
    return request;
}

HRESULT Fill(Device& device, GpuAllocation& allocation, const void* data, uint64_t size) {
    CpuMapping mapping;
    // The memory is new, so no GPU work can be using it and the lock needs no synchronisation.
    const HRESULT hr = mapping.Lock(device, LockFlags::WriteUnsynchronised, allocation);
    if (Failed(hr)) return hr;
    StreamingCopy(mapping.Bytes(), data, static_cast<uint32_t>(size));
    FinishCopies();
    return S_OK;
}

}  // namespace

HRESULT CreateInternalAllocation(Device& device, AllocationKind kind, uint64_t size, GpuAllocation& allocation,
                                 const void* initialData, MemorySource source) {
    if (size == 0) return S_OK;
    // Keeps the size within 32 bits, to which Fill narrows it.
    if (size > UINT32_MAX - kPage) return E_OUTOFMEMORY;
    const KindTraits& traits = TraitsOf(kind);
    // The tail counts before rounding: a shader kernel of exactly kPage bytes needs more than one
    // page, a dynamic heap of that size does not.
    const uint64_t rounded = RoundUp<uint64_t>(size + traits.tail, kPage);

    GpuAllocation created;
    if (kFamily == Family::Kin9 && source == MemorySource::SystemMemory) {
        created.systemMemory = std::aligned_alloc(kPage, static_cast<size_t>(rounded));
        if (!created.systemMemory) return E_OUTOFMEMORY;
        created.cpuAddress = static_cast<std::byte*>(created.systemMemory);
    }
    SurfaceLayout* layout =
        device.adapter.layouts->CreateLayout(RequestFor(device, traits, rounded, created.systemMemory));
    // A null layout needs no check before this, since the call takes it as a failure.
    if (const HRESULT hr = AllocateForLayout(device, layout, nullptr, created); Failed(hr)) return hr;
    if (initialData) {
        if (const HRESULT hr = Fill(device, created, initialData, size); Failed(hr)) {
            // No batch has seen this memory, so it can go at once instead of waiting for a fence.
            FreeMemory(created);
            return hr;
        }
    }
    allocation = std::move(created);
    return S_OK;
}

HRESULT ResizeInternalAllocation(Device& device, AllocationKind kind, uint64_t size, GpuAllocation& allocation) {
    GpuAllocation resized;
    const HRESULT hr = CreateInternalAllocation(device, kind, size, resized);
    // The old memory goes after the new exists, so both are held for a moment. A size of 0 also
    // succeeds and leaves the allocation empty.
    if (Succeeded(hr)) allocation = std::move(resized);
    return hr;
}

}  // namespace CORE
