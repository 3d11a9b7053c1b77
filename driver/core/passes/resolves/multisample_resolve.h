// Resolves of multisampled textures.
#pragma once

#include "driver/core/passes/builtin_kernels.h"
#include "driver/core/resources/resource.h"

namespace CORE {

// Writes the mean of each pixel's samples to the resource's `resolveSurface`, which may have to be made. A failure is
// reported already.
HRESULT ResolveToShow(Device& device, Resource& resource, uint32_t subresource);

// Writes the mean of each pixel's samples, seen through a format, to a subresource with one sample.
void ResolveSamples(Device& device, Resource& to, uint32_t toSubresource, Resource& from, uint32_t fromSubresource,
                    uint32_t format);

// Draws the mean of a texture's samples, read with their auxiliary surface if they have one.
const BuiltinKernel& ResolveKernelFor(const Resource& from, bool ontoClear = false);

}  // namespace CORE
