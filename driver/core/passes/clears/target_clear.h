// Clears of render targets.
#pragma once

#include "driver/core/resources/formats/clear_value.h"
#include "driver/core/resources/views/views.h"

#include <span>

namespace CORE {

// Without rectangles the whole view, which may then wait until its resource is next used. A failure is reported
// already.
HRESULT ClearTarget(Device& device, RenderTargetView& view, const Color& color,
                    std::span<const D3D10_DDI_RECT> rectangles = {});

}  // namespace CORE
