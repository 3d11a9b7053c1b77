/*
 * Moves boxes of texels or bytes between plain rows and locked memory by the CPU, and does the box
 * and pitch arithmetic for it. A box that comes from outside is tested or cut first, then turned,
 * plane by plane and depth slice by depth slice, into rectangles in bytes and rows of blocks. The
 * device's layout client copies each rectangle to or from the surface's own arrangement. Where
 * stencil has a surface of its own, two temporary arrays split or join the elements on the way.
 * The memory has to be locked before rows are copied, since its CPU address is used as it stands.
 */
#include "driver/core/resources/cpu_access/subresource_copy.h"

#include "driver/adapter/adapter.h"
#include "driver/common/copy.h"
#include "driver/common/round_up.h"
#include "driver/core/device/device.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace CORE {
namespace {

// --- textures ------------------------------------------------------------------------------------------------------

constexpr uint32_t ElementsOf(uint32_t texels, uint32_t block) {
    // Rounds up, so that a block begun counts whole: 5 texels in blocks of 4 take 2 elements.
    return (texels + block - 1) / block;
}

LayoutRectangle RectangleOf(const LayoutRequest& request, const D3D10_DDI_BOX& box, SubresourceIndex index,
                            uint32_t plane) {
    const uint32_t blockHeight = request.blockHeight * (plane + 1);  // the second plane has half the rows
    LayoutRectangle rectangle{.mip = index.mip, .slice = index.slice, .plane = plane};
    // Here x is in bytes, while y below is in rows of blocks. The division comes first, so that a
    // left edge within a block goes back to where that block begins.
    rectangle.x = box.left / request.blockWidth * request.elementBytes;
    rectangle.y = box.top / blockHeight;
    // The right edge rounds up before x is taken off. With blocks of 4 texels and 8 bytes, a box
    // from 8 to 14 gives x = 16 and 4 * 8 - 16 = 16 bytes.
    rectangle.rowBytes = ElementsOf(box.right, request.blockWidth) * request.elementBytes - rectangle.x;
    rectangle.rows = ElementsOf(box.bottom, blockHeight) - rectangle.y;
    return rectangle;
}

// Calls copy(rectangle of the surface, offset of its rows in plain memory) for each plane and depth slice.
template <class Copy>
void ForEachSlice(const LayoutRequest& request, const D3D10_DDI_BOX& box, SubresourceIndex index,
                  const RowPitches& pitches, Copy copy) {
    for (uint32_t plane = 0; plane < request.planeCount; ++plane) {
        LayoutRectangle rectangle = RectangleOf(request, box, index, plane);
        for (int z = box.front; z < box.back; ++z) {
            // The surface counts depth slices from its own first, plain memory from the front of
            // the box. With front = 2, z = 3 reads the surface's slice 3 but lies one slice pitch
            // into the rows.
            rectangle.slice = index.slice + z;
            copy(rectangle, size_t{plane} * pitches.plane + size_t{pitches.slice} * (z - box.front));
        }
    }
}

// The same rectangle of a depth surface and of the stencil surface beside it.
class DepthStencilRows {
public:
    // The rectangle is measured on the depth surface at 4 bytes a texel, and stencil takes 1. So x
    // = 64 and 256 bytes a row become x = 16 and 64 bytes for stencil.
    DepthStencilRows(SurfaceLayoutClient& layouts, Resource& resource, const LayoutRectangle& rectangle)
        : layouts_(layouts),
          resource_(resource),
          format_(resource.desc.Format()),
          inDepth_(rectangle),
          inStencil_(rectangle),
          width_(rectangle.rowBytes / sizeof(uint32_t)),
          depth_(size_t{width_} * rectangle.rows),
          stencil_(depth_.size()) {
        inStencil_.x /= sizeof(uint32_t);
        inStencil_.rowBytes = width_;
    }

    // Splits all elements into the two arrays first, then writes each surface with one call. Both
    // surfaces have to be locked.
    void WriteFrom(const std::byte* rows, uint32_t pitch) {
        ForEachTexel(rows, pitch, [&](const std::byte* element, size_t texel) {
            // Copied bytewise, since the caller's rows need not be aligned for a uint32_t.
            uint32_t value;
            std::memcpy(&value, element, sizeof value);
            depth_[texel] = value & DepthMask();
            stencil_[texel] = element[StencilByte()];
        });
        const GpuAllocation &depth = resource_.main, &stencil = resource_.depth->stencil;
        layouts_.WriteRows(*depth.layout, depth.cpuAddress, inDepth_, depth_.data(), inDepth_.rowBytes);
        layouts_.WriteRows(*stencil.layout, stencil.cpuAddress, inStencil_, stencil_.data(), width_);
    }

    void ReadInto(std::byte* rows, uint32_t pitch) {
        const GpuAllocation &depth = resource_.main, &stencil = resource_.depth->stencil;
        layouts_.ReadRows(*depth.layout, depth.cpuAddress, inDepth_, depth_.data(), inDepth_.rowBytes);
        layouts_.ReadRows(*stencil.layout, stencil.cpuAddress, inStencil_, stencil_.data(), width_);
        ForEachTexel(rows, pitch, [&](std::byte* element, size_t texel) {
            // These four bytes go first. With 24 bits of depth they cover byte 3 too, which the
            // stencil written after them has to fill.
            std::memcpy(element, &depth_[texel], sizeof(uint32_t));
            element[StencilByte()] = stencil_[texel];
        });
    }

private:
    // With 24 bits of depth the mask is 0x00FFFFFF and stencil is byte 3; with 32 the mask keeps
    // all bits and stencil is byte 4. The first channel must have 1 to 32 bits, or the shift is
    // undefined.
    uint32_t DepthMask() const { return ~0u >> (32 - format_.channelBits[0]); }
    uint32_t StencilByte() const { return format_.channelBits[0] / 8; }

    template <class Byte, class Visit>
    void ForEachTexel(Byte* rows, uint32_t pitch, Visit visit) const {
        // The arrays are packed while the caller's rows are a pitch apart. With a width of 64, a
        // pitch of 512 and 4-byte elements, texel 130 is at 2 * 512 + 2 * 4 = 1032. An empty
        // rectangle has no texels, so a width of 0 never divides.
        for (size_t texel = 0; texel < depth_.size(); ++texel)
            visit(rows + texel / width_ * pitch + texel % width_ * format_.elementBytes, texel);
    }

    SurfaceLayoutClient& layouts_;
    Resource& resource_;
    const FormatInfo& format_;
    LayoutRectangle inDepth_, inStencil_;
    // Has to stay declared before the arrays, whose sizes are computed from it during
    // construction.
    uint32_t width_;
    std::vector<uint32_t> depth_;
    std::vector<std::byte> stencil_;
};

}  // namespace

// Goes with the memory that AllocationOf gives for the same subresource. Where the resource has
// slices set, slice 5 of mip 2 becomes slice 0 of mip 2.
SubresourceIndex IndexInMemory(const Resource& resource, uint32_t subresource) {
    const SubresourceIndex index = IndexOf(resource.desc, subresource);
    return {index.mip, resource.slices ? 0 : index.slice};
}

// --- boxes ---------------------------------------------------------------------------------------------------------

D3D10_DDI_BOX BoxOf(const ResourceDesc& desc, uint32_t subresource) {
    const uint32_t mip = IndexOf(desc, subresource).mip;
    // Halves for each mip but stays at least 1: a width of 100 is 12 at mip 3 and 1 at mip 7.
    const auto size = [&](uint32_t texels) { return static_cast<INT>(std::max(texels >> mip, 1u)); };
    return {0, 0, 0, size(desc.mip0.TexelWidth), size(desc.mip0.TexelHeight), size(desc.mip0.TexelDepth)};
}

namespace {

// With the blocks of a compressed format that stand out over the edges of a mip.
[[gnu::always_inline]] inline D3D10_DDI_BOX BlocksOf(const ResourceDesc& desc, uint32_t subresource) {
    const FormatInfo& format = desc.Format();
    D3D10_DDI_BOX all = BoxOf(desc, subresource);
    // A mip of 2x2 texels in 4x4 blocks counts as 4x4 here, so a box over its one block is
    // accepted.
    all.right = RoundUp<INT>(all.right, format.blockWidth);
    all.bottom = RoundUp<INT>(all.bottom, format.blockHeight);
    return all;
}

bool BeginsInside(const D3D10_DDI_BOX& box, const ResourceDesc& desc, uint32_t subresource) {
    // The subresource is tested before callers derive a mip from it. Ends are left to them.
    return subresource < desc.SubresourceCount() && box.left >= 0 && box.top >= 0 && box.front >= 0;
}

}  // namespace

// An empty or reversed box may pass, so callers test IsEmpty as well.
bool IsInside(const D3D10_DDI_BOX& box, const ResourceDesc& desc, uint32_t subresource) {
    if (!BeginsInside(box, desc, subresource)) return false;
    const D3D10_DDI_BOX all = BlocksOf(desc, subresource);
    return box.right <= all.right && box.bottom <= all.bottom && box.back <= all.back;
}

D3D10_DDI_BOX PartInside(const D3D10_DDI_BOX& box, const ResourceDesc& desc, uint32_t subresource) {
    if (!BeginsInside(box, desc, subresource)) return {};
    const D3D10_DDI_BOX all = BlocksOf(desc, subresource);
    // The second plane is found by the number of rows. If 20 rows were cut to 16, it would be
    // looked for after 16 rows, though the caller put it after 20.
    if (desc.Format().planeCount > 1 && box.bottom > all.bottom) return {};
    // The beginning stays, because the caller's first row belongs to it. A box that begins beyond
    // the end comes out reversed, which IsEmpty catches.
    return {box.left,
            box.top,
            box.front,
            std::min(box.right, all.right),
            std::min(box.bottom, all.bottom),
            std::min(box.back, all.back)};
}

uint32_t RowBytesOf(const FormatInfo& format, const D3D10_DDI_BOX& box) {
    // Counts from the left of the box, so it agrees with RectangleOf when that edge lies on a
    // block.
    return ElementsOf(box.right - box.left, format.blockWidth) * format.elementBytes;
}

RowPitches PitchesOf(const FormatInfo& format, const D3D10_DDI_BOX& box, uint32_t rowPitch) {
    const uint32_t rows = ElementsOf(box.bottom - box.top, format.blockHeight);
    // Half the rows, rounded up: 5 rows at a pitch of 64 give a plane of 320 and a slice of 64 *
    // (5 + 3) = 512. With a pitch of 1 the plane is the number of rows, which UploadTexels relies
    // on.
    const uint32_t secondPlaneRows = format.planeCount > 1 ? ElementsOf(rows, 2) : 0;
    return {.row = rowPitch, .slice = rowPitch * (rows + secondPlaneRows), .plane = rowPitch * rows};
}

RowPitches PitchesOf(const FormatInfo& format, const D3D10_DDI_BOX& box, uint32_t rowPitch, uint32_t slicePitch) {
    RowPitches pitches = PitchesOf(format, box, rowPitch);
    pitches.slice = slicePitch;
    return pitches;
}

// --- copies --------------------------------------------------------------------------------------------------------

HRESULT SubresourceMapping::Lock(Device& device, LockFlags flags, Resource& resource, uint32_t subresource) {
    const HRESULT hr = main_.Lock(device, flags, resource.AllocationOf(subresource));
    if (Failed(hr) || !resource.HasSeparateStencil()) return hr;
    // Either lock may fail the whole, so only the returned result tells whether both surfaces can
    // be used.
    return stencil_.Lock(device, flags, resource.depth->stencil);
}

void WriteRows(Device& device, const GpuAllocation& memory, SubresourceIndex index, const D3D10_DDI_BOX& box,
               const std::byte* rows, const RowPitches& pitches) {
    ForEachSlice(memory.layout->request, box, index, pitches, [&](const LayoutRectangle& rectangle, size_t offset) {
        device.adapter.layouts->WriteRows(*memory.layout, memory.cpuAddress, rectangle, rows + offset, pitches.row);
    });
}

void WriteSubresource(Device& device, Resource& resource, uint32_t subresource, const D3D10_DDI_BOX& box,
                      const std::byte* rows, const RowPitches& pitches) {
    const GpuAllocation& memory = resource.AllocationOf(subresource);
    const SubresourceIndex index = IndexInMemory(resource, subresource);
    // A buffer's contents begin at its current offset in the allocation. The box counts bytes from
    // there, and pitches play no part.
    if (resource.desc.IsBuffer())
        return StreamingCopy(memory.cpuAddress + resource.currentOffset + box.left, rows, box.right - box.left);
    if (!resource.HasSeparateStencil()) return WriteRows(device, memory, index, box, rows, pitches);
    ForEachSlice(memory.layout->request, box, index, pitches, [&](const LayoutRectangle& rectangle, size_t offset) {
        DepthStencilRows(*device.adapter.layouts, resource, rectangle).WriteFrom(rows + offset, pitches.row);
    });
}

void ReadSubresource(Device& device, Resource& resource, uint32_t subresource, const D3D10_DDI_BOX& box,
                     std::byte* rows, const RowPitches& pitches) {
    const GpuAllocation& memory = resource.AllocationOf(subresource);
    SurfaceLayoutClient& layouts = *device.adapter.layouts;
    const auto copy = [&](const LayoutRectangle& rectangle, size_t offset) {
        if (resource.HasSeparateStencil())
            DepthStencilRows(layouts, resource, rectangle).ReadInto(rows + offset, pitches.row);
        else
            layouts.ReadRows(*memory.layout, memory.cpuAddress, rectangle, rows + offset, pitches.row);
    };
    ForEachSlice(memory.layout->request, box, IndexInMemory(resource, subresource), pitches, copy);
}

LinearRows LinearRowsOf(Device& device, const GpuAllocation& memory, SubresourceIndex index, const D3D10_DDI_BOX& box) {
    const SurfaceLayout& layout = *memory.layout;
    SubresourcePlace place;
    std::array<uint64_t, 2> starts{};  // of the planes
    uint64_t bytes = 0;
    for (uint32_t plane = 0; plane < layout.request.planeCount; ++plane) {
        const LayoutRectangle rectangle = RectangleOf(layout.request, box, index, plane);
        place = device.adapter.layouts->PlaceSubresource(layout, index.mip, index.slice + box.front, plane);
        // With a row pitch of 256, y = 2 and x = 16 lie 528 bytes after the place of the
        // subresource. There is room for two planes.
        starts[plane] = place.offset + uint64_t{place.rowPitch} * rectangle.y + rectangle.x;
        bytes += uint64_t{place.rowPitch} * place.rows;
    }
    const bool hasDepthSlices = layout.request.type == LayoutType::Texture3D;
    // Both planes share the row pitch of the last one placed. The plane pitch has a meaning only
    // where there are two planes.
    return {memory.cpuAddress + static_cast<size_t>(starts[0]),
            {.row = place.rowPitch,
             .slice = static_cast<uint32_t>(hasDepthSlices ? place.slicePitch : bytes),
             .plane = static_cast<uint32_t>(starts[1] - starts[0])}};
}

}  // namespace CORE
