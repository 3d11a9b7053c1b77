/*
 * Lets one tool attach to the driver and lends it buffers of a device. Trazo_Init hands out the
 * four buffer functions and keeps a copy of the tool's callbacks, which AttachedTool shows to the
 * rest of the driver. The buffer functions reach the device through ServingDevice and turn its
 * null or false answers into result codes.
 */
#include "driver/adapter/instrumentation.h"
#include "kernel_driver/products.h"

#include <atomic>
#include <mutex>

namespace {

// Without it, two tools that attach at once could both find none attached and both write
// callbacks.
constinit std::mutex attaching;
TrazoToolCallbacks callbacks;
std::atomic<const TrazoToolCallbacks*> tool = nullptr;  // set once the callbacks are complete

// Null for a device that offers no services.
InstrumentedDevice* ServingDevice(TrazoDevice device) {
    auto* instrumented = static_cast<InstrumentedDevice*>(device);
    return instrumented && instrumented->CanServe() ? instrumented : nullptr;
}

TrazoResult DDI_CALL AllocateBuffer(TrazoDevice device, uint32_t size, TrazoBuffer* buffer) {
    InstrumentedDevice* serving = ServingDevice(device);
    *buffer = serving ? serving->AllocateBuffer(size) : nullptr;
    return *buffer ? TrazoResult::Done : TrazoResult::NoBuffer;
}

TrazoResult DDI_CALL FreeBuffer(TrazoDevice device, TrazoBuffer buffer) {
    InstrumentedDevice* serving = ServingDevice(device);
    if (!serving) return TrazoResult::NoBuffer;
    serving->FreeBuffer(buffer);
    return TrazoResult::Done;
}

TrazoResult DDI_CALL MapBuffer(TrazoDevice device, TrazoBuffer buffer, void** address) {
    InstrumentedDevice* serving = ServingDevice(device);
    *address = serving ? serving->MapBuffer(buffer) : nullptr;
    return *address ? TrazoResult::Done : TrazoResult::NotMapped;
}

TrazoResult DDI_CALL UnmapBuffer(TrazoDevice device, TrazoBuffer buffer) {
    InstrumentedDevice* serving = ServingDevice(device);
    return serving && serving->UnmapBuffer(buffer) ? TrazoResult::Done : TrazoResult::NotMapped;
}

}  // namespace

const TrazoToolCallbacks* AttachedTool() {
    // Pairs with the release in Trazo_Init: whoever sees the pointer also sees the finished copy
    // behind it.
    return tool.load(std::memory_order_acquire);
}

bool InstrumentedDevice::CanServe() const {
    return products::kServeTools.Has(productFamily_);
}

extern "C" __attribute__((visibility("default"))) TrazoResult DDI_CALL
Trazo_Init(const TrazoToolCallbacks* toolCallbacks, TrazoDriverInterface* driver, uint32_t* status) {
    const std::scoped_lock lock(attaching);
    // Comes before the version query, so once a tool is attached even that query gets
    // AlreadyAttached and status stays unwritten.
    if (AttachedTool()) return TrazoResult::AlreadyAttached;
    // Without tables the tool only asks for the version.
    if (!toolCallbacks || !driver) {
        if (status) *status = kTrazoVersion;
        return TrazoResult::Done;
    }
    *driver = {AllocateBuffer, FreeBuffer, MapBuffer, UnmapBuffer};
    callbacks = *toolCallbacks;
    // Must follow the copy. After this store callbacks is not written again, so readers need no
    // lock.
    tool.store(&callbacks, std::memory_order_release);
    return TrazoResult::Done;
}
