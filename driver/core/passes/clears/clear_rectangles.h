// Rectangles of clears. The application's may lie partly outside what they clear.
#pragma once

#include "ddi/resource_records.h"

#include <algorithm>

namespace CORE {

inline D3D10_DDI_RECT Intersect(const D3D10_DDI_RECT& rectangle, const D3D10_DDI_RECT& extent) {
    return {std::max(rectangle.left, extent.left), std::max(rectangle.top, extent.top),
            std::min(rectangle.right, extent.right), std::min(rectangle.bottom, extent.bottom)};
}

inline bool IsEmpty(const D3D10_DDI_RECT& rectangle) {
    return rectangle.left >= rectangle.right || rectangle.top >= rectangle.bottom;
}

}  // namespace CORE
