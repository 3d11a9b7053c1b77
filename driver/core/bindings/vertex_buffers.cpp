#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/hardware/commands/vertex_input.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/resource.h"
#include "driver/core/state/pipeline_facts.h"

#include <span>

namespace CORE {
namespace {

constexpr uint32_t kSlots = 32;

VertexBuffer Use(Device& device, Resource& buffer, uint32_t slot, uint32_t stride, uint32_t offset) {
    ReferenceAllocation(device, buffer.main, false);
    buffer.boundMask |= AllOf(StateGroup::VertexBuffers);
    const uint32_t size = buffer.desc.ByteSize();
    return {.index = slot,
            .memoryControl = MemoryControl(device, buffer.main, MemoryUsage::VertexBuffer),
            .stride = stride,
            .address = AddressOf(buffer.main, uint64_t{buffer.currentOffset} + offset),
            .size = offset < size ? size - offset : 0};
}

}  // namespace

void DDI_CALL IaSetVertexBuffers(D3D10DDI_HDEVICE hDevice, UINT startSlot, UINT count,
                                 const D3D10DDI_HRESOURCE* phBuffers, const UINT* pStrides, const UINT* pOffsets) {
    constexpr SpaceNeed kNeed{.commands = 3 * kBarrierBytes + SizeOf<VertexBuffers> + kSlots * SizeOf<VertexBuffer>};
    Device& device = DeviceFrom(hDevice);
    startSlot = std::min(startSlot, kSlots);
    const std::span buffers(phBuffers, std::min(count, kSlots - startSlot));
    for (const D3D10DDI_HRESOURCE handle : buffers) {
        if (Resource* const buffer = ResourceFrom(handle)) PrepareResourceForUse(device, *buffer);
    }
    if (Failed(BeginGraphicsCall(device, kNeed))) return;

    if (startSlot == 0 && !buffers.empty()) {
        const Resource* const first = ResourceFrom(buffers[0]);
        const bool isStreamOutput = first && first->desc.Binds(D3D10_DDI_BIND_STREAM_OUTPUT);
        device.facts.drawAutoSource = isStreamOutput ? buffers[0] : D3D10DDI_HRESOURCE{};
        device.facts.drawAutoOffset = pOffsets[0];
        device.facts.drawAutoStride = pStrides[0];
    }
    for (const D3D10DDI_HRESOURCE handle : buffers) {
        if (Resource* const buffer = ResourceFrom(handle)) FlushWrites(device, buffer->main);
    }
    if (!buffers.empty()) {
        if constexpr (kFamily == Family::Kin9) EmitBarrier(device, Barrier::VertexFetchInvalidate);
        device.commands.stream.Write(VertexBuffers{buffers.size()});
    }
    for (uint32_t i = 0; i < buffers.size(); ++i) {
        Resource* const buffer = ResourceFrom(buffers[i]);
        device.commands.stream.Write(buffer ? Use(device, *buffer, startSlot + i, pStrides[i], pOffsets[i])
                                            : VertexBuffer{.index = startSlot + i});
    }
    device.marks.Sent(StateGroup::VertexBuffers);
}

}  // namespace CORE
