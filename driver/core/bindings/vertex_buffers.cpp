/*
 * Binds vertex buffers to input slots. The entry point sends a single valid slot straight to
 * `SetBuffers<1>`; other calls go through `SetSeveral`, which cuts the range to the slots that
 * exist. `SetBuffers` resolves and prepares the resources, reserves stream space, flushes pending
 * writes and then writes one command with an entry per slot. What is bound to slot 0 is also kept
 * in the device's facts as a possible source for auto draws.
 */
#include "driver/core/bindings/fetched_buffer.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/cmdbuf/vertex_fetch.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/hardware/commands/vertex_input.h"
#include "driver/core/state/pipeline_facts.h"

namespace CORE {
namespace {

constexpr uint32_t kSlots = 32;

void NoteDrawAutoSource(PipelineFacts& facts, const Resource* buffer, uint32_t stride, uint32_t offset) {
    facts.drawAutoSource = {};
    // The source is cleared first, so a null or ordinary buffer in slot 0 leaves none behind.
    // Offset and stride then keep old values that mean nothing without a source.
    if (!buffer || !buffer->desc.Binds(D3D10_DDI_BIND_STREAM_OUTPUT)) [[likely]]
        return;
    facts.drawAutoSource = buffer->hResource;
    facts.drawAutoOffset = offset;
    facts.drawAutoStride = stride;
}

// `Most` and the count are the same where one buffer is set: all loops are gone then.
template <uint32_t Most>
[[gnu::always_inline]] inline void SetBuffers(Device& device, uint32_t startSlot, uint32_t count,
                                              const D3D10DDI_HRESOURCE* handles, const UINT* strides,
                                              const UINT* offsets) {
    // The barrier room doesn't grow with `Most`: once the first written buffer has caused the full
    // flush and the invalidation, `EmitBarrier` finds both done for the others.
    constexpr SpaceNeed kNeed{.commands = 3 * kBarrierBytes + SizeOf<VertexBuffers> + Most * SizeOf<VertexBuffer>};
    std::array<Resource*, Most> buffers;
    for (uint32_t i = 0; i < count; ++i) {
        buffers[i] = ResourceFrom(handles[i]);
        if (buffers[i]) PrepareResourceForUse(device, *buffers[i]);
    }
    if (Failed(BeginGraphicsCall(device, kNeed))) return;
    device.marks.Sent(StateGroup::VertexBuffers);
    // Beyond this point `buffers[0]`, `strides[0]` and `offsets[0]` exist, which the note for slot
    // 0 relies on.
    if (count == 0) return;

    // Barriers have to stand in the stream before the command, not between the entries of its
    // list.
    for (uint32_t i = 0; i < count; ++i)
        if (buffers[i]) FlushWrites(device, buffers[i]->main);
    if constexpr (kFamily == Family::Kin9) ForgetOldVertices(device);
    if (startSlot == 0) NoteDrawAutoSource(device.facts, buffers[0], strides[0], offsets[0]);
    device.commands.stream.WriteList(VertexBuffers{count}, count, [&](uint32_t i) {
        const uint32_t slot = startSlot + i;
        if (!buffers[i]) return VertexBuffer{slot};
        const FetchedBuffer from =
            FetchFrom(device, *buffers[i], offsets[i], MemoryUsage::VertexBuffer, StateGroup::VertexBuffers);
        return VertexBuffer{slot, from.memoryControl, strides[i], from.address, from.size};
    });
}

[[gnu::noinline]] void SetSeveral(Device& device, uint32_t startSlot, uint32_t count, const D3D10DDI_HRESOURCE* handles,
                                  const UINT* strides, const UINT* offsets) {
    // Clamping the start first keeps the subtraction from wrapping. Start 30 with count 5 sets
    // slots 30 and 31; start 40 becomes 32 with count 0.
    startSlot = std::min(startSlot, kSlots);
    SetBuffers<kSlots>(device, startSlot, std::min(count, kSlots - startSlot), handles, strides, offsets);
}

}  // namespace

// Most applications set one at a time.
void DDI_CALL IaSetVertexBuffers(D3D10DDI_HDEVICE hDevice, UINT startSlot, UINT count,
                                 const D3D10DDI_HRESOURCE* phBuffers, const UINT* pStrides, const UINT* pOffsets) {
    Device& device = DeviceFrom(hDevice);
    if (count != 1 || startSlot >= kSlots) [[unlikely]]
        return SetSeveral(device, startSlot, count, phBuffers, pStrides, pOffsets);
    SetBuffers<1>(device, startSlot, 1, phBuffers, pStrides, pOffsets);
}

}  // namespace CORE
