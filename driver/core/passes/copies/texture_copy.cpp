/*
 * Copies texels by drawing rectangles with builtin kernels, between subresources or between a
 * subresource and rows in linear memory. Surfaces are mostly given raw formats of the element's
 * size, so that the bits pass unconverted. CopyTexels compares the plane counts of the two sides:
 * equal counts go plane by plane, and unequal ones take depth and stencil apart or put them
 * together. Draw runs one pass over the slices and asks its caller for each slice's binding table.
 * Elements of 12 bytes are cut into strips by CopyTriples.
 */
#include "driver/core/passes/copies/texture_copy.h"

#include "driver/core/passes/slice_surface.h"
#include "driver/core/resources/cpu_access/subresource_copy.h"

namespace CORE {
namespace {

// --- what is drawn -------------------------------------------------------------------------------------------------

struct CopyKernels {
    const BuiltinKernel& byTexel;
    const BuiltinKernel& bySample;  // where the target has more than one in a texel
};
constexpr CopyKernels kCopyKernels{kCopyTexelsKernel, kCopySamplesKernel};
constexpr CopyKernels kJoinKernels{kJoinDepthStencilKernel, kJoinSamplesKernel};

// Blocks that the extent touches count whole. The second plane of a format has half the size.
TexelArea AreaOf(const CopySide& side, uint32_t plane, const CopyExtent& extent) {
    // Blocks of 4 by 4 with x 4 and a width of 5 give left 1 and width 2, as texels 4 to 8 touch
    // blocks 1 and 2. In plane 1 of a two-plane format, x 2 and a width of 6 give left 1 and width
    // 3.
    const FormatInfo& format = side.resource.desc.Format();
    if (format.blockWidth == 1 && format.planeCount == 1) return {side.x, side.y, extent.width, extent.height};
    const uint32_t shrink = format.planeCount > 1 ? plane + 1 : 1;
    const uint32_t blockWidth = format.blockWidth * shrink, blockHeight = format.blockHeight * shrink;
    const uint32_t left = side.x / blockWidth, top = side.y / blockHeight;
    return {left, top, (side.x + extent.width + blockWidth - 1) / blockWidth - left,
            (side.y + extent.height + blockHeight - 1) / blockHeight - top};
}

// As many elements as the source has: there the extent is given.
PassRectangle RectangleOfAreas(const CopySide& to, const CopySide& from, const CopyExtent& extent, uint32_t plane) {
    // From blocks of 4 by 4 into a format without blocks, 16 texels are 4 source elements. The
    // target's own area would be 16 wide, so it takes the size of the source's and keeps only its
    // corner.
    const TexelArea source = AreaOf(from, plane, extent);
    TexelArea target = AreaOf(to, plane, extent);
    target.width = source.width;
    target.height = source.height;
    return RectangleOfTexels(target, source);
}

// Draws a slice at a time, with the binding table surfaces(slice). Its first entry is the target.
template <class Surfaces>
HRESULT Draw(Device& device, const CopySide& to, const PassRectangle& rectangle, uint32_t slices, Surfaces surfaces,
             const CopyKernels& kernels = kCopyKernels) {
    const ResourceDesc& desc = to.resource.desc;
    const bool bySample = desc.sampleCount > 1;
    // The pass has to reach the rectangle's far edges, not just its size, since the rectangle may
    // begin away from the corner.
    InternalPass pass(device, {.kernel = bySample ? kernels.bySample : kernels.byTexel,
                               .width = static_cast<uint32_t>(rectangle.right),
                               .height = static_cast<uint32_t>(rectangle.bottom),
                               .samples = desc.sampleCount,
                               .isPrimary = desc.isPrimary,
                               .closing = ClosingFor(to.resource)});
    pass.SetRectangles({&rectangle, 1});
    for (uint32_t slice = 0; slice < slices; ++slice) {
        auto table = surfaces(slice);
        pass.Draw(table);
    }
    return pass.Finish();
}

// z counts slices within the subresource, and the extent's depth is walked by adding to it.
PassSurface Written(Device& device, const CopySide& to, uint32_t slice, uint32_t plane, TexelFormat format) {
    return SurfaceOf(device, to.resource, {to.subresource, to.z + slice, plane, to.copy}, format, true);
}
PassSurface Read(Device& device, const CopySide& from, uint32_t slice, uint32_t plane, TexelFormat format) {
    return SurfaceOf(device, from.resource, {from.subresource, from.z + slice, plane, from.copy}, format, false);
}

// --- planes ----------------------------------------------------------------------------------------------------------

// Elements of 12 bytes are three texels each, which may be more than a surface holds side by side. They always lie in
// linear memory, so that a surface can begin anywhere.
constexpr uint32_t kTripleBytes = 12;

template <class Source>
HRESULT CopyTriples(Device& device, const CopySide& to, const CopyExtent& extent, uint32_t sourceLeft,
                    uint32_t sourceTop, Source source) {
    constexpr uint32_t kMostColumns = 16383;
    const TexelFormat format = RawTexelsOf(kTripleBytes);
    // Moves the surface's start to the right by texels, three to an element, and narrows it to the
    // strip. Rectangles therefore begin at column 0, while rows are still chosen by the rectangle.
    const auto cut = [&](PassSurface surface, uint32_t left, uint32_t count) {
        surface.offset += uint64_t{left} * format.bytes;
        surface.state.Set<surface::kWidth>(count);
        return surface;
    };
    // A surface that begins anywhere doesn't end with its row.
    const auto row = static_cast<uint32_t>(BoxOf(to.resource.desc, to.subresource).right);
    // With rows of 100 elements, 20 elements put at 90 are cut to 10, which are 30 columns. A
    // target beyond the row gives 0 columns, and the copy succeeds without drawing.
    const uint32_t columns = to.x < row ? std::min(extent.width, row - to.x) * 3 : 0;
    HRESULT hr = S_OK;
    for (uint32_t done = 0, count; done < columns && Succeeded(hr); done += count) {
        // 6000 elements are 18000 columns, drawn as strips of 16383 and 1617. As 16383 is a
        // multiple of 3, no element is split between strips.
        count = std::min(columns - done, kMostColumns);
        const PassRectangle rectangle =
            RectangleOfTexels({0, to.y, count, extent.height}, {0, sourceTop, count, extent.height});
        hr = Draw(device, to, rectangle, extent.depth, [&](uint32_t slice) {
            return std::array{cut(Written(device, to, slice, 0, format), to.x * 3 + done, count),
                              cut(source(slice, format), sourceLeft * 3 + done, count)};
        });
    }
    return hr;
}

HRESULT CopyPlane(Device& device, const CopySide& to, const CopySide& from, const CopyExtent& extent, uint32_t plane) {
    const uint32_t elementBytes = ElementBytesOf(from.resource, plane, from.copy);
    if (elementBytes == kTripleBytes) {
        // Plane 0 is enough here, as elements of 12 bytes have no second plane.
        return CopyTriples(device, to, extent, from.x, from.y,
                           [&](uint32_t slice, TexelFormat format) { return Read(device, from, slice, 0, format); });
    }
    const TexelFormat format = RawTexelsOf(elementBytes);
    const PassRectangle rectangle = RectangleOfAreas(to, from, extent, plane);
    return Draw(device, to, rectangle, extent.depth, [&](uint32_t slice) {
        return std::array{Written(device, to, slice, plane, format), Read(device, from, slice, plane, format)};
    });
}

// --- depth and stencil -----------------------------------------------------------------------------------------------

// Where an element holds both, depth comes first: in its lowest 24 bits, or in its first dword.
bool IsWide(const CopySide& combined) {
    return combined.resource.desc.Format().elementBytes == 8;
}

// Two draws, as the target keeps depth in plane 0 and stencil in plane 1. Both use the area of
// plane 0, since the stencil plane has as many elements as the depth plane. If the depth draw
// fails, stencil isn't drawn.
HRESULT TakeApart(Device& device, const CopySide& to, const CopySide& from, const CopyExtent& extent) {
    const PassRectangle rectangle = RectangleOfAreas(to, from, extent, 0);
    // Depth comes first in both layouts, so the first channel of a raw read delivers it.
    const TexelFormat whole = IsWide(from) ? RawTexelsOf(8) : RawTexelsOf(4);
    const HRESULT hr = Draw(device, to, rectangle, extent.depth, [&](uint32_t slice) {
        return std::array{Written(device, to, slice, 0, RawTexelsOf(4)), Read(device, from, slice, 0, whole)};
    });
    if (Failed(hr)) return hr;
    const TexelFormat stencil =
        IsWide(from) ? TexelFormat{SurfaceFormat::X32_G8X24_UINT, 8} : TexelFormat{SurfaceFormat::X24_G8_UINT, 4};
    return Draw(device, to, rectangle, extent.depth, [&](uint32_t slice) {
        PassSurface source = Read(device, from, slice, 0, stencil);
        // These formats show stencil in green, but the target has a single channel and takes red.
        source.state.Set<surface::kRedFrom>(ChannelSource::Green);
        return std::array{Written(device, to, slice, 1, RawTexelsOf(1)), source};
    });
}

// An element of the target holds both values, so one draw reads both planes and writes them
// together. The table's order is target, depth, stencil.
HRESULT PutTogether(Device& device, const CopySide& to, const CopySide& from, const CopyExtent& extent) {
    const PassRectangle rectangle = RectangleOfAreas(to, from, extent, 0);
    const auto surfaces = [&](uint32_t slice) {
        return std::array{Written(device, to, slice, 0, IsWide(to) ? RawTexelsOf(8) : RawTexelsOf(4)),
                          Read(device, from, slice, 0, RawTexelsOf(4)), Read(device, from, slice, 1, RawTexelsOf(1))};
    };
    return Draw(device, to, rectangle, extent.depth, surfaces, kJoinKernels);
}

}  // namespace

HRESULT CopyTexels(Device& device, const CopySide& to, const CopySide& from, const CopyExtent& extent) {
    // The copy of each side is passed along because the layout is asked for the memory that is
    // really used, which may be a copy of the resource.
    const uint32_t planes = PlaneCountOf(from.resource, from.copy), planesWritten = PlaneCountOf(to.resource, to.copy);
    if (planes < planesWritten) return TakeApart(device, to, from, extent);
    if (planes > planesWritten) return PutTogether(device, to, from, extent);
    HRESULT hr = S_OK;
    // Stops at the first plane that fails.
    for (uint32_t plane = 0; plane < planes && Succeeded(hr); ++plane) hr = CopyPlane(device, to, from, extent, plane);
    return hr;
}

HRESULT CopyRows(Device& device, const CopySide& to, const LinearTexels& rows, const CopyExtent& extent) {
    const TexelArea area = AreaOf(to, 0, extent);
    const auto source = [&](uint32_t slice, TexelFormat format) {
        // Slices follow one another without gaps: with 10 rows at a pitch of 256, slice 2 begins
        // 5120 bytes after the first.
        const uint32_t offset = rows.offset + slice * area.height * rows.pitch;
        return SurfaceOfRows(device, {rows.memory, offset}, rows.pitch, area.width, area.height, format, false);
    };
    const uint32_t elementBytes = ElementBytesOf(to.resource, 0, to.copy);
    // The rows begin with the part itself, so its corner in the source is 0, 0.
    if (elementBytes == kTripleBytes) return CopyTriples(device, to, extent, 0, 0, source);
    const TexelFormat format = RawTexelsOf(elementBytes);
    const PassRectangle rectangle = RectangleOfTexels(area, {0, 0, area.width, area.height});
    return Draw(device, to, rectangle, extent.depth, [&](uint32_t slice) {
        return std::array{Written(device, to, slice, 0, format), source(slice, format)};
    });
}

// Reads only slice 0 and plane 0 and doesn't split elements of 12 bytes; IsInFewRows admits
// nothing that needs more. The target is linear memory and no CopySide, so the pass is set up here
// and not by Draw.
HRESULT CopyIntoRows(Device& device, const LinearTexels& rows, const CopySide& from, const CopyExtent& extent) {
    const TexelFormat format = RawTexelsOf(ElementBytesOf(from.resource, 0, from.copy));
    const TexelArea area = AreaOf(from, 0, extent);
    const PassRectangle rectangle = RectangleOfTexels({0, 0, area.width, area.height}, area);
    PassSurface surfaces[] = {
        SurfaceOfRows(device, {rows.memory, rows.offset}, rows.pitch, area.width, area.height, format, true),
        Read(device, from, 0, 0, format),
    };
    InternalPass pass(device, {.kernel = kCopyTexelsKernel, .width = area.width, .height = area.height});
    pass.SetRectangles({&rectangle, 1});
    pass.Draw(surfaces);
    return pass.Finish();
}

}  // namespace CORE
