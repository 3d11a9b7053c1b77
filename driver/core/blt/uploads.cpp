// The CPU copies by itself until there are passes for it, and waits for the GPU first.
#include "driver/core/blt/uploads.h"

#include "driver/core/device/device.h"
#include "driver/core/resources/subresource_copy.h"

namespace CORE {

// The rows are read from the upload memory at `rows.offset`, `rows.pitch` bytes apart. If the lock
// fails, nothing is copied and the caller gets its result.
HRESULT LinearUploadPass(Device& device, Resource& destination, uint32_t subresource, const D3D10_DDI_BOX& box,
                         const UploadedRows& rows) {
    SubresourceMapping mapping;
    const HRESULT hr = mapping.Lock(device, LockFlags::Write, destination, subresource);
    if (Succeeded(hr))
        WriteSubresource(device, destination, subresource, box, rows.memory.cpuAddress + rows.offset,
                         {.row = rows.pitch});
    return hr;
}

// Fills the subresource's part of `mapCopy` with its whole contents, since the box comes from the
// description and not from the caller.
HRESULT CopyIntoStaging(Device& device, Resource& resource, uint32_t subresource) {
    SubresourceMapping mapping;
    const HRESULT hr = mapping.Lock(device, LockFlags::Read, resource, subresource);
    if (Failed(hr)) return hr;
    const D3D10_DDI_BOX box = BoxOf(resource.desc, subresource);
    const LinearRows rows = LinearRowsOf(device, resource.mapCopy, IndexOf(resource.desc, subresource), box);
    ReadSubresource(device, resource, subresource, box, rows.first, rows.pitches);
    return S_OK;
}

// The opposite way to `CopyIntoStaging`: `LinearRowsOf` finds the rows in the same `mapCopy` by
// the same index, but just the caller's box goes back. The lock comes first, so a failure leaves
// the resource unwritten.
HRESULT StagingWriteBackPass(Device& device, Resource& resource, uint32_t subresource, const D3D10_DDI_BOX& box) {
    SubresourceMapping mapping;
    const HRESULT hr = mapping.Lock(device, LockFlags::Write, resource, subresource);
    if (Failed(hr)) return hr;
    const LinearRows rows = LinearRowsOf(device, resource.mapCopy, IndexOf(resource.desc, subresource), box);
    WriteSubresource(device, resource, subresource, box, rows.first, rows.pitches);
    return S_OK;
}

}  // namespace CORE
