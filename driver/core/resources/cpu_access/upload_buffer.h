// Linear memory through which the application's rows go to the GPU.
#pragma once

#include "driver/core/memory/gpu_allocation.h"

namespace CORE {

struct UploadBuffer {
    static constexpr uint32_t kSize = 0x100000;

    GpuAllocation memory;
    uint32_t used = 0;
    uint64_t givenUpBytes = 0;  // since the last flush for them
};

// Of the device, which has none before the first upload.
UploadBuffer& UploadsOf(Device& device);

// The pitch of rows there: they are a surface for the GPU, whose rows begin at multiples of 64 bytes and of its
// elements.
uint32_t UploadPitch(uint32_t rowBytes, uint32_t elementBytes);

// Makes room from a multiple of the alignment on. Fresh memory takes over when this is full, so nobody waits.
HRESULT TakeUploadSpace(Device& device, uint32_t bytes, uint32_t alignment, uint32_t& offset);

// After an upload that gives up memory of its own: too much of it at once would fill the GPU's, so that a flush lets
// the GPU catch up.
HRESULT LimitUploads(Device& device, uint64_t bytes);

}  // namespace CORE
