// Clears of depth and stencil.
#pragma once

#include "driver/core/resources/waiting_work.h"

#include <span>

namespace CORE {

// Without rectangles the whole view, which may then wait until its resource is next used. A failure is reported
// already.
HRESULT ClearDepthStencil(Device& device, DepthStencilView& view, const DepthStencilValue& value,
                          std::span<const D3D10_DDI_RECT> rectangles = {});

}  // namespace CORE
