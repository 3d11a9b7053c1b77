// Resolves of multisampled textures.
#pragma once

#include "driver/core/resources/resource.h"

namespace CORE {

// Writes the mean of each pixel's samples, seen through a format, to a subresource with one sample.
void ResolveSamples(Device& device, Resource& to, uint32_t toSubresource, Resource& from, uint32_t fromSubresource,
                    uint32_t format);

}  // namespace CORE
