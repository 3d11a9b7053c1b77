// The surface state that every resource keeps of its whole self. Views and passes start from it.
#pragma once

#include "driver/core/resources/resource.h"

namespace CORE {

// Fills in the resource's surface state, for when it has its memory. Addresses come when a state is used: memory moves.
void BuildResourceSurfaceState(const Device& device, Resource& resource);

SurfaceType SurfaceTypeOf(D3D10DDIRESOURCE_TYPE dimension);

void SetSurfaceFormat(const Device& device, SurfaceState& state, SurfaceFormat format);

// How a texture lies in its memory, and how the GPU caches it.
void DescribeMemory(const Device& device, const GpuAllocation& memory, SurfaceState& state);

// --- the bytes of a resource ---------------------------------------------------------------------------------------

// In texels of 16 bytes, as copies see it that move bytes of any meaning.
struct CopyRectangle {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t pitch = 0;  // bytes; 0: that of the texture
    uint32_t offset = 0;

    friend bool operator==(const CopyRectangle&, const CopyRectangle&) = default;
};

// Together they cover so many texels of linear memory, of any size. There are at most kMostCopyTexels.
inline constexpr uint32_t kMostCopyTexels = 8192 * 16384;
std::array<CopyRectangle, 3> CopyRectanglesOf(uint32_t texels, uint32_t texelBytes);

// Together they cover a buffer, or the largest mip of a 2D texture; those of size 0 have nothing to cover. No pass
// needs this yet.
std::array<CopyRectangle, 3> CopyRectanglesOf(const ResourceDesc& desc);

}  // namespace CORE
