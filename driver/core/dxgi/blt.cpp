// Copies for DXGI: stretched, turned and converted on the way.
#include "driver/core/device/entry_points.h"
#include "driver/core/dxgi/present_steps.h"
#include "driver/core/passes/settling.h"
#include "driver/core/passes/slice_surface.h"
#include "driver/core/queries/predication.h"

#include <array>
#include <bit>

namespace CORE {
namespace {

struct BltSide {
    Resource& resource;
    uint32_t subresource;
    D3D10_DDI_RECT area;
};

// The subresource seen in its resource's own format, so that the GPU converts.
PassSurface SurfaceFor(Device& device, const BltSide& side, bool isWritten) {
    const FormatInfo& format = side.resource.desc.Format();
    const TexelFormat texels{SurfaceFormatOf(side.resource.desc.format, false), format.elementBytes};
    return SurfaceOf(device, side.resource, {.subresource = side.subresource}, texels, isWritten);
}

// Texture coordinates at the right bottom, the left bottom and the left top of what is drawn.
std::array<PassRectangle::Attribute, 3> CoordinatesOf(const D3D10_DDI_RECT& area, DXGI_DDI_MODE_ROTATION rotation) {
    const auto at = [](INT x, INT y) {
        return PassRectangle::Attribute{FloatBits(static_cast<float>(x)), FloatBits(static_cast<float>(y))};
    };
    const auto leftTop = at(area.left, area.top), rightTop = at(area.right, area.top);
    const auto leftBottom = at(area.left, area.bottom), rightBottom = at(area.right, area.bottom);
    switch (rotation) {
        case DXGI_DDI_MODE_ROTATION_ROTATE90:
            return {leftBottom, leftTop, rightTop};
        case DXGI_DDI_MODE_ROTATION_ROTATE180:
            return {leftTop, rightTop, rightBottom};
        case DXGI_DDI_MODE_ROTATION_ROTATE270:
            return {rightTop, rightBottom, leftBottom};
        default:
            return {rightBottom, leftBottom, leftTop};
    }
}

// Multisampled sources give the mean of their samples.
const BuiltinKernel& KernelFor(uint32_t samples) {
    return samples > 1 ? kResolveKernels[std::bit_width(samples) - 2] : kReduceTexelsKernel;
}

constexpr PassCommands kSampling{{.wm = {.barycentrics = kPerspectivePixel}}};
constexpr SamplerRecord SamplerWith(TexelFilter filter) {
    return {.magnify = filter, .minify = filter, .address = {2, 2, 2}, .roundAddress = {}};
}
constexpr SamplerRecord kNearest = SamplerWith(TexelFilter::Point), kLinear = SamplerWith(TexelFilter::Linear);

HRESULT DrawBlt(Device& device, const BltSide& to, const BltSide& from, UINT flags, DXGI_DDI_MODE_ROTATION rotation) {
    const ScopedPredicationOff predicationOff(device);
    if (const HRESULT hr = SettleMemory(device, from.resource); Failed(hr)) return hr;
    if (const HRESULT hr = SettleMemory(device, to.resource); Failed(hr)) return hr;

    PassSurface surfaces[] = {SurfaceFor(device, to, true), SurfaceFor(device, from, false)};
    InternalPass pass(device, {.kernel = KernelFor(from.resource.desc.sampleCount),
                               .commands = kSampling,
                               .width = surfaces[0].state.Get<surface::kWidth>(),
                               .height = surfaces[0].state.Get<surface::kHeight>(),
                               .samples = to.resource.desc.sampleCount,
                               .isPrimary = to.resource.desc.isPrimary,
                               .sampler = flags & kBltStretch ? &kLinear : &kNearest});
    const auto [rightBottom, leftBottom, leftTop] = CoordinatesOf(from.area, rotation);
    const PassRectangle rectangle{static_cast<float>(to.area.left),
                                  static_cast<float>(to.area.top),
                                  static_cast<float>(to.area.right),
                                  static_cast<float>(to.area.bottom),
                                  rightBottom,
                                  leftBottom,
                                  leftTop};
    pass.SetRectangles({&rectangle, 1});
    pass.Draw(surfaces);
    const HRESULT hr = pass.Finish();
    if (Succeeded(hr)) NoteWritten(device, to.resource);
    return hr;
}

D3D10_DDI_RECT WholeOf(const Resource& resource, uint32_t subresource) {
    const uint32_t mip = subresource % resource.desc.mipLevels;
    const auto size = [&](uint32_t texels) { return static_cast<INT>(std::max(texels >> mip, 1u)); };
    return {0, 0, size(resource.desc.mip0.TexelWidth), size(resource.desc.mip0.TexelHeight)};
}

bool IsWithin(const BltSide& side) {
    if (side.resource.desc.IsBuffer() || side.subresource >= side.resource.desc.SubresourceCount()) return false;
    const D3D10_DDI_RECT whole = WholeOf(side.resource, side.subresource);
    const auto& [left, top, right, bottom] = side.area;
    return left >= 0 && top >= 0 && right <= whole.right && bottom <= whole.bottom;
}

// Both records have the same fields, but for the source's rectangle.
template <class Record>
HRESULT Blt(const Record& record, const D3D10_DDI_RECT* sourceArea) {
    Device& device = DeviceFrom(record.hDevice);
    Resource *const to = ResourceFrom(record.hDstResource), *const from = ResourceFrom(record.hSrcResource);
    if (!to || !from) {
        ReportError(device, E_INVALIDARG, ErrorSite::Blt);
        return E_INVALIDARG;
    }
    const D3D10_DDI_RECT area{static_cast<INT>(record.DstLeft), static_cast<INT>(record.DstTop),
                              static_cast<INT>(record.DstRight), static_cast<INT>(record.DstBottom)};
    const BltSide target{*to, record.DstSubresource, area};
    const BltSide source{*from, record.SrcSubresource,
                         sourceArea ? *sourceArea : WholeOf(*from, record.SrcSubresource)};
    if (!IsWithin(target) || !IsWithin(source)) return E_INVALIDARG;
    if (area.left >= area.right || area.top >= area.bottom) return S_OK;

    if (const HRESULT hr = DrawBlt(device, target, source, record.Flags, record.Rotate); Failed(hr)) return hr;
    if (!(record.Flags & kBltPresent)) return S_OK;
    if (const HRESULT hr = SubmitForPresent(device); Failed(hr)) ReportError(device, hr, ErrorSite::Present);
    return S_OK;
}

}  // namespace

HRESULT DDI_CALL Blt(DXGI_DDI_ARG_BLT* arguments) {
    return arguments ? Blt(*arguments, nullptr) : S_OK;
}

HRESULT DDI_CALL Blt1(DXGI_DDI_ARG_BLT1* arguments) {
    if (!arguments) return S_OK;
    const D3D10_DDI_RECT area{static_cast<INT>(arguments->SrcLeft), static_cast<INT>(arguments->SrcTop),
                              static_cast<INT>(arguments->SrcRight), static_cast<INT>(arguments->SrcBottom)};
    return Blt(*arguments, &area);
}

}  // namespace CORE
