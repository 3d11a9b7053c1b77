// The hidden counters of unordered-access views, where applications can read them.
#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/passes/copies/buffer_copy.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/views/views.h"

namespace CORE {

// A view without a counter, or a target that isn't a buffer, leaves everything as it was.
void DDI_CALL CopyStructureCount(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hDstBuffer, UINT dstByteOffset,
                                 D3D11DDI_HUNORDEREDACCESSVIEW hSrcUAV) {
    Resource* const buffer = ResourceFrom(hDstBuffer);
    auto* const view = ViewFrom<UnorderedAccessView>(hSrcUAV);
    if (!buffer || !view || !view->counter || !buffer->desc.IsBuffer()) return;
    // In 32 bits an offset of 0xFFFFFFFE would wrap to 2 and pass.
    if (uint64_t{dstByteOffset} + sizeof(uint32_t) > buffer->desc.ByteSize()) return;

    Device& device = DeviceFrom(hDevice);
    if (Failed(SettleMemory(device, *buffer))) return;
    // Four bytes at an aligned offset are copied by commands, unless predication is on; then they
    // are drawn.
    CopyBytes(device, BytesOf(*buffer, dstByteOffset), {view->counter.memory}, sizeof(uint32_t));
}

}  // namespace CORE
