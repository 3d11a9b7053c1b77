// Copies between resources of any kind, as applications ask for them.
#pragma once

#include "driver/core/passes/copies/texture_copy.h"

namespace CORE {

// Copies a box of a subresource. The two may be the same, and the parts may overlap.
void CopyRegion(Device& device, const CopySide& to, const CopySide& from, const CopyExtent& extent);

// Copies everything that both have. A failure is reported already.
HRESULT CopyResource(Device& device, Resource& to, Resource& from);

}  // namespace CORE
