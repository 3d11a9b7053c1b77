// Clears that write no texel: the auxiliary surface only learns that all blocks are cleared.
#pragma once

#include "driver/core/passes/clears/clear_value.h"

namespace CORE {

// Whether whole views of the resource can be cleared so now. Blocks are marked whatever the predicate says.
bool CanClearBlocks(const Device& device, const Resource& resource);

// Clears all of a view, unless the GPU has no clear value for the texel: then the caller has to write it. Whether it is
// done. A failure is reported already.
bool ClearBlocks(Device& device, const View& view, Resource& resource, const Texel& texel);

}  // namespace CORE
