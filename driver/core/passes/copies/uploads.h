// Copies between the memory of a resource and linear memory that the CPU can reach.
#pragma once

#include "driver/core/device/errors.h"
#include "driver/core/passes/copies/texture_copy.h"

namespace CORE {

// What these copies answer when a pass has failed, which has reported it already.
inline constexpr HRESULT kReportedFailure = static_cast<HRESULT>(0xA0000001);
constexpr HRESULT ResultOfPass(HRESULT hr) {
    return Failed(hr) ? kReportedFailure : S_OK;
}

// For whoever reports the failure of something that may have led to such a copy.
inline void ReportOnce(Device& device, HRESULT hr, ErrorSite site) {
    if (hr != kReportedFailure) ReportError(device, hr, site);
}

// Writes a box from uploaded rows. The resource has been prepared for use.
HRESULT LinearUploadPass(Device& device, Resource& destination, uint32_t subresource, const D3D10_DDI_BOX& box,
                         const LinearTexels& rows);

// Between a subresource and its place in the resource's `mapCopy`, depth and stencil included.
HRESULT CopyIntoStaging(Device& device, Resource& resource, uint32_t subresource);
HRESULT StagingWriteBackPass(Device& device, Resource& resource, uint32_t subresource, const D3D10_DDI_BOX& box);

}  // namespace CORE
