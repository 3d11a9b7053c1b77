// The batch being written, its heaps, and what the device knows of the hardware's state at its end.
#pragma once

#include "ddi/kernel_callbacks.h"
#include "driver/core/cmdbuf/batch_journal.h"
#include "driver/core/cmdbuf/command_stream.h"
#include "driver/core/cmdbuf/flush.h"
#include "driver/core/cmdbuf/pipeline_switch.h"
#include "driver/core/cmdbuf/state_heap.h"
#include "driver/core/hardware/commands/pipeline.h"
#include "kernel_driver/submission.h"

#include <array>
#include <memory>

struct LayoutDevice;

namespace CORE {

struct Device;
struct BatchMemoryPool;
struct SubmissionLog;
struct IndirectDrawHelper;

// Room for the GPU to copy constants that it has written itself. It lies behind a flush, and serves later draws, too,
// until there is something else to flush.
struct LateCopies {
    CommandStream stream;
    uint32_t timesFull = 0;  // in this batch
};

struct CommandBuffer {
    CommandBuffer();
    ~CommandBuffer();

    CommandStream stream;
    StateHeap commandHeap;       // the memory of the stream
    StateHeap dynamicHeap;       // samplers, viewports, blend states, constants
    StateHeap surfaceHeap;       // surface states and software binding tables
    StateHeap bindingTablePool;  // hardware binding tables
    StateHeap gatherPool;
    StateHeap vertexRing;       // vertices of internal passes
    StateHeap instructionHeap;  // built-in kernels; lives as long as the device, and so do the offsets in it

    uint32_t doneBarriers = 0;  // since the last primitive: DoneBarrier
    Pipeline pipeline = Pipeline::ThreeD;
    bool poolsActive = false;
    bool fetchesOldVertices = false;  // of other batches, until their cache is invalidated (Kin9)

    bool computeStateLost = true;      // until a dispatch has sent it again
    bool computeSharedMemory = false;  // what the bound compute shader needs of the L3 cache (Kin9),
    bool l3HasSharedMemory = false;    // and what it has

    SubmitData submitData;
    std::array<D3DKMT_HANDLE, kMaxWrittenPrimaries> writtenPrimaries{};
    uint32_t writtenPrimaryCount = 0;
    uint64_t batchMemoryBudget = 0;
    int64_t memoryLeft = 0;      // of it, in this batch; below 0 it refers to enough
    uint64_t releasedBytes = 0;  // of what it refers to

    uint64_t batchFence = 1;  // what this batch signals; another one whenever the batch's state is gone
    uint64_t lastSubmittedFence = 0;
    uint64_t skippedFence = 0;    // the last that no batch signals: it was refused, or had no commands
    bool skipsFence = false;      // right before the next one that a batch signals
    uint64_t passedFence = 0;     // the last skipped one with nothing before it when the next batch was submitted
    uint32_t submittedBytes = 0;  // of commands, in all batches
    BatchJournal journal;         // of this batch
    RingPlace countersToSet;      // again, after a refused one
    uint32_t startStateEnd = 0;   // bytes of the stream that every batch begins with
    bool submittedOnce = false;
    uint32_t refusedBatches = 0;
    bool isInSeries = false;
    HRESULT seriesRefusal = S_OK;  // of a batch on which this one builds

    LateCopies lateCopies;

    GpuAllocation markers;  // small values that batches write (Marker)
    GpuAllocation instructions;
    GpuAllocation contextSaveArea;  // of interrupted compute work; there is none until a system routine wants it
    LayoutDevice* layoutDevice = nullptr;

    std::unique_ptr<BatchMemoryPool> batches;
    std::unique_ptr<SubmissionLog> log;
    std::unique_ptr<IndirectDrawHelper> indirectDraws;  // from the first of them on

    void SkipFence() {
        skippedFence = batchFence++;
        skipsFence = true;
    }
    bool MayReferToMore() const { return memoryLeft >= 0; }
    void ReferToNoMore() { memoryLeft = -1; }
};

// Where the GPU says how far it came, for whoever looks into a hang.
enum Marker : uint32_t {
    BatchBegunMarker = 16,
    BatchDoneMarker = 24,
    FlushMarker = 64,      // flushes write a value here that nobody reads, to be known as done
    PredicateMarker = 72,  // the application's predicate, while a dispatch has its own
};

// The surface heap begins with the surface that unbound slots lead to; some Kin9 adapters want a tiled one too.
inline constexpr uint32_t kNullSurface = 0;
inline constexpr uint32_t kTiledNullSurface = 64;

// Divides the room for push constants evenly among the stages in use, which then have to send theirs again. Room for
// kPushConstantPartitionBytes must be there.
inline constexpr uint32_t kPushConstantPartitionBytes = kGraphicsStages * SizeOf<PushConstantAlloc>;
void PartitionPushConstants(Device& device, StageMask stages);

// Creation's and destruction's share in this folder.
HRESULT OpenCommandBuffer(Device& device);
void CloseCommandBuffer(Device& device);

}  // namespace CORE
