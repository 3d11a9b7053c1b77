// The batch being written, its heaps, and what the device knows of the hardware's state at its end.
#pragma once

#include "ddi/kernel_driver.h"
#include "driver/core/cmdbuf/command_stream.h"
#include "driver/core/cmdbuf/commands/pipeline.h"
#include "driver/core/cmdbuf/state_heap.h"

#include <array>
#include <memory>

namespace CORE {

struct Device;
struct BatchMemoryPool;
struct SubmissionLog;
struct IndirectDrawHelper;

struct CommandBuffer {
    CommandBuffer();
    ~CommandBuffer();

    CommandStream stream;
    StateHeap dynamicHeap;       // samplers, viewports, blend states, constants
    StateHeap surfaceHeap;       // surface states and software binding tables
    StateHeap bindingTablePool;  // hardware binding tables
    StateHeap gatherPool;
    StateHeap vertexRing;       // vertices of internal passes
    StateHeap instructionHeap;  // built-in kernels; lives as long as the device

    uint32_t pendingFlushBits = 0;  // barriers already written since the last primitive (barriers.h)
    Pipeline pipeline = Pipeline::ThreeD;
    bool poolsActive = false;

    SubmitData submitData;
    std::array<D3DKMT_HANDLE, kMaxWrittenPrimaries> writtenPrimaries{};
    uint32_t writtenPrimaryCount = 0;
    uint64_t referencedBytes = 0;
    uint64_t batchMemoryBudget = 0;

    uint64_t batchFence = 1;  // what this batch signals
    uint64_t lastSubmittedFence = 0;
    uint32_t startStateEnd = 0;  // bytes of the stream that every batch begins with
    bool submittedOnce = false;

    std::unique_ptr<BatchMemoryPool> batches;
    std::unique_ptr<SubmissionLog> log;
    std::unique_ptr<IndirectDrawHelper> indirectDraws;  // from the first indirect draw on
};

// --- room -----------------------------------------------------------------------------------------------------------

// The true worst case, in bytes, of what a device function will write.
struct SpaceNeed {
    uint32_t commands = 0;
    uint32_t dynamic = 0;
    uint32_t surfaces = 0;
    uint32_t vertices = 0;
    uint32_t kernels = 0;
};

// Makes room once for all that follows, flushing when it must. State that a flush lost is marked dirty. Failures are
// already reported; a need larger than a whole buffer is refused.
HRESULT EnsureSpace(Device& device, const SpaceNeed& need);

// --- the end of a batch ---------------------------------------------------------------------------------------------

enum class FlushFlags : uint32_t {
    UnlessEmpty = 1,
    EvenEmpty = 2,
    SubmitOnly = 0x10,
};

// Ends a batch, submits it and starts the next. Every batch leaves the 3D pipeline selected, so that the next one can
// start without asking.
HRESULT FlushCommandBuffer(Device& device, FlushFlags flags = FlushFlags::UnlessEmpty, bool present = false);

// The same for device functions, which report a failure.
HRESULT FlushDevice(Device& device, FlushFlags flags = FlushFlags::UnlessEmpty);

// --- pipelines ------------------------------------------------------------------------------------------------------

// Both answer whether they wrote a switch; room for kPipelineSwitchBytes must be there.
inline constexpr uint32_t kPipelineSwitchBytes = 512;
bool ReturnTo3DPipeline(Device& device);
bool SwitchPipeline(Device& device);

// Creation's and destruction's share in this folder.
HRESULT OpenCommandBuffer(Device& device);
void CloseCommandBuffer(Device& device);

}  // namespace CORE
