// The device's memory: the fences of the GPU and of paging, residency, and what waits to be released.
#pragma once

#include "ddi/kernel_callbacks.h"
#include "driver/common/spin_lock.h"
#include "driver/core/memory/cpu_access.h"
#include "driver/core/memory/deferred_releases.h"
#include "driver/core/memory/internal_allocation.h"

#include <array>
#include <atomic>

namespace CORE {

struct RuntimeLink;

// A fence value that several threads may raise and that never falls.
class RisingFence {
public:
    void RaiseTo(uint64_t value) {
        uint64_t now = value_.load(std::memory_order_relaxed);
        while (now < value && !value_.compare_exchange_weak(now, value)) {
        }
    }
    uint64_t Take() { return value_.load(std::memory_order_relaxed) ? value_.exchange(0) : 0; }

private:
    std::atomic<uint64_t> value_ = 0;
};

// What the surface-layout library says of each usage, asked once so that commands need not.
struct MemoryPolicies {
    std::array<uint8_t, 256> cacheControl{};
    std::array<bool, 256> isGlobal{};
};

// What a fence shows before there is one.
inline constexpr UINT64 kNoFence = 0;

// Outlives all other parts of the device, which may own memory.
struct Memory {
    ~Memory();

    const RuntimeLink* runtime = nullptr;  // set once there may be something to give back

    // The fence that every submission signals. Its completed value is read where the GPU writes it.
    D3DKMT_HANDLE hFence = 0;
    const volatile UINT64* completedFenceAddress = &kNoFence;
    std::atomic<uint32_t> cpuWaits = 0;  // creations that lack memory wait on any thread

    // Tiles change beside the batches, so that the GPU signals a fence of their own before and waits for it after. There
    // is none until the first change.
    D3DKMT_HANDLE hTileFence = 0;
    const volatile UINT64* tileFenceAddress = &kNoFence;
    std::atomic<uint64_t> lastTileFence = 0;

    D3DKMT_HANDLE hPagingQueue = 0;
    D3DKMT_HANDLE hPagingFence = 0;
    const volatile UINT64* pagingFenceAddress = &kNoFence;
    RisingFence pagingFenceToWait;  // what the next submission must wait for

    bool keepMapped = true;         // allocations keep their CPU address between locks
    bool isAtCpuAddresses = false;  // memory lies where the CPU sees it
    GpuAddress instructionBase = kInstructionBase;
    GpuAddress generalStateBase = kGeneralStateBase;

    MemoryPolicies policies;
    // The system trims memory on a thread of its own: who changes what is resident holds the lock, but never for long.
    SpinLock residency;
    RingPlace residents;  // the memory used longest ago comes first
    DeferredReleases releases;
    bool hasWaitingOffers = false;
    std::atomic<uint64_t> lastTrimFence = 0;  // completed when the runtime last had memory trimmed
};

// Creation's share in this folder: the fence, the paging queue, and what they need.
HRESULT OpenMemory(Device& device);

// A fence that begins with 0.
HRESULT CreateFence(const RuntimeLink& runtime, D3DDDICB_CREATESYNCHRONIZATIONOBJECT2& fence);

// For after every submission: gives back the memory that the GPU has passed meanwhile, and makes the offers that
// waited.
void ReleasePassedMemory(Device& device);

// For when memory or addresses are short: gives back what only batches before the one being written still hold, and
// waits for those. Returns whether there was any. Any thread may.
bool FreeDeferredMemory(Device& device);

// Waits on the CPU until the GPU has passed a fence. A value that was never submitted is flushed for, or clamped.
HRESULT WaitForFence(Device& device, uint64_t fence);

// The same for a batch that is on its way. Any thread may.
HRESULT WaitForSubmitted(Device& device, uint64_t fence);

// The same for any value that is sure to come.
HRESULT WaitOnCpu(Device& device, D3DKMT_HANDLE hFence, uint64_t value);

// The values in place, one read each although this is 32-bit code.
inline uint64_t ValueOf(const volatile UINT64* fenceAddress) {
    return __atomic_load_n(fenceAddress, __ATOMIC_ACQUIRE);
}
inline uint64_t CompletedFence(const Memory& memory) {
    return ValueOf(memory.completedFenceAddress);
}
inline uint64_t CompletedPagingFence(const Memory& memory) {
    return ValueOf(memory.pagingFenceAddress);
}

}  // namespace CORE
