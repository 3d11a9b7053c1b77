// Clears of render targets that write no texel: the auxiliary surface only learns that all blocks are cleared.
#pragma once

#include "driver/core/passes/clears/clear_value.h"

namespace CORE {

// Whether a whole view can be cleared so: of a compressed surface, in the resource's own format. Blocks are marked
// whatever the predicate says.
bool CanClearBlocks(const Device& device, const RenderTargetView& view, const Resource& resource);

HRESULT ClearBlocks(Device& device, const RenderTargetView& view, Resource& resource, const Color& color);

}  // namespace CORE
