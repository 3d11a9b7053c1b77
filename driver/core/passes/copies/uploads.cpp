#include "driver/core/passes/copies/uploads.h"

#include "driver/core/memory/gpu_access.h"
#include "driver/core/passes/copies/buffer_copy.h"
#include "driver/core/resources/cpu_access/subresource_copy.h"

namespace CORE {

HRESULT LinearUploadPass(Device& device, Resource& destination, uint32_t subresource, const D3D10_DDI_BOX& box,
                         const LinearTexels& rows) {
    if (destination.desc.IsBuffer())
        return ResultOfPass(
            CopyBytes(device, BytesOf(destination, box.left), {rows.memory, rows.offset}, box.right - box.left));
    return ResultOfPass(CopyRows(device, CornerOf(destination, subresource, box), rows, ExtentOf(box)));
}

namespace {

// The CPU is the faster one when it need not wait, but some memory only the GPU can reach, and it alone knows whether
// the predicate holds. It also helps where the process has no addresses left to show the memory at.
bool IsLeftToGpu(const Device& device, Resource& resource, uint32_t subresource) {
    return device.predicationEnabled || resource.desc.IsHiddenFromCpu() ||
           IsBusy(device, resource.AllocationOf(subresource)) ||
           (resource.HasSeparateStencil() && IsBusy(device, resource.depth->stencil));
}

// A box of a subresource, in its own memory and in the resource's `mapCopy`.
class BothPlaces {
public:
    HRESULT Lock(Device& device, LockFlags flags, Resource& resource, uint32_t subresource, const D3D10_DDI_BOX& box) {
        HRESULT hr = own_.Lock(device, flags, resource, subresource);
        if (Succeeded(hr)) hr = copy_.Lock(device, LockFlags::Write, *resource.mapCopy);
        if (Succeeded(hr)) rows = LinearRowsOf(device, *resource.mapCopy, IndexOf(resource.desc, subresource), box);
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
    if (IsLeftToGpu(device, resource, subresource) ||
        Failed(places.Lock(device, LockFlags::Read, resource, subresource, box))) {
        return ResultOfPass(CopyTexels(device, CornerOf(resource, subresource, box, resource.mapCopy.get()),
                                       CornerOf(resource, subresource, box), ExtentOf(box)));
    }
    ReadSubresource(device, resource, subresource, box, places.rows.first, places.rows.pitches);
    return S_OK;
}

HRESULT StagingWriteBackPass(Device& device, Resource& resource, uint32_t subresource, const D3D10_DDI_BOX& box) {
    BothPlaces places;
    if (IsLeftToGpu(device, resource, subresource) ||
        Failed(places.Lock(device, LockFlags::Write, resource, subresource, box))) {
        return ResultOfPass(CopyTexels(device, CornerOf(resource, subresource, box),
                                       CornerOf(resource, subresource, box, resource.mapCopy.get()), ExtentOf(box)));
    }
    WriteSubresource(device, resource, subresource, box, places.rows.first, places.rows.pitches);
    return S_OK;
}

}  // namespace CORE
