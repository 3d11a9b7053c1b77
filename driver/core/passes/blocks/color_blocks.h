// Passes on the blocks of a colour surface that its auxiliary surface knows to be compressed or cleared.
#pragma once

#include "driver/core/passes/internal_pass.h"

namespace CORE {

// All blocks of a mip. The pixels of such a pass stand for several texels each, and its commands say what becomes of
// them (PixelStage). The rows that one stands for are those of single-sampled surfaces. Some that shaders write have
// smaller blocks than targets have, and working on more than there are is harmless.
inline constexpr uint32_t kRowsOfBlock = 32, kRowsOfAccessedBlock = 16;
PassRectangle BlocksOfMip(const ResourceDesc& desc, uint32_t mip, uint32_t rowsOfBlock = kRowsOfBlock);

// All slices of a mip with their auxiliary surface, in the format in which blocks were last cleared. Slices with memory
// of their own have a surface each.
PassSurface SurfaceOfMip(const Device& device, Resource& resource, uint32_t mip, GpuAllocation& memory);

// Lets the surface's own memory hold what its blocks stand for. A failure is reported already.
HRESULT SettleBlocks(Device& device, Resource& resource);

// The same for cleared blocks alone. Compressed ones stay as they are.
HRESULT SettleClearedBlocks(Device& device, Resource& resource);

// The same for contents that nobody needs any more: the blocks stand for whatever lies in the memory.
HRESULT ForgetBlocks(Device& device, Resource& resource);

}  // namespace CORE
