// A piece of GPU memory: its handle, layout, address, and the fences that say who still uses it.
#pragma once

#include "companions/surface_layout.h"
#include "ddi/resource_records.h"
#include "driver/common/ring_place.h"
#include "driver/core/hardware/gpu_address.h"

#include <cstddef>
#include <span>

namespace CORE {

struct Device;
struct GpuAllocation;
struct TileMappings;
struct DeferredMemory;

// What moves when memory changes its owner.
struct AllocationState {
    D3DKMT_HANDLE hAllocation = 0;            // 0: none, or `tiles`
    RuntimeHandle kernelResource = nullptr;   // with which it goes, by the runtime's name; null: it goes by its handle
    Device* device = nullptr;                 // set while there is something to give back
    SurfaceLayout* layout = nullptr;          // owned; its bytes are the allocation's private data
    void* systemMemory = nullptr;             // owned; the memory itself when the driver brought it
    TileMappings* tiles = nullptr;            // of a tiled resource: its addresses lead to memory of a pool
    DeferredMemory* deferredPlace = nullptr;  // owned; for after the release

    GpuAddress gpuAddress = 0;
    GpuAddress commandAddress = 0;    // as commands name it: counted from AddressRange::base
    std::byte* cpuAddress = nullptr;  // while locked or persistently mapped

    uint64_t pagingFence = 0;     // the GPU must not use the memory before the paging queue has reached it
    uint64_t lastWriteFence = 0;  // of the last batch that writes it
    uint64_t lastUseFence = 0;    // of the last batch that reads or writes it

    uint64_t surfaceSize = 0;     // main surface, auxiliary surfaces and tail
    uint64_t allocationSize = 0;  // what is mapped into the GPU's address space
    MemoryUsage usage{};
    bool isResident = false;
    bool isInWriteCaches = false;    // written by the batch of `lastWriteFence`, and not flushed since (FlushWrites)
    bool isPrimary = false;          // or treated as one by the runtime
    bool hasControlBit = false;      // protected or compressed: commands say so in their memory control
    bool flipsWithoutWait = false;   // as the kernel driver was told last
    bool belongsToResource = false;  // of the runtime, so it never serves another one
    bool changesHands = false;       // comes and goes with what the CPU writes (RenameAllocation)
    uint8_t offerPriority = 0;       // of an offer that waits for the batch being written; 0: none
    uint8_t offerFlags = 0;
};

// The ring is that of the device's resident memory, in the order of last use.
struct GpuAllocation : AllocationState, RingPlace {
    GpuAllocation() = default;
    GpuAllocation(GpuAllocation&& other) noexcept;
    GpuAllocation& operator=(GpuAllocation&& other) noexcept;
    ~GpuAllocation();

    explicit operator bool() const { return hAllocation != 0 || tiles != nullptr; }
};

// The value that a command or a surface state carries for this memory.
inline GpuAddress AddressOf(const GpuAllocation& allocation, uint64_t offset = 0) {
    return allocation.commandAddress + offset;
}

// --- creation and release ------------------------------------------------------------------------------------------

// Allocates and maps the memory of a layout, and takes the layout over, also on failure. Null is a layout that could
// not be made. Only what others may open belongs to the runtime's resource at the kernel driver.
HRESULT AllocateForLayout(Device& device, SurfaceLayout* layout, RuntimeHandle hRTResource, GpuAllocation& allocation);

// The same in one call for all slices of a resource: each allocation has its `layout` already, and nothing else.
HRESULT AllocateForLayouts(Device& device, std::span<GpuAllocation> allocations, RuntimeHandle hRTResource);

// Takes over what the runtime opened for a resource that another device shares: as many allocations as it names.
HRESULT OpenSharedAllocations(Device& device, std::span<const D3DDDI_OPENALLOCATIONINFO> opened,
                              std::span<GpuAllocation> allocations, RuntimeHandle hRTResource);

// Forgets them again, since no resource came of it. The runtime takes back what it opened in vain.
void LeaveToRuntime(Device& device, std::span<GpuAllocation> allocations);

// Empties the allocation, as the end of its life does. Its memory goes when the GPU has passed its last use. Needs no
// heap, and never flushes or waits.
void DestroyAllocation(GpuAllocation& allocation);

// The same for memory that other devices may open: it goes with the runtime's resource, which is gone after the call.
void DestroySharedAllocations(Device& device, std::span<GpuAllocation> allocations, RuntimeHandle hRTResource);

// Gives memory back at once, whoever uses it.
void FreeMemory(AllocationState& memory);

// Most allocations of a resource stay empty.
inline GpuAllocation::~GpuAllocation() {
    if (device) DestroyAllocation(*this);
}

}  // namespace CORE
