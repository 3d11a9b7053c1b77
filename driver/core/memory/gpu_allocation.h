// A piece of GPU memory: its handle, layout, address, and the fences that say who still uses it.
#pragma once

#include "companions/surface_layout.h"
#include "ddi/types.h"
#include "driver/core/gpu_address.h"

namespace CORE {

struct Device;
struct Resource;

// Who uses an allocation in other contexts; exists only for memory that is shared between them.
struct CrossContextUse;

struct GpuAllocation {
    GpuAllocation() = default;
    GpuAllocation(const GpuAllocation&) = delete;
    GpuAllocation& operator=(const GpuAllocation&) = delete;
    // Gives the memory back, once the GPU has passed its last use.
    ~GpuAllocation();

    D3DKMT_HANDLE hAllocation = 0;    // 0: none, or memory inside `parentHeap`
    Device* device = nullptr;         // set while there is something to give back
    SurfaceLayout* layout = nullptr;  // owned; its bytes are the allocation's private data
    GpuAddress gpuAddress = 0;
    uint64_t pagingFence = 0;  // the GPU must not use the address before the paging queue has reached it

    uint64_t lastReadFence = 0;
    uint64_t lastWriteFence = 0;
    uint64_t lastUseFence = 0;  // of the last batch that counted it
    bool readInBatch = false;
    bool writtenInBatch = false;
    bool isPrimary = false;  // batches that write it name it to the kernel driver
    bool isResident = false;
    bool needsGuardPage = false;

    std::byte* cpuAddress = nullptr;  // while locked or persistently mapped
    void* systemMemory = nullptr;     // owned; the allocation's memory when the driver brought it
    GpuAllocation* parentHeap = nullptr;
    uint64_t heapOffset = 0;
    CrossContextUse* crossContext = nullptr;
    Resource* owner = nullptr;

    uint64_t surfaceSize = 0;     // main surface, auxiliary surfaces and tail
    uint64_t allocationSize = 0;  // what is mapped into the GPU's address space
    uint32_t usage = 0;

    explicit operator bool() const { return hAllocation != 0 || parentHeap != nullptr; }
};

// --- creation and release ------------------------------------------------------------------------------------------

// What the driver allocates for itself.
enum class AllocationKind : uint32_t {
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

// Creates a buffer that only the driver uses: laid out, allocated, mapped, and filled when there is initial data.
// On failure the record stays empty.
HRESULT CreateInternalAllocation(Device& device, AllocationKind kind, uint32_t flags, const void* initialData,
                                 uint64_t size, GpuAllocation& allocation);

// Allocates and maps the memory of a layout, and takes the layout over, also on failure.
HRESULT AllocateForLayout(Device& device, SurfaceLayout* layout, RuntimeHandle hRTResource, GpuAllocation& allocation);

// Empties the record. Deferred: the memory goes when the GPU has passed its last use.
void DestroyAllocation(GpuAllocation& allocation, bool deferred);

// --- use by the GPU --------------------------------------------------------------------------------------------------

// Makes the memory resident for the batch being written and stamps its fences. Every command that names memory needs
// this first; for memory that the batch already uses it is a comparison.
bool ReferenceAllocation(Device& device, GpuAllocation& allocation, bool write);

// The value that a command or a surface state carries for this memory.
GpuAddress AddressOf(const GpuAllocation& allocation, uint64_t offset = 0);

// --- use by the CPU --------------------------------------------------------------------------------------------------

enum class LockFlags : uint32_t {
    ReadOnly = 0x1,
    WriteOnly = 0x2,
    DonotWait = 0x4,
    IgnoreSync = 0x8,
    LockEntire = 0x10,
    Discard = 0x80,
    IgnoreReadSync = 0x400,

    Read = ReadOnly | LockEntire,
    ReadWithoutWaiting = ReadOnly | DonotWait | LockEntire,
    Write = WriteOnly | LockEntire,
    WriteUnsynchronised = WriteOnly | DonotWait | IgnoreSync | LockEntire,
};
constexpr bool Has(LockFlags flags, LockFlags bit) {
    return (static_cast<uint32_t>(flags) & static_cast<uint32_t>(bit)) != 0;
}

// Gives the CPU an address once the GPU no longer uses the memory in a way that conflicts with the access.
HRESULT LockAllocationForCpu(Device& device, LockFlags flags, GpuAllocation& allocation, void*& address);

// Keeps persistent mappings unless forced.
HRESULT UnlockAllocation(Device& device, GpuAllocation& allocation, bool force = false);

}  // namespace CORE
