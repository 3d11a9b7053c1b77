// Work on whole blocks of a depth surface, which its hierarchical surface knows to be cleared: nothing is drawn.
#pragma once

#include "driver/core/resources/waiting_work.h"

#include <span>

namespace CORE {

struct BlockSize {
    INT width, height;  // pixels
};
BlockSize DepthBlockOf(uint32_t samples);

inline constexpr size_t kMostDepthAreas = 16;  // at a time

// Marks blocks as cleared, and writes stencil. The areas aren't empty, and where depth is cleared they end with blocks
// or with the mip. All cleared blocks of a resource stand for the same depth: those of another one are settled before,
// or cleared now.
HRESULT ClearDepthBlocks(Device& device, const DepthStencilView& view, const DepthStencilValue& value,
                         std::span<const D3D10_DDI_RECT> areas);

// Lets the depth surface itself hold the depth of blocks that were only marked.
HRESULT SettleDepthBlocks(Device& device, Resource& resource);

// Lets the hierarchical surface know what was written without it. Depth is neither tested nor drawn before.
void UpdateHierarchicalDepth(Device& device, Resource& resource);

}  // namespace CORE
