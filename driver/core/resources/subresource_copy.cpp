/*
 * Writes rows of plain CPU memory into the mapped memory of a resource. WriteSubresource hands a
 * buffer to one streaming copy, and goes through a texture plane by plane and depth slice by depth
 * slice, with the layout library placing the texels. Where stencil has a surface of its own, the
 * rows are first split into depth and stencil and then written one after the other. The
 * allocations must be mapped before, since cpuAddress is used as it stands.
 */
#include "driver/core/resources/subresource_copy.h"

#include "driver/common/copy.h"
#include "driver/core/device/device.h"

#include <cstring>
#include <vector>

namespace CORE {
namespace {

// One mip of one slice and plane, or a part of it.
LayoutRectangle RectangleIn(const LayoutRequest& request, const SubresourcePlace& place, const D3D10_DDI_BOX* box,
                            const LayoutRectangle& start) {
    LayoutRectangle rectangle = start;
    rectangle.rowBytes = place.rowBytes;
    rectangle.rows = place.rows;
    if (!box) return rectangle;

    const auto elements = [](uint32_t texels, uint32_t block) { return (texels + block - 1) / block; };
    const uint32_t rowTexels = request.blockHeight * (start.plane + 1);  // the second plane has half the rows
    // Starts round down and ends round up to whole blocks, and x and rowBytes are in bytes. With
    // blocks of 4 by 4 texels and 8 bytes, left 4 and right 10 give x = 8 and rowBytes = 3 * 8 - 8
    // = 16.
    rectangle.x = box->left / request.blockWidth * request.elementBytes;
    rectangle.y = box->top / rowTexels;
    rectangle.rowBytes = elements(box->right, request.blockWidth) * request.elementBytes - rectangle.x;
    rectangle.rows = elements(box->bottom, rowTexels) - rectangle.y;
    return rectangle;
}

// Plain memory has depth and stencil in one element, these surfaces have one of them each.
class SplitRows {
public:
    SplitRows(const FormatInfo& format, const std::byte* rows, uint32_t pitch, uint32_t width, uint32_t rowCount) {
        // With 24 bits of depth the mask is 0x00FFFFFF and stencil is byte 3 of the element. With
        // 32 the mask keeps all bits and stencil is byte 4. Float depth passes through as its
        // bits.
        const uint32_t depthBits = format.channelBits[0];
        const uint32_t depthMask = ~0u >> (32 - depthBits);
        depth.reserve(size_t{width} * rowCount);
        stencil.reserve(size_t{width} * rowCount);
        for (uint32_t y = 0; y < rowCount; ++y) {
            const std::byte* element = rows + size_t{y} * pitch;
            for (uint32_t x = 0; x < width; ++x, element += format.elementBytes) {
                uint32_t value;
                std::memcpy(&value, element, sizeof value);
                depth.push_back(value & depthMask);
                stencil.push_back(element[depthBits / 8]);
            }
        }
    }

    std::vector<uint32_t> depth;
    std::vector<std::byte> stencil;
};

void WriteDepthStencil(SurfaceLayoutClient& layouts, Resource& resource, const LayoutRectangle& rectangle,
                       const std::byte* rows, uint32_t pitch) {
    const uint32_t width = rectangle.rowBytes / sizeof(uint32_t);
    const SplitRows split(resource.desc.Format(), rows, pitch, width, rectangle.rows);
    layouts.WriteRows(*resource.main.layout, resource.main.cpuAddress, rectangle, split.depth.data(),
                      rectangle.rowBytes);

    LayoutRectangle inStencil = rectangle;
    // From 4 bytes a texel to 1: an x of 32 becomes 8, and a row of 64 bytes becomes 16.
    inStencil.x /= sizeof(uint32_t);
    inStencil.rowBytes = width;
    const GpuAllocation& stencil = resource.depth->stencil;
    layouts.WriteRows(*stencil.layout, stencil.cpuAddress, inStencil, split.stencil.data(), width);
}

// The contents begin at the left edge of the box, so the offset goes on the destination only.
void WriteBuffer(Resource& resource, const void* contents, const D3D10_DDI_BOX* box) {
    const uint32_t left = box ? box->left : 0;
    const uint32_t right = box ? box->right : resource.desc.ByteSize();
    StreamingCopy(resource.main.cpuAddress + resource.currentOffset + left, contents, right - left);
}

}  // namespace

void WriteSubresource(Device& device, Resource& resource, uint32_t subresource,
                      const D3D10_DDIARG_SUBRESOURCE_UP& contents, const D3D10_DDI_BOX* box) {
    if (resource.desc.IsBuffer()) return WriteBuffer(resource, contents.pSysMem, box);

    SurfaceLayoutClient& layouts = *device.adapter.layouts;
    const GpuAllocation& memory = resource.AllocationOf(subresource);
    const SurfaceLayout& layout = *memory.layout;
    const SubresourceIndex index = IndexOf(resource.desc, subresource);
    const auto* rows = static_cast<const std::byte*>(contents.pSysMem);
    const bool separateStencil = resource.depth && resource.depth->stencil;

    for (uint32_t plane = 0; plane < layout.request.planeCount; ++plane) {
        // Where each slice has its own allocation, it is slice 0 inside it.
        const uint32_t slice = resource.slices ? 0 : index.slice;
        const SubresourcePlace place = layouts.PlaceSubresource(layout, index.mip, slice, plane);
        LayoutRectangle rectangle =
            RectangleIn(layout.request, place, box, {.mip = index.mip, .slice = slice, .plane = plane});
        const uint32_t firstDepth = box ? box->front : 0;
        const uint32_t depthSlices = box ? box->back - box->front : place.slices;
        for (uint32_t z = 0; z < depthSlices; ++z) {
            rectangle.slice = slice + firstDepth + z;
            const std::byte* from = rows + size_t{z} * contents.SysMemSlicePitch;
            if (separateStencil)
                WriteDepthStencil(layouts, resource, rectangle, from, contents.SysMemPitch);
            else
                layouts.WriteRows(layout, memory.cpuAddress, rectangle, from, contents.SysMemPitch);
        }
        // The next plane follows the rows just written, not those of the whole mip: 1080 rows at a
        // pitch of 2048 put it 2211840 bytes further on.
        rows += size_t{rectangle.rows} * contents.SysMemPitch;
    }
}

}  // namespace CORE
