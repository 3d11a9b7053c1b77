// A device as an attached instrumentation tool knows it.
#pragma once

#include "driver/adapter/instrumentation.h"
#include "driver/core/memory/gpu_allocation.h"

#include <list>
#include <mutex>

namespace CORE {

class ToolLink final : public InstrumentedDevice {
public:
    // Both tell the tool. What it has allocated and not freed goes with the device.
    ToolLink(Device& device, const TrazoToolCallbacks& tool);
    ~ToolLink();

    uint32_t ToolHandle() const { return record_.toolHandle; }

    // Where the batch that ends shall store a 1 for the tool.
    struct Mark {
        GpuAllocation* buffer = nullptr;  // null: nowhere
        uint64_t offset = 0;
    };
    Mark EndOfBatch();

    // Kernels are about to be bound: those of a draw, or a dispatch's.
    void BeforeBinding();

    // Empty: the kernel stays as it is.
    TrazoKernelAnswer KernelBuilt(const TrazoKernelRecord& record);

    // A kernel of the tool's is being bound. The dword may lead elsewhere then, and the kernel find a buffer.
    GpuAllocation* KernelBound(uint64_t value, uint32_t& kernel);

    TrazoBuffer AllocateBuffer(uint32_t size) override;
    void FreeBuffer(TrazoBuffer buffer) override;
    void* MapBuffer(TrazoBuffer buffer) override;
    bool UnmapBuffer(TrazoBuffer buffer) override;

private:
    Device& device_;
    const TrazoToolCallbacks& tool_;
    TrazoDeviceRecord record_;
    std::mutex mutex_;  // tools want buffers while any thread compiles
    std::list<GpuAllocation> buffers_;
};

}  // namespace CORE
