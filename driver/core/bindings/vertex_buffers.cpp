#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/cmdbuf/vertex_fetch.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/hardware/commands/vertex_input.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/resource.h"
#include "driver/core/state/pipeline_facts.h"

#include <span>

namespace CORE {
namespace {

constexpr uint32_t kSlots = 32;

template <size_t Count = std::dynamic_extent>
using Buffers = std::span<const D3D10DDI_HRESOURCE, Count>;

// Carries out what waits for the buffers. Says whether the GPU may have written some of late.
template <size_t Count>
[[gnu::always_inline]] inline bool Prepare(Device& device, Buffers<Count> buffers) {
    bool areWritten = false;
    for (const D3D10DDI_HRESOURCE handle : buffers) {
        Resource* const buffer = ResourceFrom(handle);
        if (!buffer) continue;
        PrepareResourceForUse(device, *buffer);
        areWritten |= buffer->main.isInWriteCaches;
    }
    return areWritten;
}

[[gnu::noinline]] void FlushWritesTo(Device& device, Buffers<> buffers) {
    for (const D3D10DDI_HRESOURCE handle : buffers)
        if (Resource* const buffer = ResourceFrom(handle)) FlushWrites(device, buffer->main);
}

void NoteDrawAutoSource(PipelineFacts& facts, D3D10DDI_HRESOURCE handle, uint32_t stride, uint32_t offset) {
    const Resource* const buffer = ResourceFrom(handle);
    facts.drawAutoSource = {};
    if (!buffer || !buffer->desc.Binds(D3D10_DDI_BIND_STREAM_OUTPUT)) [[likely]]
        return;
    facts.drawAutoSource = handle;
    facts.drawAutoOffset = offset;
    facts.drawAutoStride = stride;
}

[[gnu::always_inline]] inline VertexBuffer Use(Device& device, Resource& buffer, uint32_t slot, uint32_t stride,
                                               uint32_t offset) {
    ReferenceAllocation(device, buffer.main, false);
    buffer.boundMask |= AllOf(StateGroup::VertexBuffers);
    const uint32_t size = buffer.desc.ByteSize();
    return {.index = slot,
            .memoryControl = MemoryControl(device, buffer.main, MemoryUsage::VertexBuffer),
            .stride = stride,
            .address = AddressOf(buffer.main, buffer.currentOffset + uint64_t{offset}),
            .size = offset < size ? size - offset : 0};
}

template <size_t Count>
[[gnu::always_inline]] inline void SetBuffers(Device& device, uint32_t startSlot, Buffers<Count> buffers,
                                              const UINT* strides, const UINT* offsets) {
    constexpr SpaceNeed kNeed{.commands = 3 * kBarrierBytes + SizeOf<VertexBuffers> + kSlots * SizeOf<VertexBuffer>};
    const bool areWritten = Prepare(device, buffers);
    if (Failed(BeginGraphicsCall(device, kNeed))) return;
    device.marks.Sent(StateGroup::VertexBuffers);
    if (buffers.empty()) return;

    if (areWritten) FlushWritesTo(device, buffers);
    if constexpr (kFamily == Family::Kin9) ForgetOldVertices(device);
    if (startSlot == 0) NoteDrawAutoSource(device.facts, buffers[0], strides[0], offsets[0]);
    device.commands.stream.WriteList(VertexBuffers{buffers.size()}, buffers.size(), [&](uint32_t i) {
        Resource* const buffer = ResourceFrom(buffers[i]);
        return buffer ? Use(device, *buffer, startSlot + i, strides[i], offsets[i])
                      : VertexBuffer{.index = startSlot + i};
    });
}

}  // namespace

// Most applications set one at a time.
void DDI_CALL IaSetVertexBuffers(D3D10DDI_HDEVICE hDevice, UINT startSlot, UINT count,
                                 const D3D10DDI_HRESOURCE* phBuffers, const UINT* pStrides, const UINT* pOffsets) {
    Device& device = DeviceFrom(hDevice);
    if (count == 1 && startSlot < kSlots) [[likely]]
        return SetBuffers(device, startSlot, Buffers<1>(phBuffers, 1), pStrides, pOffsets);
    startSlot = std::min(startSlot, kSlots);
    SetBuffers(device, startSlot, Buffers<>(phBuffers, std::min(count, kSlots - startSlot)), pStrides, pOffsets);
}

}  // namespace CORE
