// Buffers that take vertices on their way to the rasterizer. Beside each, the GPU keeps how many bytes it has filled:
// appending goes on from there, and DrawAuto draws as much.
#include "driver/core/hardware/commands/stream_output.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/resource.h"

#include <span>

namespace CORE {
namespace {

constexpr uint32_t kLeastBytes = 4;  // a buffer below that takes nothing

constexpr SpaceNeed kStreamOutputNeed{.commands = 3 * kBarrierBytes +
                                                  kOutputBuffers * SizeOf<StreamOutputBuffer, MiStoreQword>};

void Use(Device& device, Resource& buffer, uint32_t index, uint32_t startOffset) {
    ReferenceAllocation(device, buffer.filledSize->memory, true);
    const GpuAddress filledSize = AddressOf(buffer.filledSize->memory);
    FlushWrites(device, buffer.main);  // or what was drawn there comes over the vertices
    ReferenceAllocation(device, buffer.main, true);
    buffer.boundMask |= MaskOf(StateGroup::StreamOutput);
    CommandStream& stream = device.commands.stream;
    stream.Write(StreamOutputBuffer{.index = index,
                                    .memoryControl = MemoryControl(device, buffer.main, MemoryUsage::StreamOutput),
                                    .address = AddressOf(buffer.main, buffer.currentOffset),
                                    .size = buffer.desc.ByteSize(),
                                    .fillRecord = filledSize,
                                    .startOffset = startOffset});
    if (startOffset == StreamOutputBuffer::kAppend) return;

    NoteStart(device, *buffer.filledSize, startOffset);
    // Earlier draws may still count there.
    EmitBarrier(device, Barrier::CsStall);
    stream.Write(MiStoreQword{filledSize, startOffset, IsGlobalAddress(device, buffer.filledSize->access)});
}

}  // namespace

void DDI_CALL SoSetTargets(D3D10DDI_HDEVICE hDevice, UINT numTargets, UINT numToClear,
                           const D3D10DDI_HRESOURCE* phBuffers, const UINT* pOffsets) {
    Device& device = DeviceFrom(hDevice);
    const std::span buffers(phBuffers, std::min(numTargets, kOutputBuffers));
    const uint32_t end = buffers.size() + std::min<uint32_t>(numToClear, kOutputBuffers - buffers.size());
    for (const D3D10DDI_HRESOURCE handle : buffers) {
        if (Resource* const buffer = ResourceFrom(handle)) PrepareResourceForUse(device, *buffer);
    }
    // No draw says again where the buffers start. A batch that is refused now leaves an empty one.
    const auto begin = [&] { return BeginGraphicsCall(device, kStreamOutputNeed); };
    if (Failed(begin()) && Failed(begin())) return;

    for (uint32_t i = 0; i < buffers.size(); ++i) {
        Resource* const buffer = ResourceFrom(buffers[i]);
        if (buffer && buffer->filledSize && buffer->desc.ByteSize() >= kLeastBytes)
            Use(device, *buffer, i, pOffsets[i]);
        else
            device.commands.stream.Write(StreamOutputBuffer{i, MemoryControl(device, MemoryUsage::StreamOutput)});
    }
    for (uint32_t i = buffers.size(); i < end; ++i) device.commands.stream.Write(StreamOutputBuffer{i});
    device.live.sent.hasOutputBuffers = std::ranges::any_of(buffers, &ResourceFrom);
    device.marks.Sent(StateGroup::StreamOutput);
}

}  // namespace CORE
