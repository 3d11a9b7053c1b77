/*
 * Sets up the command buffer when a device is created: the memory budget first, then the markers
 * and the batch memory, then the first batch, and the layout library last. It also divides the
 * push constant space among the graphics stages.
 */
#include "driver/core/cmdbuf/command_buffer.h"

#include "driver/adapter/adapter.h"
#include "driver/core/cmdbuf/batch.h"
#include "driver/core/cmdbuf/batch_memory.h"
#include "driver/core/cmdbuf/indirect_draws.h"
#include "driver/core/cmdbuf/layout_commands.h"
#include "driver/core/cmdbuf/submission_log.h"
#include "kernel_driver/adapter_fields.h"

#include <bit>

namespace CORE {
namespace {

constexpr uint32_t kMarkersSize = 4096;

// Memory that a batch may refer to before it is submitted early: all that there is, less a part for others.
uint64_t BatchMemoryBudget(const AdapterInfo& info) {
    const uint64_t memory =
        std::max(info.Get(adapter_info::kLocalMemorySize), info.Get(adapter_info::kSharedMemorySize));
    const uint64_t usable = memory ? memory : 2ull << 30;
    // The part for others is a fifth, but at most 64 MiB: of 2 GiB, 1984 MiB remain.
    return usable - std::min<uint64_t>(usable / 5, 64 << 20);
}

}  // namespace

CommandBuffer::CommandBuffer() : log(std::make_unique<SubmissionLog>()) {}
// Defined here because the header only declares the types that its unique_ptr members delete.
CommandBuffer::~CommandBuffer() = default;

void PartitionPushConstants(Device& device, StageMask stages) {
    constexpr uint32_t kUnits = 32;
    // Rounded down to an even number. Three stages get 10 each and the first 12, at offsets 0, 12
    // and 22. With no stage, max avoids a division by zero and the loop writes nothing.
    const uint32_t each = kUnits / std::max(std::popcount(stages), 1) & ~1u;
    uint32_t size = kUnits - each * (std::popcount(stages) - 1);  // the first stage takes what is left over
    uint32_t offset = 0;
    for (uint32_t i = 0; i < kGraphicsStages; ++i) {
        if (!(stages >> i & 1)) continue;
        device.commands.stream.Write(PushConstantAlloc{Stage{static_cast<uint8_t>(i)}, offset, size});
        offset += std::exchange(size, each);
    }
    device.marks.cbRangesDirty |= stages;
}

HRESULT OpenCommandBuffer(Device& device) {
    CommandBuffer& commands = device.commands;
    commands.batchMemoryBudget = BatchMemoryBudget(device.info);
    if (device.adapter.switches.flipWaits) commands.submitData.pipeline = kPipelineFlipWaits;
    if (const HRESULT hr = CreateInternalAllocation(device, AllocationKind::DataBlob, kMarkersSize, commands.markers);
        Failed(hr))
        return hr;
    if (const HRESULT hr = OpenBatchMemory(device); Failed(hr)) return hr;
    StartBatch(device);
    // StartBatch returns nothing, so a failure in it shows only in device.removed.
    return device.removed ? D3DDDIERR_DEVICEREMOVED : AttachToLayoutLibrary(device);
}

void CloseCommandBuffer(Device& device) {
    if (device.commands.layoutDevice) device.adapter.layouts->DetachDevice(device.commands.layoutDevice);
}

}  // namespace CORE
