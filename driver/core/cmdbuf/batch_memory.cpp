/*
 * Manages the memory that batches are written to. Sets stand in the order of their last use:
 * `TakeBatchMemory` moves the oldest to the back or adds one, and `RewindHeaps` points the heaps
 * at the set there. During a batch, `OpenWindow` goes on in the rest of a heap's memory, while
 * `WantMore` notes a larger size that `GrowSet` applies later. The instruction heap belongs to no
 * set and keeps its contents from batch to batch. Changes to the list of sets are made under the
 * residency lock, because eviction may walk it from another thread.
 */
#include "driver/core/cmdbuf/batch_memory.h"

#include "driver/common/exceptions.h"
#include "driver/common/round_up.h"
#include "driver/core/hardware/commands/bindings.h"
#include "driver/core/memory/gpu_access.h"

#include <cstring>
#include <mutex>
#include <span>

namespace CORE {
namespace {

constexpr HeapLimits kCommandLimits{
    .firstSize = 0x8000, .maxSize = 0x100000, .keptFree = kKeptFreeCommands, .maxWindow = 0x100000};
constexpr HeapLimits kDynamicLimits{.firstSize = 0x8000, .maxSize = 0x100000, .keptFree = 4096, .maxWindow = 0x100000};
constexpr HeapLimits kSurfaceLimits{
    .firstSize = 0x8000, .maxSize = 0x400000, .keptFree = 5120, .maxWindow = kTableReach, .leastWindow = 0x8000};
// At the first size the pool has no room for a second window, as the least window is already
// 0x20000 bytes or more. Further windows come with growth.
constexpr HeapLimits kTableLimits{.firstSize = 0x20000,
                                  .maxSize = ByFamily(0x200000, 0x800000),
                                  .keptFree = 4096,
                                  .maxWindow = ByFamily(0x20000, 0x80000),
                                  .leastWindow = ByFamily(0x20000, 0x80000)};
constexpr HeapLimits kGatherLimits{.firstSize = 0x8000, .maxSize = 0x100000, .keptFree = 4096, .maxWindow = 0x100000};
constexpr HeapLimits kVertexLimits{.firstSize = 0x8000, .maxSize = 0x100000, .maxWindow = 0x100000};
constexpr HeapLimits kInstructionLimits{.firstSize = 0x1000, .maxSize = 0x400000, .maxWindow = 0x400000};

// Entries of hardware tables are edited by index, so they reach everywhere, and any rest of the pool will do.
void SetLimits(Device& device) {
    CommandBuffer& commands = device.commands;
    commands.commandHeap.limits = kCommandLimits;
    commands.dynamicHeap.limits = kDynamicLimits;
    commands.surfaceHeap.limits = kSurfaceLimits;
    commands.vertexRing.limits = kVertexLimits;
    commands.instructionHeap.limits = kInstructionLimits;
    if (device.traits.HasTablePool()) commands.bindingTablePool.limits = kTableLimits;
    if (device.traits.EditsTables()) commands.surfaceHeap.limits.maxWindow = kSurfaceLimits.maxSize;
    if (device.traits.hardwareTables) {
        commands.bindingTablePool.limits.leastWindow = 2 * kTableLimits.keptFree;
        if (device.traits.gatherPool) commands.gatherPool.limits = kGatherLimits;
    }
    for (const HeapPlace& place : kHeaps) {
        StateHeap& heap = commands.*place.heap;
        heap.nextSize = heap.limits.firstSize;
    }
}

// The largest limit above is 0x800000 bytes, so heap sizes fit into 32 bits.
uint32_t SizeOfMemory(const GpuAllocation& memory) {
    return static_cast<uint32_t>(memory.surfaceSize);
}

// Memory is replaced, not copied, so the set must not be in use by the GPU or hold commands that
// are still wanted. On failure, heaps handled earlier keep their new memory and the rest their
// old.
HRESULT GrowSet(Device& device, BatchMemory& set) {
    for (const HeapPlace& place : kHeaps) {
        const uint32_t wanted = (device.commands.*place.heap).nextSize;
        GpuAllocation& memory = set.*place.memory;
        // Heaps never shrink here, and one that wants 0 bytes gets no memory.
        if (SizeOfMemory(memory) >= wanted) continue;
        if (const HRESULT hr = CreateHeapMemory(device, place.kind, wanted, memory); Failed(hr)) return hr;
        // The prepared beginning stood in memory that may just have been replaced, so it has to be
        // written again.
        set.beginning = {};
    }
    return S_OK;
}

// Nothing here throws: an exception would leave a flush halfway.
HRESULT AddSet(Device& device) try {
    auto set = std::make_unique<BatchMemory>();
    if (const HRESULT hr = GrowSet(device, *set); Failed(hr)) return hr;
    // The set is complete before the lock is taken, so the lock covers just the change to the
    // list.
    const std::scoped_lock lock(device.memory.residency);
    device.commands.batches->sets.push_back(std::move(set));
    return S_OK;
} catch (...) {
    return ResultOfException();
}

void PointTo(StateHeap& heap, GpuAllocation& memory, uint32_t size) {
    heap.memory = &memory;
    heap.cpu = memory.cpuAddress;
    heap.base = 0;
    // A window may be smaller than the memory: a table pool of 0x60000 bytes with windows of
    // 0x20000 starts with the first third, and `OpenWindow` reaches the rest.
    heap.size = std::min(size, heap.limits.maxWindow);
    // A heap without memory has size 0, and then `used` must be 0 too.
    heap.used = std::min(StateHeap::kFirstOffset, heap.size);
    heap.promised.Set(heap.size);
}

}  // namespace

HRESULT CreateHeapMemory(Device& device, AllocationKind kind, uint64_t size, GpuAllocation& memory) try {
    // Creation and locking work on a local allocation, so `memory` is touched just when both have
    // succeeded.
    GpuAllocation created;
    if (const HRESULT hr = CreateInternalAllocation(device, kind, size, created); Failed(hr)) return hr;
    if (const HRESULT hr = LockAllocationForCpu(device, LockFlags::WriteUnsynchronised, created); Failed(hr)) return hr;
    memory = std::move(created);
    return S_OK;
} catch (...) {
    return ResultOfException();
}

// --- sets ----------------------------------------------------------------------------------------------------------

HRESULT OpenBatchMemory(Device& device) {
    CommandBuffer& commands = device.commands;
    // Comes first, because `AddSet` takes its sizes from the `nextSize` values set here.
    SetLimits(device);
    const uint32_t kernels = commands.instructionHeap.limits.firstSize;
    if (const HRESULT hr = CreateHeapMemory(device, AllocationKind::InstructionHeap, kernels, commands.instructions);
        Failed(hr))
        return hr;
    // `RewindHeaps` doesn't touch this heap, so it is pointed to its memory once, and kernels stay
    // where they are across batches.
    PointTo(commands.instructionHeap, commands.instructions, kernels);

    commands.batches = std::make_unique<BatchMemoryPool>();
    return AddSet(device);
}

void GrowBatchMemory(Device& device) {
    GrowSet(device, *device.commands.batches->sets.back());
}

namespace {

constexpr size_t kUsualSets = 8;

// An application may show many windows, or flush after every small piece of work. While its batches take little memory,
// and keep little that it has released, more of them may be on their way.
size_t MostSets(Device& device) {
    constexpr uint32_t kMostSets = 32, kBytesOfMore = 4 << 20;
    if (device.memory.releases.HoldMuch()) return kUsualSets;
    uint32_t bytesOfSet = 0;
    for (const HeapPlace& place : kHeaps) bytesOfSet += (device.commands.*place.heap).nextSize;
    // Four heaps of 0x8000 bytes make 128 KiB a set and allow 32 sets; a table pool of 0x20000
    // bytes more makes 256 KiB and allows 16. From 512 KiB on it stays at 8.
    return std::clamp<size_t>(kBytesOfMore / bytesOfSet, kUsualSets, kMostSets);
}

// How many there are too many. One of them goes if the next batch has another all the same.
size_t LowerSurplus(Device& device) {
    auto& sets = device.commands.batches->sets;
    const size_t most = MostSets(device);
    if (sets.size() <= most) return 0;
    // If the second oldest set is idle, so is the oldest, and the next batch can do without it.
    // With 10 sets and a limit of 8, one goes and 1 is returned; if the second is busy, all stay
    // and 2 is returned.
    if (!IsBusy(device, sets[1]->commands)) {
        std::unique_ptr<BatchMemory> oldest;  // goes without the lock
        const std::scoped_lock lock(device.memory.residency);
        oldest = std::move(sets.front());
        sets.erase(sets.begin());
    }
    return sets.size() - most;
}

}  // namespace

HRESULT TakeBatchMemory(Device& device) {
    auto& sets = device.commands.batches->sets;
    const size_t surplus = sets.size() > kUsualSets ? LowerSurplus(device) : 0;
    // Waiting for a set further back than the oldest lets the surplus ones become idle as well, so
    // later calls can drop them.
    const GpuAllocation& due = sets[surplus]->commands;
    if (IsBusy(device, due)) {
        // A new set is added at the back with the wanted sizes, so it needs neither the rotation
        // nor the growth below.
        if (sets.size() < MostSets(device) && Succeeded(AddSet(device))) return S_OK;
        if (Failed(WaitForFence(device, due.lastUseFence))) return AddSet(device);  // rather one more than none
    }
    {
        const std::scoped_lock lock(device.memory.residency);
        // Rotates the oldest set to the back and keeps the order of the others.
        for (size_t i = 1; i < sets.size(); ++i) std::swap(sets[i - 1], sets[i]);
    }
    // Has to wait until the set is idle and at the back, since growing replaces its memory.
    GrowBatchMemory(device);
    return S_OK;
}

void RewindHeaps(Device& device) {
    CommandBuffer& commands = device.commands;
    BatchMemory& set = *commands.batches->sets.back();
    for (const HeapPlace& place : kHeaps) {
        GpuAllocation& memory = set.*place.memory;
        PointTo(commands.*place.heap, memory, SizeOfMemory(memory));
        if (SizeOfMemory(memory) != 0) ReferenceOwnMemory(device, memory);
    }
    auto* const start = reinterpret_cast<uint32_t*>(commands.commandHeap.cpu);
    // Built from the heap's size, which `PointTo` has just set, with the reserve held back for the
    // commands that end the batch.
    commands.stream = {start, commands.commandHeap.size, kCommandReserve};
}

void EvictIdleBatchMemory(Device& device, uint64_t lastUse) {
    const std::scoped_lock lock(device.memory.residency);
    const std::span sets(device.commands.batches->sets);
    // The last set is being written and is left out. The others are ordered by last use, so the
    // first that is too recent or busy ends the search.
    for (const auto& set : sets.first(sets.size() - 1)) {
        if (set->commands.lastUseFence > lastUse || IsBusy(device, set->commands)) break;
        for (const HeapPlace& place : kHeaps) EvictAllocation(device, *set.*place.memory);
    }
}

// --- heaps ---------------------------------------------------------------------------------------------------------

void WantMore(StateHeap& heap, uint32_t need) {
    const uint32_t size = SizeOfMemory(*heap.memory);
    // Grows by about half, or to what `need` takes if that is more. At 0x100000 bytes a command
    // heap would want 0x180000 but stays at its maximum.
    const uint32_t grown = size + RoundUp(size / 2, kPage);
    heap.nextSize = std::min(std::max(grown, RoundUp(need, kPage) + kHeapOverhead), heap.limits.maxSize);
}

bool OpenWindow(StateHeap& heap, uint32_t need) {
    if (heap.limits.leastWindow == 0) return false;
    const uint32_t step = RoundUp(heap.used, kPage);
    const uint32_t taken = heap.base + step;
    const uint32_t size = SizeOfMemory(*heap.memory);
    // The rest must hold the least window and also `need` with its overhead. With 0x8000 of
    // 0x10000 bytes taken and a least window of 0x8000, a small need just fits.
    if (taken + std::max(heap.limits.leastWindow, need + kHeapOverhead) > size) return false;
    heap.base = taken;
    // Moves along with `base`, so offsets in the heap count from the new window. What was written
    // before stays in place.
    heap.cpu += step;
    heap.size = std::min(size - taken, heap.limits.maxWindow);
    heap.used = StateHeap::kFirstOffset;
    return true;
}

HRESULT GrowInstructionHeap(Device& device, uint32_t need) {
    CommandBuffer& commands = device.commands;
    StateHeap& heap = commands.instructionHeap;
    WantMore(heap, heap.used + need);
    GpuAllocation larger;
    if (const HRESULT hr = CreateHeapMemory(device, AllocationKind::InstructionHeap, heap.nextSize, larger); Failed(hr))
        return hr;
    // Must come before the move below, while `heap.cpu` still points to the old memory. Copying to
    // the same offsets keeps the kernels' places valid.
    std::memcpy(larger.cpuAddress, heap.cpu, heap.used);
    // `heap.memory` points to this member, not to the allocation's bytes, so it needs no update.
    commands.instructions = std::move(larger);
    heap.cpu = commands.instructions.cpuAddress;
    heap.size = heap.nextSize;
    // `StartBatch` referenced the memory used until now; the running batch needs the new one as
    // well.
    ReferenceOwnMemory(device, commands.instructions);
    return S_OK;
}

}  // namespace CORE
