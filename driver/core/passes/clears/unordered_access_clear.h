// Clears of unordered-access views.
#pragma once

#include "driver/core/resources/formats/clear_value.h"

#include <span>

namespace CORE {

// Writes the texel everywhere, or into rectangles of the view. Without those the clear may wait until the resource is
// next used. A failure is reported already.
HRESULT ClearUnorderedAccess(Device& device, View& view, const Texel& texel,
                             std::span<const D3D10_DDI_RECT> rectangles = {});

// What the view's texels become. Those of raw and structured buffers are numbers of 32 bits, which take the first
// channel.
template <class Channels>
Texel TexelIn(const View& view, const Channels& channels) {
    if (view.surfaceState.Format() == SurfaceFormat::Raw) return {std::bit_cast<Texel>(channels)[0]};
    return TexelOf(view.format, channels);
}

}  // namespace CORE
