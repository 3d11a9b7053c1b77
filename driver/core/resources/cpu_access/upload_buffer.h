// Linear memory through which the application's rows go to the GPU.
#pragma once

#include "driver/core/memory/gpu_allocation.h"

namespace CORE {

struct UploadBuffer {
    static constexpr uint32_t kSize = 0x100000;

    GpuAllocation memory;
    uint32_t used = 0;
    uint64_t copyBytes = 0;  // of resources' copies that uploads went through instead, since the last flush for it
};

// Of the device, which has none before the first upload.
UploadBuffer& UploadsOf(Device& device);

// The pitch of rows there: they are a surface for the GPU, whose rows begin at multiples of 64 bytes and of its
// elements.
uint32_t UploadPitch(uint32_t rowBytes, uint32_t elementBytes);

// Makes room from a multiple of the alignment on. Fresh memory takes over when this is full, so nobody waits.
HRESULT TakeUploadSpace(Device& device, uint32_t bytes, uint32_t alignment, uint32_t& offset);

}  // namespace CORE
