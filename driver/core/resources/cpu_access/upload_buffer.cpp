/*
 * Hands out pieces of one staging buffer per device, made at first use and filled from front to
 * back. When the rest is too small, the memory is renamed and filling begins again at 0.
 */
#include "driver/core/resources/cpu_access/upload_buffer.h"

#include "driver/adapter/adapter.h"
#include "driver/common/round_up.h"
#include "driver/core/device/device.h"

#include <bit>

namespace CORE {
namespace {

HRESULT Create(Device& device, GpuAllocation& memory) {
    const LayoutRequest request{
        .flags = {LayoutFlag::Staging, LayoutFlag::Linear, LayoutFlag::DriverBuffer},
        .usage = MemoryUsage::Staging,
        .width = UploadBuffer::kSize,
    };
    return AllocateForLayout(device, device.adapter.layouts->CreateLayout(request), nullptr, memory);
}

}  // namespace

UploadBuffer& UploadsOf(Device& device) {
    if (!device.uploads) device.uploads = std::make_unique<UploadBuffer>();
    return *device.uploads;
}

uint32_t UploadPitch(uint32_t rowBytes, uint32_t elementBytes) {
    constexpr uint32_t kAlignment = 64;
    // Elements of 12 bytes need a multiple of both 64 and 12, so a row of 120 bytes takes 192.
    return RoundUp(rowBytes, std::has_single_bit(elementBytes) ? kAlignment : kAlignment * 3);
}

HRESULT TakeUploadSpace(Device& device, uint32_t bytes, uint32_t alignment, uint32_t& offset) {
    UploadBuffer& buffer = UploadsOf(device);
    if (!buffer.memory) {
        if (const HRESULT hr = Create(device, buffer.memory); Failed(hr)) return hr;
    }
    offset = RoundUp(buffer.used, alignment);
    // No size is refused here, so callers must ask for at most kSize bytes.
    if (!buffer.memory.cpuAddress || offset + bytes > UploadBuffer::kSize) {
        if (const HRESULT hr = RenameAllocation(device, buffer.memory); Failed(hr)) return hr;
        offset = 0;
    }
    buffer.used = offset + bytes;
    return S_OK;
}

HRESULT LimitUploads(Device& device, uint64_t bytes) {
    constexpr uint64_t kMostBytes = 4 << 20;
    uint64_t& givenUp = UploadsOf(device).givenUpBytes;
    givenUp += bytes;
    // Exactly 4 MiB passes. Three copies of 1.5 MiB make 4.5, so the third one flushes and
    // counting restarts.
    if (givenUp <= kMostBytes) return S_OK;
    givenUp = 0;
    return FlushCommandBuffer(device);
}

}  // namespace CORE
