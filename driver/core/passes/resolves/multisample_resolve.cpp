#include "driver/core/passes/resolves/multisample_resolve.h"

#include "driver/core/device/entry_points.h"
#include "driver/core/passes/settling.h"
#include "driver/core/passes/slice_surface.h"
#include "driver/core/resources/cpu_access/subresource_copy.h"
#include "driver/core/resources/surfaces/surface_state_template.h"

#include <bit>

namespace CORE {
namespace {

constexpr PassCommands kPlain{{.wm = {.barycentrics = kPerspectivePixel}}};
constexpr PassCommands kCompressed{{.wm = {.barycentrics = kPerspectivePixel}, .pixel = {.singleProgramFlow = false}}};

// With its auxiliary surface, so that what is only cleared need not be written first.
PassSurface SamplesOf(const Device& device, Resource& resource, uint32_t subresource, SurfaceFormat format) {
    PassSurface surface{resource.surfaceState, &resource.AllocationOf(subresource), &resource};
    SetSurfaceFormat(device, surface.state, format);
    surface.state.Set<surface::kFirstSlice>(IndexInMemory(resource, subresource).slice);
    surface.state.Set<surface::kDepth>(1);
    return surface;
}

bool CanResolve(const Resource& to, uint32_t toSubresource, const Resource& from, uint32_t fromSubresource,
                const FormatInfo& format) {
    return toSubresource < to.desc.SubresourceCount() && fromSubresource < from.desc.SubresourceCount() &&
           from.desc.sampleCount > 1 && to.desc.sampleCount == 1 && !to.desc.IsBuffer() &&
           format.elementBytes == to.desc.Format().elementBytes &&
           format.elementBytes == from.desc.Format().elementBytes;
}

}  // namespace

void ResolveSamples(Device& device, Resource& to, uint32_t toSubresource, Resource& from, uint32_t fromSubresource,
                    uint32_t format) {
    const FormatInfo& info = FormatOf(format);
    if (!CanResolve(to, toSubresource, from, fromSubresource, info))
        return ReportError(device, E_INVALIDARG, ErrorSite::RenderTargetView);
    if (Failed(PrepareResourceForUse(device, from)) || Failed(SettleMemory(device, to))) return;

    const TexelFormat texels{SurfaceFormatOf(format, false), info.elementBytes};
    PassSurface surfaces[] = {
        SurfaceOf(device, to, {.subresource = toSubresource}, texels, true),
        SamplesOf(device, from, fromSubresource, texels.format),
    };
    const uint32_t width = surfaces[0].state.Get<surface::kWidth>(), height = surfaces[0].state.Get<surface::kHeight>();
    const bool isCompressed = from.auxRecord != nullptr;
    const auto kernel = static_cast<size_t>(std::bit_width(from.desc.sampleCount) - 2) + (isCompressed ? 4 : 0);
    InternalPass pass(device, {.kernel = kResolveKernels[kernel],
                               .lanes = Simd::k32,
                               .commands = isCompressed ? kCompressed : kPlain,
                               .width = width,
                               .height = height,
                               .isPrimary = to.desc.isPrimary});
    const PassRectangle all = RectangleOfTexels({0, 0, width, height}, {0, 0, width, height});
    pass.SetRectangles({&all, 1});
    pass.Draw(surfaces);
    if (Succeeded(pass.Finish())) NoteWritten(device, to);
}

void DDI_CALL ResourceResolveSubresource(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hDst, UINT dstSub,
                                         D3D10DDI_HRESOURCE hSrc, UINT srcSub, DXGI_FORMAT format) {
    Resource *const to = ResourceFrom(hDst), *const from = ResourceFrom(hSrc);
    if (to && from) ResolveSamples(DeviceFrom(hDevice), *to, dstSub, *from, srcSub, format);
}

}  // namespace CORE
