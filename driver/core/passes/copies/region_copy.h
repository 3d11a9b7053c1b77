// Copies between resources of any kind, as applications ask for them. The routes in region_copy.cpp say which way each
// goes: by one of the other files here, or by the CPU.
#pragma once

#include "driver/core/passes/copies/texture_copy.h"

namespace CORE {

// Copies a box of a subresource. The two may be the same, and the parts may overlap.
void CopyRegion(Device& device, const CopySide& to, const CopySide& from, const CopyExtent& extent);

// Copies everything that both have. A failure is reported already.
HRESULT CopyResource(Device& device, Resource& to, Resource& from);

}  // namespace CORE
