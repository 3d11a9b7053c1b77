// Copies by the CPU between the memory of a resource and rows in plain memory.
#pragma once

#include "driver/core/resources/resource.h"

namespace CORE {

// Fills a subresource, or a box of it in texels. All memory that holds it, separate stencil too, has to be locked.
void WriteSubresource(Device& device, Resource& resource, uint32_t subresource,
                      const D3D10_DDIARG_SUBRESOURCE_UP& contents, const D3D10_DDI_BOX* box = nullptr);

}  // namespace CORE
