// Copies between the memory of a resource and linear memory that the CPU can reach.
#pragma once

#include "driver/core/resources/resource.h"

namespace CORE {

// Rows of elements that wait in the device's upload buffer.
struct UploadedRows {
    GpuAllocation& memory;
    uint32_t offset;
    uint32_t pitch;
};

// Writes a box of one slice from uploaded rows. The resource has been prepared for use.
HRESULT LinearUploadPass(Device& device, Resource& destination, uint32_t subresource, const D3D10_DDI_BOX& box,
                         const UploadedRows& rows);

// Between a subresource and its place in the resource's `mapCopy`, depth and stencil included.
HRESULT CopyIntoStaging(Device& device, Resource& resource, uint32_t subresource);
HRESULT StagingWriteBackPass(Device& device, Resource& resource, uint32_t subresource, const D3D10_DDI_BOX& box);

}  // namespace CORE
