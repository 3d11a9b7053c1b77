// The CPU's way to GPU memory.
#pragma once

#include "driver/core/memory/gpu_allocation.h"

namespace CORE {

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

// Gives the allocation memory that the GPU does not use, locked for writing, so that nobody waits. What pointed to its
// address has to be written again. The contents are lost, unless somebody takes the old memory to copy from it. When
// there is no memory or no address for that, the allocation keeps its own, and this waits for the GPU.
HRESULT RenameAllocation(Device& device, GpuAllocation& allocation, GpuAllocation* old = nullptr);

}  // namespace CORE
