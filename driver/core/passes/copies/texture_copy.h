// Copies between textures, drawn. Elements move as they are, so that only their size has to be the same.
#pragma once

#include "driver/core/resources/resource.h"

namespace CORE {

// Where a copy begins in a subresource: a texel.
struct CopySide {
    Resource& resource;
    uint32_t subresource = 0;
    uint32_t x = 0, y = 0, z = 0;
    GpuAllocation* copy = nullptr;  // as in SlicePart
};

struct CopyExtent {
    uint32_t width, height, depth;  // texels
};

inline CopySide CornerOf(Resource& resource, uint32_t subresource, const D3D10_DDI_BOX& box,
                         GpuAllocation* copy = nullptr) {
    return {resource,
            subresource,
            static_cast<uint32_t>(box.left),
            static_cast<uint32_t>(box.top),
            static_cast<uint32_t>(box.front),
            copy};
}
inline CopyExtent ExtentOf(const D3D10_DDI_BOX& box) {
    return {static_cast<uint32_t>(box.right - box.left), static_cast<uint32_t>(box.bottom - box.top),
            static_cast<uint32_t>(box.back - box.front)};
}

// With all planes. Both resources are settled, and the two parts don't overlap. A failure is reported already.
HRESULT CopyTexels(Device& device, const CopySide& to, const CopySide& from, const CopyExtent& extent);

// From rows of elements in linear memory, slice after slice, for resources with a single plane.
struct LinearTexels {
    GpuAllocation& memory;
    uint32_t offset;
    uint32_t pitch;
};
HRESULT CopyRows(Device& device, const CopySide& to, const LinearTexels& rows, const CopyExtent& extent);
// The other way, but not for elements of 12 bytes.
HRESULT CopyIntoRows(Device& device, const LinearTexels& rows, const CopySide& from, const CopyExtent& extent);

}  // namespace CORE
