#include "driver/core/device/tool_link.h"

#include "driver/common/round_up.h"
#include "driver/core/device/device.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {

ToolLink::ToolLink(Device& device, const TrazoToolCallbacks& tool)
    : InstrumentedDevice(device.traits.productFamily),
      device_(device),
      tool_(tool),
      record_{.platform = ByFamily(2, 4),
              .platformWord = device.info.Get(adapter_info::kPlatformWord540),
              .toolHandle = 0} {
    if (tool_.deviceCreated) tool_.deviceCreated(static_cast<InstrumentedDevice*>(this), &record_, &record_.toolHandle);
}

ToolLink::~ToolLink() {
    if (tool_.deviceDestroyed) tool_.deviceDestroyed(static_cast<InstrumentedDevice*>(this));
}

ToolLink::Mark ToolLink::EndOfBatch() {
    TrazoBatchRecord record{};
    if (tool_.batchEnds) tool_.batchEnds(static_cast<InstrumentedDevice*>(this), &record);
    auto* const buffer = static_cast<GpuAllocation*>(record.buffer);
    const uint64_t offset = RoundUp(uint64_t{record.recordSize}, uint64_t{16}) + kTrazoBatchDone;
    if (!buffer || offset + sizeof(uint64_t) > buffer->surfaceSize) return {};
    return {buffer, offset};
}

TrazoKernelAnswer ToolLink::KernelBuilt(const TrazoKernelRecord& record) {
    TrazoKernelAnswer answer{};
    for (const auto kernelBuilt : tool_.kernelBuilt)
        if (kernelBuilt) kernelBuilt(static_cast<InstrumentedDevice*>(this), &record, &answer);
    return answer;
}

GpuAllocation* ToolLink::KernelBound(uint64_t value, uint32_t& kernel) {
    constexpr uint32_t kOther = 0x3F;  // of the dword
    uint32_t address = kernel;
    TrazoBuffer buffer = nullptr;
    if (tool_.kernelBound) tool_.kernelBound(static_cast<InstrumentedDevice*>(this), &address, value, &buffer);
    kernel = (address & ~kOther) | (kernel & kOther);
    return static_cast<GpuAllocation*>(buffer);
}

void ToolLink::BeforeBinding() {
    if (tool_.bindingBegins) tool_.bindingBegins(static_cast<InstrumentedDevice*>(this));
}

TrazoBuffer ToolLink::AllocateBuffer(uint32_t size) try {
    GpuAllocation buffer;
    if (Failed(CreateInternalAllocation(device_, AllocationKind::DataBlob, size, buffer)) || !buffer) return nullptr;
    const std::scoped_lock lock(mutex_);
    return &buffers_.emplace_back(std::move(buffer));
} catch (const std::bad_alloc&) {
    return nullptr;
}

void ToolLink::FreeBuffer(TrazoBuffer buffer) {
    const std::scoped_lock lock(mutex_);
    buffers_.remove_if([buffer](const GpuAllocation& each) { return &each == buffer; });
}

void* ToolLink::MapBuffer(TrazoBuffer buffer) {
    auto& allocation = *static_cast<GpuAllocation*>(buffer);
    const HRESULT hr = LockAllocationForCpu(device_, LockFlags::WriteUnsynchronised, allocation);
    return Succeeded(hr) ? allocation.cpuAddress : nullptr;
}

bool ToolLink::UnmapBuffer(TrazoBuffer buffer) {
    return Succeeded(UnlockAllocation(device_, *static_cast<GpuAllocation*>(buffer)));
}

}  // namespace CORE
