#include "driver/core/cmdbuf/command_buffer.h"

#include "driver/core/cmdbuf/batch.h"
#include "driver/core/cmdbuf/batch_memory.h"
#include "driver/core/cmdbuf/indirect_draws.h"
#include "driver/core/cmdbuf/submission_log.h"

namespace CORE {
namespace {

constexpr uint32_t kMarkersSize = 4096;

// Memory that a batch may refer to before it is submitted early: all that there is, less a part for others.
uint64_t BatchMemoryBudget(const AdapterInfo& info) {
    const uint64_t memory =
        std::max(info.Get(adapter_info::kLocalMemorySize), info.Get(adapter_info::kSharedMemorySize));
    const uint64_t usable = memory ? memory : 2ull << 30;
    return usable - std::min<uint64_t>(usable / 5, 64 << 20);
}

}  // namespace

CommandBuffer::CommandBuffer() : log(std::make_unique<SubmissionLog>()) {}
CommandBuffer::~CommandBuffer() = default;

HRESULT OpenCommandBuffer(Device& device) {
    CommandBuffer& commands = device.commands;
    commands.batchMemoryBudget = BatchMemoryBudget(device.adapter.info);
    if (device.adapter.switches.flipWaits) commands.submitData.pipeline = kPipelineFlipWaits;
    if (const HRESULT hr = CreateInternalAllocation(device, AllocationKind::DataBlob, kMarkersSize, commands.markers);
        Failed(hr))
        return hr;
    if (const HRESULT hr = OpenBatchMemory(device); Failed(hr)) return hr;
    StartBatch(device);
    return device.removed ? D3DDDIERR_DEVICEREMOVED : AttachToLayoutLibrary(device);
}

void CloseCommandBuffer(Device& device) {
    if (device.commands.layoutDevice) device.adapter.layouts->DetachDevice(device.commands.layoutDevice);
}

}  // namespace CORE
