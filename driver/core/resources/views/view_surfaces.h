// What a new view shows of its resource, and the surface state that says so.
#pragma once

#include "driver/core/resources/views/views.h"

namespace CORE {

// A part of a resource, whichever record of the runtime asks for it.
struct ViewRange {
    uint32_t mip = 0;
    uint32_t mips = 1;   // kAllInView: all from the first one on
    uint64_t first = 0;  // slices, or elements of a buffer
    uint64_t count = 1;  // the same for slices
    uint32_t bufferFlags = 0;
};

enum class ViewUse : uint8_t { Sampled, Written };

// Makes the view, which has its format already, show a part of the resource. E_INVALIDARG when the resource has no such
// part, or its texels are none of the format's.
HRESULT ShowResource(const Device& device, Resource& resource, D3D10DDIRESOURCE_TYPE dimension, const ViewRange& range,
                     ViewUse use, View& view);

// Lets a target be written several pixels at a time, where the adapter's setting asks for it and the surface allows it.
void UseAlias(const Device& device, RenderTargetView& view);

// The target pixel by pixel, whatever alias its view has.
SurfaceState WithoutAlias(const Device& device, const RenderTargetView& view);

}  // namespace CORE
