#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/hardware/commands/vertex_input.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/resource.h"

#include <optional>

namespace CORE {
namespace {

std::optional<IndexFormat> IndexFormatOf(DXGI_FORMAT format) {
    switch (format) {
        case DXGI_FORMAT_R32_UINT:
            return IndexFormat::Dword;
        case DXGI_FORMAT_R16_UINT:
            return IndexFormat::Word;
        case DXGI_FORMAT_R8_UINT:
            return IndexFormat::Byte;
        default:
            return {};
    }
}

IndexBuffer Use(Device& device, Resource& buffer, IndexFormat format, uint32_t offset) {
    ReferenceAllocation(device, buffer.main, false);
    buffer.boundMask |= MaskOf(StateGroup::IndexBuffer);
    const uint32_t size = buffer.desc.ByteSize();
    return {.format = format,
            .memoryControl = MemoryControl(device, buffer.main, MemoryUsage::IndexBuffer),
            .address = AddressOf(buffer.main, uint64_t{buffer.currentOffset} + offset),
            .size = offset < size ? size - offset : 0};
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
        const std::optional<IndexFormat> indices = IndexFormatOf(format);
        stream.Write(Use(device, *buffer, indices.value_or(IndexFormat::Byte), offset),
                     VfState{indices ? CutIndexOf(*indices) : 0});
    } else {
        stream.Write(IndexBuffer{}, VfState{CutIndexOf(IndexFormat::Byte)});
    }
    device.marks.Sent(StateGroup::IndexBuffer);
}

}  // namespace CORE
