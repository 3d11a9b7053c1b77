/*
 * Averages the samples of a multisampled texture by drawing one rectangle over the target with a
 * built-in kernel. Both the DDI's resolve to another resource and the resolve of a texture to its
 * own resolve surface prepare the memory, describe a target surface and end in DrawResolve. The
 * former first tries ForwardClear, which marks the target's blocks as cleared so that those need
 * no writing. If that gives no surface, the target's memory is settled and the whole subresource
 * is drawn.
 */
#include "driver/core/passes/resolves/multisample_resolve.h"

#include "driver/core/device/entry_points.h"
#include "driver/core/passes/clears/target_fast_clear.h"
#include "driver/core/passes/settling.h"
#include "driver/core/passes/slice_surface.h"
#include "driver/core/resources/cpu_access/subresource_copy.h"
#include "driver/core/resources/surfaces/surface_allocation.h"
#include "driver/core/resources/surfaces/surface_state_template.h"

#include <bit>

namespace CORE {
namespace {

// All element sizes have to be equal because source and target are both described in the one
// format: with 8-byte elements seen as 4-byte texels, SurfaceOf would make the surface twice as
// wide.
bool CanResolve(const Resource& to, uint32_t toSubresource, const Resource& from, uint32_t fromSubresource,
                const FormatInfo& format) {
    return toSubresource < to.desc.SubresourceCount() && fromSubresource < from.desc.SubresourceCount() &&
           from.desc.sampleCount > 1 && to.desc.sampleCount == 1 && !to.desc.IsBuffer() &&
           format.elementBytes == to.desc.Format().elementBytes &&
           format.elementBytes == from.desc.Format().elementBytes;
}

// The target has the size of the source, where what is only cleared need not be written first.
HRESULT DrawResolve(Device& device, const PassSurface& target, Resource& from, uint32_t subresource,
                    const TexelFormat& texels, bool isPrimary, bool ontoClear = false) {
    PassSurface surfaces[] = {target, SurfaceOf(device, from, {subresource}, texels, false)};
    if (const HRESULT hr = SettleForSurface(device, from, surfaces[1].state); Failed(hr)) return hr;
    // The state may name a mip beside the size of mip 0: 1024 by 2 at level 2 gives 256 by 1,
    // where the shift alone would make the height 0.
    const uint32_t mip = target.state.Get<surface::kLevel>();
    const uint32_t width = std::max(target.state.Get<surface::kWidth>() >> mip, 1u);
    const uint32_t height = std::max(target.state.Get<surface::kHeight>() >> mip, 1u);
    InternalPass pass(device, {.kernel = ResolveKernelFor(from, ontoClear),
                               .lanes = Simd::k32,
                               .width = width,
                               .height = height,
                               .isPrimary = isPrimary});
    const PassRectangle all = RectangleOfTexels({0, 0, width, height}, {0, 0, width, height});
    pass.SetRectangles({&all, 1});
    pass.Draw(surfaces);
    return pass.Finish();
}

// Whether the next two passes, of which the first clears the target's blocks, are sure to be in one batch. Else the
// second could be refused alone.
bool FitIntoBatch(Device& device, const Resource& to, const Texel& texel) {
    // Blocks cleared to another texel would take a pass of their own to settle, for which the room
    // for two doesn't provide.
    const bool hasOthers = to.HasClearedBlocks() && to.auxRecord->blocks->clear.texel != texel;  // to settle first
    return !hasOthers && Succeeded(MakeRoomForPasses(device, 2)) &&
           device.commands.memoryLeft >= static_cast<int64_t>(to.main.surfaceSize);
}

// Blocks that are only cleared in the source can be so in the target, too. That pays where samplers read them as they
// are: others would have them written after all, by one more pass. Gives the target, cleared already.
std::optional<PassSurface> ForwardClear(Device& device, Resource& to, uint32_t subresource, const Resource& from,
                                        uint32_t format) {
    // An empty result is no error: ResolveSamples then settles the target and draws all of its
    // subresource.
    if (!from.HasClearedBlocks() || !CanClearBlocks(device, to)) return {};
    const Texel& texel = from.auxRecord->blocks->clear.texel;
    // ValueOf finds the value that stands for the source's texel in the resolve's format. If there
    // is none, the clear can't be passed on.
    const std::optional<ClearValue> value = ValueOf(format, texel);
    if (!value || !CanSampleBlocks(device, to, *value) || !FitIntoBatch(device, to, texel)) return {};

    const SubresourceIndex index = IndexInMemory(to, subresource);
    View view;
    view.format = format;
    view.firstMip = index.mip;
    view.firstSlice = index.slice;
    const std::optional<HRESULT> hr = ClearBlocks(device, view, to, texel);
    if (!hr || Failed(*hr)) return {};
    return SlicesOf(device, view, to);
}

}  // namespace

const BuiltinKernel& ResolveKernelFor(const Resource& from, bool ontoClear) {
    enum { kPlain, kCompressed, kOntoClear };
    const size_t way = ontoClear ? kOntoClear : from.auxRecord ? kCompressed : kPlain;
    // Four kernels for each way, for 2, 4, 8 and 16 samples: 4 samples with an auxiliary surface
    // give 4 * 1 + 3 - 2 = 5. One sample would fall outside its group, so callers have to pass a
    // multisampled texture.
    return kResolveKernels[4 * way + std::bit_width(from.desc.sampleCount) - 2];
}

void ResolveSamples(Device& device, Resource& to, uint32_t toSubresource, Resource& from, uint32_t fromSubresource,
                    uint32_t format) {
    const FormatInfo& info = FormatOf(format);
    if (!CanResolve(to, toSubresource, from, fromSubresource, info))
        return LogError(device, E_INVALIDARG, ErrorSite::RenderTargetView);
    if (Failed(PrepareResourceForUse(device, from)) || Failed(PrepareResourceForUse(device, to))) return;

    const TexelFormat texels{SurfaceFormatOf(format, false), info.elementBytes};
    std::optional<PassSurface> target = ForwardClear(device, to, toSubresource, from, format);
    const bool ontoClear = target.has_value();
    if (!ontoClear) {
        // A target with one sample is described without its auxiliary surface, so blocks that are
        // compressed or cleared have to be written out before the draw.
        if (Failed(SettleMemory(device, to))) return;
        target = SurfaceOf(device, to, {.subresource = toSubresource}, texels, true);
    }
    DrawResolve(device, *target, from, fromSubresource, texels, to.desc.isPrimary, ontoClear);
}

HRESULT ResolveToShow(Device& device, Resource& resource, uint32_t subresource) {
    if (const HRESULT hr = PrepareResourceForUse(device, resource); Failed(hr)) return hr;
    if (const HRESULT hr = AllocateResolveSurface(device, resource); Failed(hr)) {
        ReportError(device, hr, ErrorSite::Memory);
        return hr;
    }
    const ResourceDesc& desc = resource.desc;
    const TexelFormat texels{SurfaceFormatOf(desc.format, desc.IsDepthStencil()), desc.Format().elementBytes};
    // The target is slice 0 of mip 0 of the resolve surface, whichever subresource is read. The
    // surface must exist by now, as SurfaceOf takes the layout from it.
    const PassSurface target = SurfaceOf(device, resource, {.copy = resource.resolveSurface.get()}, texels, true);
    return DrawResolve(device, target, resource, subresource, texels, desc.isPrimary);
}

void DDI_CALL ResourceResolveSubresource(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hDst, UINT dstSub,
                                         D3D10DDI_HRESOURCE hSrc, UINT srcSub, DXGI_FORMAT format) {
    Resource *const to = ResourceFrom(hDst), *const from = ResourceFrom(hSrc);
    if (to && from) ResolveSamples(DeviceFrom(hDevice), *to, dstSub, *from, srcSub, format);
}

}  // namespace CORE
