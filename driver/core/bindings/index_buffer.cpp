/*
 * Writes the index buffer and its cut index into the command stream at once, instead of leaving
 * them to the next draw. The buffer is prepared before room is made, and writes to it are flushed
 * before the command that names it.
 */
#include "driver/core/bindings/fetched_buffer.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/hardware/commands/vertex_input.h"

namespace CORE {
namespace {

// A format given alone brings its own cut index through the default initializer.
struct Indices {
    IndexFormat format;
    uint32_t cut = CutIndexOf(format);
};

Indices IndicesOf(DXGI_FORMAT format) {
    switch (format) {
        case DXGI_FORMAT_R32_UINT:
            return {IndexFormat::Dword};
        case DXGI_FORMAT_R16_UINT:
            return {IndexFormat::Word};
        case DXGI_FORMAT_R8_UINT:
            return {IndexFormat::Byte};
        // Other formats are read as bytes, with 0 as cut index in place of the usual one.
        default:
            return {IndexFormat::Byte, 0};
    }
}

}  // namespace

void DDI_CALL IaSetIndexBuffer(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hBuffer, DXGI_FORMAT format, UINT offset) {
    Device& device = DeviceFrom(hDevice);
    Resource* const buffer = ResourceFrom(hBuffer);
    if (buffer) PrepareResourceForUse(device, *buffer);
    if (Failed(BeginGraphicsCall(device, {.commands = 2 * kBarrierBytes + SizeOf<IndexBuffer, VfState>}))) return;

    CommandStream& stream = device.commands.stream;
    if (buffer) {
        FlushWrites(device, buffer->main);
        const Indices indices = IndicesOf(format);
        const FetchedBuffer from =
            FetchFrom(device, *buffer, offset, MemoryUsage::IndexBuffer, StateGroup::IndexBuffer);
        // The size is what remains behind the offset: 100 bytes bound at 40 leave 60, and at 200
        // they leave 0.
        stream.Write(IndexBuffer{indices.format, from.memoryControl, from.address, from.size}, VfState{indices.cut});
    } else {
        stream.Write(IndexBuffer{}, VfState{CutIndexOf(IndexFormat::Byte)});
    }
    device.marks.Sent(StateGroup::IndexBuffer);
}

}  // namespace CORE
