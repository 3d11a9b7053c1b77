// Rectangles of clears. The application's may lie partly outside what they clear.
#pragma once

#include "driver/core/resources/resource.h"

#include <algorithm>

namespace CORE {

// Rectangles that don't meet give one whose left is beyond its right, or top beyond bottom, so ask
// IsEmpty before using the result.
inline D3D10_DDI_RECT Intersect(const D3D10_DDI_RECT& rectangle, const D3D10_DDI_RECT& extent) {
    return {std::max(rectangle.left, extent.left), std::max(rectangle.top, extent.top),
            std::min(rectangle.right, extent.right), std::min(rectangle.bottom, extent.bottom)};
}

inline bool IsEmpty(const D3D10_DDI_RECT& rectangle) {
    // Catches inverted rectangles as well as those without area.
    return rectangle.left >= rectangle.right || rectangle.top >= rectangle.bottom;
}

inline D3D10_DDI_RECT ExtentOfMip(uint32_t width, uint32_t height, uint32_t mip) {
    // Neither side falls below 1: 256 by 4 at mip 4 is 16 by 1.
    return {0, 0, static_cast<INT>(std::max(width >> mip, 1u)), static_cast<INT>(std::max(height >> mip, 1u))};
}
inline D3D10_DDI_RECT ExtentOfMip(const ResourceDesc& desc, uint32_t mip) {
    return ExtentOfMip(desc.mip0.TexelWidth, desc.mip0.TexelHeight, mip);
}

}  // namespace CORE
