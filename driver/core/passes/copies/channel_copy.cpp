/*
 * Converts between textures with interleaved channels and textures that keep three channels in
 * three slices. One way is a draw that writes up to three slices at once, where one element of the
 * target takes several neighbouring texels of a row. The other way copies the slices one after
 * another into a single tall texture.
 */
#include "driver/core/passes/copies/channel_copy.h"

#include "driver/core/passes/slice_surface.h"
#include "driver/core/resources/cpu_access/subresource_copy.h"
#include "driver/core/resources/surfaces/channel_layout.h"

namespace CORE {
namespace {

constexpr uint32_t kChannels = 3;
constexpr uint32_t kLastThread = ByFamily(15u, 6u);  // of those that may run this kernel at once

// The elements of a row that the copy fills, and its first texel there.
struct Elements {
    uint32_t first, end, texel;
};
// With 4 neighbours, to.x 2 and a width of 9, first is 1 and end is 2: only element 1 is filled
// whole, from the source texel at from.x + 2. If the copy reaches the end of both rows, the end is
// 3, and the last element is written though only part of it has texels.
Elements ElementsOf(const CopySide& to, const CopySide& from, uint32_t width, uint32_t neighbours) {
    const uint32_t first = (to.x + neighbours - 1) / neighbours, end = to.x + width;
    const uint32_t all = to.resource.desc.mip0.TexelWidth;
    const auto rowEnd = static_cast<uint32_t>(BoxOf(from.resource.desc, from.subresource).right);
    const bool endsRow = from.x + width == rowEnd && (end + neighbours - 1) / neighbours == all;
    return {first, endsRow ? all : std::min(end / neighbours, all), from.x + first * neighbours - to.x};
}

}  // namespace

HRESULT TakeChannelsApart(Device& device, const CopySide& to, const CopySide& from, const CopyExtent& extent) {
    const uint32_t neighbours = NeighboursIn(to.resource);
    const auto [first, end, texel] = ElementsOf(to, from, extent.width, neighbours);
    if (first >= end) return S_OK;

    const TexelFormat format = RawTexelsOf(4);
    const uint32_t slice = to.subresource / to.resource.desc.mipLevels, slices = to.resource.desc.arraySize;
    const auto sliceOf = [&](uint32_t channel) {
        const uint32_t wanted = slice + (IsBlueFirst(to.resource.desc.format) ? kChannels - 1 - channel : channel);
        // An empty surface keeps the table at four entries when the target has fewer slices left.
        if (wanted >= slices) return PassSurface{};
        return SurfaceOf(device, to.resource, {.subresource = wanted * to.resource.desc.mipLevels}, format, true);
    };
    PassSurface surfaces[] = {
        SurfaceOf(device, from.resource, {from.subresource, from.z, 0, from.copy}, format, false),
        sliceOf(0),
        sliceOf(1),
        sliceOf(2),
    };
    const ConstantRegister constants = {neighbours};
    const PassRectangle rectangle = RectangleOfTexels({first, to.y, end - first, extent.height},
                                                      {texel, from.y, (end - first) * neighbours, extent.height});
    InternalPass pass(device, {.kernel = kSeparateChannelsKernel,
                               .lastThread = kLastThread,
                               .width = end,
                               .height = to.y + extent.height,
                               .constants = {&constants, 1}});
    pass.SetRectangles({&rectangle, 1});
    pass.Draw(surfaces);
    return pass.Finish();
}

// Subresource slice * mipLevels is the top mip of a slice. With 100 rows, the slices land at rows
// 0, 100 and 200.
HRESULT StackChannels(Device& device, Resource& to, Resource& from) {
    const CopyExtent extent = ExtentOf(BoxOf(from.desc, 0));
    HRESULT hr = S_OK;
    for (uint32_t slice = 0; slice < kChannels && Succeeded(hr); ++slice)
        hr = CopyTexels(device, {.resource = to, .y = slice * extent.height}, {from, slice * from.desc.mipLevels},
                        extent);
    return hr;
}

}  // namespace CORE
