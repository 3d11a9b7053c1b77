// Smaller mips from the largest one of a view.
#include "driver/core/device/entry_points.h"
#include "driver/core/passes/settling.h"
#include "driver/core/passes/slice_surface.h"

#include <algorithm>

namespace CORE {
namespace {

// What one step down the mip chain needs. Mips count from the resource's largest, not from the
// view's first; slices of an array count from the view's first.
struct Reduction {
    Resource& resource;
    const View& view;
    uint32_t mip;  // that is written
    TexelFormat texels;

    // Halves once per mip, rounding down but never below 1: 5 texels become 2, then 1, and stay 1.
    uint32_t SizeOf(uint32_t texels0, uint32_t ofMip) const { return std::max(texels0 >> ofMip, 1u); }
    TexelArea AreaOf(uint32_t ofMip) const {
        const D3D10DDI_MIPINFO& mip0 = resource.desc.mip0;
        return {0, 0, SizeOf(mip0.TexelWidth, ofMip), SizeOf(mip0.TexelHeight, ofMip)};
    }
    // Of a volume, or of the view's part of an array.
    uint32_t SliceCount(uint32_t ofMip) const {
        return resource.desc.IsVolume() ? SizeOf(resource.desc.mip0.TexelDepth, ofMip) : view.sliceCount;
    }
    PassSurface SurfaceOfSlice(Device& device, uint32_t ofMip, uint32_t slice, bool isWritten) const {
        // A volume's slice is named within its mip, an array's by subresource: with 10 mips,
        // firstSlice 2 and slice 1, mip 3 is (2 + 1) * 10 + 3 = 33.
        const SlicePart part = resource.desc.IsVolume()
                                   ? SlicePart{ofMip, slice}
                                   : SlicePart{(view.firstSlice + slice) * resource.desc.mipLevels + ofMip};
        return SurfaceOf(device, resource, part, texels, isWritten);
    }
};

// Each slice of a volume is the mean of two above, where there are so many.
HRESULT WriteMip(Device& device, const Reduction& reduction) {
    const uint32_t mip = reduction.mip;
    const TexelArea area = reduction.AreaOf(mip);
    // The mip above exists, as GenMips starts one past the view's first. Once it is a single slice
    // deep, only width and height still shrink.
    const bool halvesDepth = reduction.resource.desc.IsVolume() && reduction.SliceCount(mip - 1) > 1;
    // From 8 texels to 4, the pixel centre 0.5 lands on 1.0, the border of two texels, which the
    // linear filter weighs alike.
    const PassRectangle rectangle = RectangleOfTexels(area, reduction.AreaOf(mip - 1));
    InternalPass pass(device, {.kernel = halvesDepth ? kReduceSlicesKernel : kReduceTexelsKernel,
                               .width = area.width,
                               .height = area.height,
                               .sampler = &kLinearTexels});
    pass.SetRectangles({&rectangle, 1});
    // Reads stay inside the mip above: 4 slices give 2, from 0 and 1, then 2 and 3.
    for (uint32_t slice = 0; slice < reduction.SliceCount(mip); ++slice) {
        PassSurface surfaces[] = {
            reduction.SurfaceOfSlice(device, mip, slice, true),
            reduction.SurfaceOfSlice(device, mip - 1, halvesDepth ? 2 * slice : slice, false),
            halvesDepth ? reduction.SurfaceOfSlice(device, mip - 1, 2 * slice + 1, false) : PassSurface{},
        };
        pass.Draw(surfaces);
    }
    return pass.Finish();
}

}  // namespace

void DDI_CALL GenMips(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADERRESOURCEVIEW hSRV) {
    auto* const view = ViewFrom<ShaderResourceView>(hSRV);
    if (!view) return;
    Device& device = DeviceFrom(hDevice);
    Resource* const resource = RefreshView(device, *view);
    const FormatInfo& format = FormatOf(view->format);
    if (!resource || resource->desc.IsBuffer() || format.IsBlockCompressed()) return;
    if (resource->tiles && !resource->tiles->pool) return;  // nothing is mapped
    if (Failed(SettleMemory(device, *resource))) return;

    // The view's format, not the resource's, decides how texels are read and written.
    const TexelFormat texels{SurfaceFormatOf(view->format, false), format.elementBytes};
    HRESULT hr = S_OK;
    // Goes from large to small, since each mip is the source of the next; a failure therefore ends
    // the chain. With firstMip 2 and mipCount 3, mips 3 and 4 are written and 2 is only read.
    for (uint32_t mip = view->firstMip + 1; mip < view->firstMip + view->mipCount && Succeeded(hr); ++mip)
        hr = WriteMip(device, {*resource, *view, mip, texels});
}

}  // namespace CORE
