// A piece of GPU memory: its handle, layout, address, and the fences that say who still uses it.
#pragma once

#include "companions/surface_layout.h"
#include "ddi/resource_records.h"
#include "driver/core/hardware/gpu_address.h"
#include "driver/core/memory/ring_place.h"

#include <cstddef>
#include <span>

namespace CORE {

struct Device;
struct GpuAllocation;

// What moves when memory changes its owner.
struct AllocationState {
    D3DKMT_HANDLE hAllocation = 0;    // 0: none, or a part of `parentHeap`
    Device* device = nullptr;         // set while there is something to give back
    SurfaceLayout* layout = nullptr;  // owned; its bytes are the allocation's private data
    void* systemMemory = nullptr;     // owned; the memory itself when the driver brought it
    GpuAllocation* parentHeap = nullptr;

    GpuAddress gpuAddress = 0;
    GpuAddress addressBase = 0;       // commands name the memory by its distance from here
    std::byte* cpuAddress = nullptr;  // while locked or persistently mapped

    uint64_t pagingFence = 0;     // the GPU must not use the memory before the paging queue has reached it
    uint64_t lastWriteFence = 0;  // of the last batch that writes it
    uint64_t lastUseFence = 0;    // of the last batch that reads or writes it

    uint64_t surfaceSize = 0;     // main surface, auxiliary surfaces and tail
    uint64_t allocationSize = 0;  // what is mapped into the GPU's address space
    MemoryUsage usage{};
    bool isResident = false;
    bool isInWriteCaches = false;  // written by the batch of `lastWriteFence`, and not flushed since (FlushWrites)
    bool isPrimary = false;          // batches that write it name it to the kernel driver
    bool hasControlBit = false;      // protected or compressed: commands say so in their memory control
    bool flipsWithoutWait = false;   // as the kernel driver was told last
    bool belongsToResource = false;  // of the runtime, so it never serves another one
    uint8_t offerPriority = 0;       // of an offer that waits for the batch being written; 0: none
    uint8_t offerFlags = 0;
};

// The ring is that of the device's resident memory, in the order of last use.
struct GpuAllocation : AllocationState, RingPlace {
    GpuAllocation() = default;
    GpuAllocation(GpuAllocation&& other) noexcept;
    GpuAllocation& operator=(GpuAllocation&& other) noexcept;
    ~GpuAllocation();

    explicit operator bool() const { return hAllocation != 0 || parentHeap != nullptr; }
};

// The value that a command or a surface state carries for this memory.
inline GpuAddress AddressOf(const GpuAllocation& allocation, uint64_t offset = 0) {
    return allocation.gpuAddress - allocation.addressBase + offset;
}

// --- creation and release ------------------------------------------------------------------------------------------

// What the driver allocates for itself.
enum class AllocationKind : uint32_t {
    CommandBuffer = 1,
    Scratch = 2,
    DynamicHeap = 4,
    SurfaceHeap = 8,
    ShaderKernel = 0x10,
    BindingTablePool = 0x20,
    GatherPool = 0x40,
    InstructionHeap = 0x100,
    VertexRing = 0x200,
    DataBlob = 0x400,
    SaveArea = 0x8000,
};

enum class MemorySource : uint8_t {
    KernelDriver,
    SystemMemory,  // the driver's own; Kin11 has no use for it and ignores it
};

// Creates a buffer that only the driver uses: laid out, allocated, mapped, and filled when there is initial data.
// Without a size nothing is created. On failure the allocation stays empty.
HRESULT CreateInternalAllocation(Device& device, AllocationKind kind, uint64_t size, GpuAllocation& allocation,
                                 const void* initialData = nullptr, MemorySource source = MemorySource::KernelDriver);

// Allocates and maps the memory of a layout, and takes the layout over, also on failure. Null is a layout that could
// not be made.
HRESULT AllocateForLayout(Device& device, SurfaceLayout* layout, RuntimeHandle hRTResource, GpuAllocation& allocation);

// The same in one call for all slices of a resource: each allocation has its `layout` already, and nothing else.
HRESULT AllocateForLayouts(Device& device, std::span<GpuAllocation> allocations, RuntimeHandle hRTResource);

// Takes over what the runtime opened for a resource that another device shares: as many allocations as it names.
HRESULT OpenSharedAllocations(Device& device, std::span<const D3DDDI_OPENALLOCATIONINFO> opened,
                              std::span<GpuAllocation> allocations, RuntimeHandle hRTResource);

// Gives the allocation larger or smaller memory with other contents. On failure it keeps what it has.
HRESULT ResizeInternalAllocation(Device& device, AllocationKind kind, uint64_t size, GpuAllocation& allocation);

// Gives the allocation memory that the GPU does not use, locked for writing, so that nobody waits. What pointed to its
// address has to be written again. The contents are lost, unless somebody takes the old memory to copy from it.
HRESULT RenameAllocation(Device& device, GpuAllocation& allocation, GpuAllocation* old = nullptr);

// Empties the allocation. Its memory goes when the GPU has passed its last use, as it does at the end of its life.
void DestroyAllocation(GpuAllocation& allocation);

// The same for memory that other devices may open: it goes with the runtime's resource, which is gone after the call.
void DestroySharedAllocations(Device& device, std::span<GpuAllocation> allocations, RuntimeHandle hRTResource);

// Gives memory back at once, whoever uses it.
void FreeMemory(AllocationState& memory);

// Lets the kernel driver take the memory away until a batch uses it again. The GPU must have passed its last use.
HRESULT EvictAllocation(Device& device, GpuAllocation& allocation);

// --- use by the CPU --------------------------------------------------------------------------------------------------

enum class LockFlags : uint32_t {
    ReadOnly = 0x1,
    WriteOnly = 0x2,
    DonotWait = 0x4,
    IgnoreSync = 0x8,
    LockEntire = 0x10,
    IgnoreReadSync = 0x400,

    Read = ReadOnly | LockEntire,
    ReadWithoutWaiting = ReadOnly | DonotWait | LockEntire,
    Write = WriteOnly | LockEntire,
    WriteUnsynchronised = WriteOnly | DonotWait | IgnoreSync | LockEntire,
};
constexpr LockFlags operator|(LockFlags one, LockFlags other) {
    return LockFlags{static_cast<uint32_t>(one) | static_cast<uint32_t>(other)};
}
constexpr bool Has(LockFlags flags, LockFlags bit) {
    return (static_cast<uint32_t>(flags) & static_cast<uint32_t>(bit)) != 0;
}

// Sets `cpuAddress`, once the GPU no longer uses the memory in a way that conflicts with the access.
// D3DDDIERR_WASSTILLDRAWING when that would mean waiting, and the flags forbid it.
HRESULT LockAllocationForCpu(Device& device, LockFlags flags, GpuAllocation& allocation);

// Keeps the mapping for the next lock where that is allowed, unless forced.
HRESULT UnlockAllocation(Device& device, GpuAllocation& allocation, bool force = false);

// A lock that ends with its scope, unless the memory was locked before.
class CpuMapping {
public:
    CpuMapping() = default;
    CpuMapping(const CpuMapping&) = delete;
    CpuMapping& operator=(const CpuMapping&) = delete;
    ~CpuMapping();

    HRESULT Lock(Device& device, LockFlags flags, GpuAllocation& allocation);
    std::byte* Bytes() const { return allocation_->cpuAddress; }

private:
    Device* device_ = nullptr;
    GpuAllocation* allocation_ = nullptr;
    bool unlocks_ = false;
};

}  // namespace CORE
