// Copies by the CPU between a resource's memory and rows of elements in plain memory. There the planes of a format
// follow one another, and depth and stencil share an element.
#pragma once

#include "driver/core/memory/cpu_access.h"
#include "driver/core/resources/resource.h"

namespace CORE {

// A whole subresource in texels, or in bytes of a buffer.
D3D10_DDI_BOX BoxOf(const ResourceDesc& desc, uint32_t subresource);

// For boxes from outside. Blocks of a compressed format may stand out over the edges of a mip.
bool IsInside(const D3D10_DDI_BOX& box, const ResourceDesc& desc, uint32_t subresource);

// What such a box leaves when it ends where the subresource does. Empty when it begins elsewhere, and where a second
// plane of its rows would be looked for at another place.
D3D10_DDI_BOX PartInside(const D3D10_DDI_BOX& box, const ResourceDesc& desc, uint32_t subresource);

inline bool IsEmpty(const D3D10_DDI_BOX& box) {
    return box.left >= box.right || box.top >= box.bottom || box.front >= box.back;
}

// The memory of one subresource, separate stencil included, in the hands of the CPU while this lives.
class SubresourceMapping {
public:
    HRESULT Lock(Device& device, LockFlags flags, Resource& resource, uint32_t subresource);

private:
    CpuMapping main_, stencil_;
};

// Bytes from the first row in plain memory to the one below, to the next depth slice and to the next plane.
struct RowPitches {
    uint32_t row = 0;
    uint32_t slice = 0;
    uint32_t plane = 0;
};

// Of plain memory that holds a box and nothing else. Without depth the slice pitch is the size of it all.
uint32_t RowBytesOf(const FormatInfo& format, const D3D10_DDI_BOX& box);
RowPitches PitchesOf(const FormatInfo& format, const D3D10_DDI_BOX& box, uint32_t rowPitch);
RowPitches PitchesOf(const FormatInfo& format, const D3D10_DDI_BOX& box, uint32_t rowPitch, uint32_t slicePitch);

// Copy a box from or to plain memory that holds the box alone. The subresource has to be locked.
void WriteSubresource(Device& device, Resource& resource, uint32_t subresource, const D3D10_DDI_BOX& box,
                      const std::byte* rows, const RowPitches& pitches);
void ReadSubresource(Device& device, Resource& resource, uint32_t subresource, const D3D10_DDI_BOX& box,
                     std::byte* rows, const RowPitches& pitches);

// The same into any locked memory.
void WriteRows(Device& device, const GpuAllocation& memory, SubresourceIndex index, const D3D10_DDI_BOX& box,
               const std::byte* rows, const RowPitches& pitches);

// Where a subresource lies in its memory.
SubresourceIndex IndexInMemory(const Resource& resource, uint32_t subresource);

// The rows of a box in locked linear memory, where they need no copy. Without depth slices the slice pitch is the size
// of the whole subresource.
struct LinearRows {
    std::byte* first;
    RowPitches pitches;
};
LinearRows LinearRowsOf(Device& device, const GpuAllocation& memory, SubresourceIndex index, const D3D10_DDI_BOX& box);

}  // namespace CORE
