// What batches are written to: a command buffer and its heaps, which serve again as a whole once the GPU has passed
// their last batch.
#pragma once

#include "driver/core/cmdbuf/space.h"

#include <vector>

namespace CORE {

struct BatchMemory {
    GpuAllocation commands, dynamic, surfaces, tables, gathered, vertices;

    // What stands at the beginning of this memory for all batches, and how they go on from there.
    struct Beginning {
        uint32_t commandBytes = 0;  // 0: not written yet
        uint32_t surfaceBytes = 0;
        uint32_t doneBarriers = 0;
        bool poolsActive = false;
    } beginning;
};

struct BatchMemoryPool {
    // In the order of their last use. The last one is being written; of the others, any thread may take the memory away
    // that holds Memory::residency.
    std::vector<std::unique_ptr<BatchMemory>> sets;
};

// Where each record keeps its part of a heap.
struct HeapPlace {
    uint32_t SpaceNeed::* need;
    StateHeap CommandBuffer::* heap;
    GpuAllocation BatchMemory::* memory;
    AllocationKind kind;
};
inline constexpr HeapPlace kHeaps[] = {
    // clang-format off
    {&SpaceNeed::commands, &CommandBuffer::commandHeap,      &BatchMemory::commands, AllocationKind::CommandBuffer},
    {&SpaceNeed::dynamic,  &CommandBuffer::dynamicHeap,      &BatchMemory::dynamic,  AllocationKind::DynamicHeap},
    {&SpaceNeed::surfaces, &CommandBuffer::surfaceHeap,      &BatchMemory::surfaces, AllocationKind::SurfaceHeap},
    {&SpaceNeed::tables,   &CommandBuffer::bindingTablePool, &BatchMemory::tables,   AllocationKind::BindingTablePool},
    {&SpaceNeed::gathered, &CommandBuffer::gatherPool,       &BatchMemory::gathered, AllocationKind::GatherPool},
    {&SpaceNeed::vertices, &CommandBuffer::vertexRing,       &BatchMemory::vertices, AllocationKind::VertexRing},
    // clang-format on
};

// Bytes of the command buffer that are kept free for what ends a batch.
inline constexpr uint32_t kCommandReserve = 1024;

inline constexpr uint32_t kHeapsWithWindows = 2;  // surfaces and tables

// What heaps hold from the start, and what ends a batch, fits into this.
inline constexpr uint32_t kHeapOverhead = 4096;

// Memory that the CPU may write for as long as it exists. On failure the allocation stays as it is.
HRESULT CreateHeapMemory(Device& device, AllocationKind kind, uint64_t size, GpuAllocation& memory);

// How the heaps of this device start and grow, and the first set of memory.
HRESULT OpenBatchMemory(Device& device);

// Gives the heaps of an empty batch the sizes that they want. What can't be had stays as it is: whoever needs more will
// find out.
void GrowBatchMemory(Device& device);

// Takes memory that the GPU doesn't use for the next batch; waits only when there are too many batches on their way.
HRESULT TakeBatchMemory(Device& device);

// Points the stream and the heaps to the start of their memory, which the batch being written uses.
void RewindHeaps(Device& device);

// Lets the kernel driver take what no batch after `lastUse` has needed. Any thread may.
void EvictIdleBatchMemory(Device& device, uint64_t lastUse);

// The next batch's memory will have room for what was too much now.
void WantMore(StateHeap& heap, uint32_t need);

// Goes on in the rest of the heap's memory, if enough is left.
bool OpenWindow(StateHeap& heap, uint32_t need);

// Kernels keep their offsets, and those that the GPU still runs their memory.
HRESULT GrowInstructionHeap(Device& device, uint32_t need);

}  // namespace CORE
