// Smaller mips from the largest one of a view.
#include "driver/core/device/entry_points.h"
#include "driver/core/passes/settling.h"
#include "driver/core/passes/slice_surface.h"

#include <algorithm>

namespace CORE {
namespace {

struct Reduction {
    Resource& resource;
    uint32_t slice;
    uint32_t mip;  // that is written
    TexelFormat texels;

    PassSurface SurfaceAt(Device& device, uint32_t ofMip, uint32_t depthSlice, bool isWritten) const {
        const uint32_t subresource = slice * resource.desc.mipLevels + ofMip;
        return SurfaceOf(device, resource, {subresource, depthSlice}, texels, isWritten);
    }
};

// Each depth slice is the mean of two above, where there are so many.
HRESULT WriteMip(Device& device, const Reduction& reduction) {
    const ResourceDesc& desc = reduction.resource.desc;
    const uint32_t mip = reduction.mip;
    const auto size = [&](uint32_t texels, uint32_t ofMip) { return std::max(texels >> ofMip, 1u); };
    const auto areaOf = [&](uint32_t ofMip) {
        return TexelArea{0, 0, size(desc.mip0.TexelWidth, ofMip), size(desc.mip0.TexelHeight, ofMip)};
    };
    const uint32_t depth = desc.IsVolume() ? desc.mip0.TexelDepth : 1;
    const bool halvesDepth = size(depth, mip - 1) > 1;

    const PassRectangle rectangle = RectangleOfTexels(areaOf(mip), areaOf(mip - 1));
    InternalPass pass(device, {.kernel = halvesDepth ? kReduceSlicesKernel : kReduceTexelsKernel,
                               .commands = kInterpolatingPass,
                               .width = areaOf(mip).width,
                               .height = areaOf(mip).height,
                               .sampler = &kLinearTexels});
    pass.SetRectangles({&rectangle, 1});
    for (uint32_t z = 0; z < size(depth, mip); ++z) {
        PassSurface surfaces[] = {
            reduction.SurfaceAt(device, mip, z, true),
            reduction.SurfaceAt(device, mip - 1, halvesDepth ? 2 * z : z, false),
            halvesDepth ? reduction.SurfaceAt(device, mip - 1, 2 * z + 1, false) : PassSurface{},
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

    const TexelFormat texels{SurfaceFormatOf(view->format, false), format.elementBytes};
    const uint32_t slices = resource->desc.IsVolume() ? 1 : view->sliceCount;
    for (uint32_t slice = 0; slice < slices; ++slice) {
        const uint32_t ofResource = resource->desc.IsVolume() ? 0 : view->firstSlice + slice;
        for (uint32_t mip = view->firstMip + 1; mip < view->firstMip + view->mipCount; ++mip)
            if (Failed(WriteMip(device, {*resource, ofResource, mip, texels}))) return;
    }
    NoteWritten(device, *resource);
}

}  // namespace CORE
