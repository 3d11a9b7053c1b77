// The CPU copies by itself until there are passes for it, and waits for the GPU first.
#include "driver/core/passes/copies/uploads.h"

#include "driver/core/device/device.h"
#include "driver/core/resources/cpu_access/subresource_copy.h"

namespace CORE {

HRESULT LinearUploadPass(Device& device, Resource& destination, uint32_t subresource, const D3D10_DDI_BOX& box,
                         const UploadedRows& rows) {
    SubresourceMapping mapping;
    const HRESULT hr = mapping.Lock(device, LockFlags::Write, destination, subresource);
    if (Succeeded(hr))
        WriteSubresource(device, destination, subresource, box, rows.memory.cpuAddress + rows.offset,
                         {.row = rows.pitch});
    return hr;
}

namespace {

// A box of a subresource, in its own memory and in the resource's `mapCopy`.
class BothPlaces {
public:
    HRESULT Lock(Device& device, LockFlags flags, Resource& resource, uint32_t subresource, const D3D10_DDI_BOX& box) {
        HRESULT hr = own_.Lock(device, flags, resource, subresource);
        if (Succeeded(hr)) hr = copy_.Lock(device, LockFlags::Write, resource.mapCopy);
        if (Succeeded(hr)) rows = LinearRowsOf(device, resource.mapCopy, IndexOf(resource.desc, subresource), box);
        return hr;
    }

    LinearRows rows;  // of the copy

private:
    SubresourceMapping own_;
    CpuMapping copy_;
};

}  // namespace

HRESULT CopyIntoStaging(Device& device, Resource& resource, uint32_t subresource) {
    const D3D10_DDI_BOX box = BoxOf(resource.desc, subresource);
    BothPlaces places;
    const HRESULT hr = places.Lock(device, LockFlags::Read, resource, subresource, box);
    if (Succeeded(hr)) ReadSubresource(device, resource, subresource, box, places.rows.first, places.rows.pitches);
    return hr;
}

HRESULT StagingWriteBackPass(Device& device, Resource& resource, uint32_t subresource, const D3D10_DDI_BOX& box) {
    BothPlaces places;
    const HRESULT hr = places.Lock(device, LockFlags::Write, resource, subresource, box);
    if (Succeeded(hr)) WriteSubresource(device, resource, subresource, box, places.rows.first, places.rows.pitches);
    return hr;
}

}  // namespace CORE
