// An instrumentation tool may attach to the driver, once for the life of the process.
#pragma once

#include "companions/instrumentation.h"

// Null until a tool attaches.
const TrazoToolCallbacks* AttachedTool();

// What a device does for the tool. Its address is the TrazoDevice that the tool's callbacks get.
class InstrumentedDevice {
public:
    explicit InstrumentedDevice(uint32_t productFamily) : productFamily_(productFamily) {}

    // Not every product has these services.
    bool CanServe() const;

    // Null when memory is short.
    virtual TrazoBuffer AllocateBuffer(uint32_t size) = 0;
    virtual void FreeBuffer(TrazoBuffer buffer) = 0;
    virtual void* MapBuffer(TrazoBuffer buffer) = 0;
    virtual bool UnmapBuffer(TrazoBuffer buffer) = 0;

protected:
    ~InstrumentedDevice() = default;

private:
    uint32_t productFamily_;
};
