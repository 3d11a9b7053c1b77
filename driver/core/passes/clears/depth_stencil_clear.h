// Clears of depth and stencil.
#pragma once

#include "driver/core/resources/pending_work.h"

#include <span>

namespace CORE {

// Without rectangles the whole view, which may then be deferred until its resource is next used.
void ClearDepthStencil(Device& device, DepthStencilView& view, const DepthStencilValue& value,
                       std::span<const D3D10_DDI_RECT> rectangles = {});

}  // namespace CORE
