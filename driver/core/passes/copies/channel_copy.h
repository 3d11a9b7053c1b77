// Copies between pictures and textures that hold their channels apart (channel_layout.h).
#pragma once

#include "driver/core/passes/copies/texture_copy.h"

namespace CORE {

// From texels of four bytes. Positions and the extent are those of the picture. Elements of which only a part would be
// copied stay as they are, but for the last one of a row.
HRESULT TakeChannelsApart(Device& device, const CopySide& to, const CopySide& from, const CopyExtent& extent);

// All of it into a texture that has room for the three slices, one below the other.
HRESULT StackChannels(Device& device, Resource& to, Resource& from);

}  // namespace CORE
