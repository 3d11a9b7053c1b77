// Copies for DXGI: stretched, turned and converted on the way.
#include "driver/core/cmdbuf/predication_off.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/dxgi/present_steps.h"
#include "driver/core/passes/copies/texture_copy.h"
#include "driver/core/passes/resolves/multisample_resolve.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/surfaces/surface_state_template.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace CORE {
namespace {

// One end of a copy. The area is in texels of the chosen mip and plane. A source's area has to lie
// within its surface, while a target's may reach beyond it at the right and the bottom.
struct BltSide {
    Resource& resource;
    SlicePart part;
    D3D10_DDI_RECT area;
};

// DXGI numbers the second plane of a format like a subresource behind the others.
SlicePart PartOf(const Resource& resource, UINT index) {
    // With 3 mips and 2 layers there are 6 subresources, so index 8 means subresource 2 of plane
    // 1.
    const uint32_t count = resource.desc.SubresourceCount();
    return {.subresource = index % count, .plane = index / count};
}

// Refuses buffers, formats whose blocks are wider than a texel, and planes that the format doesn't
// have. The remainder in PartOf keeps the subresource in range for every index, so only the plane
// can be too large.
bool HasPicture(const Resource& resource, UINT index) {
    const FormatInfo& format = resource.desc.Format();
    return !resource.desc.IsBuffer() && format.blockWidth == 1 && PartOf(resource, index).plane < format.planeCount;
}

// The mips of a layer follow each other, so the remainder gives the level. Sizes halve with each
// level but stay at least 1, and a second plane has half of that, rounded up: a width of 15 is 7
// at mip 1, and (7 + 1) / 2 = 4 in plane 1 there.
D3D10_DDI_RECT WholeOf(const Resource& resource, const SlicePart& part) {
    const uint32_t mip = part.subresource % resource.desc.mipLevels;
    const auto size = [&](uint32_t texels) {
        return static_cast<INT>((std::max(texels >> mip, 1u) + part.plane) / (part.plane + 1));
    };
    return {0, 0, size(resource.desc.mip0.TexelWidth), size(resource.desc.mip0.TexelHeight)};
}

bool operator==(const D3D10_DDI_RECT& one, const D3D10_DDI_RECT& other) {
    // The record is four integers without padding, so equal bytes mean equal edges.
    return std::memcmp(&one, &other, sizeof one) == 0;
}

// Asked of sources only. A target that is too large is cut in RectangleFor instead.
bool IsWithin(const BltSide& side) {
    const D3D10_DDI_RECT whole = WholeOf(side.resource, side.part);
    const auto& [left, top, right, bottom] = side.area;
    return left >= 0 && top >= 0 && right <= whole.right && bottom <= whole.bottom;
}

// --- what the pixels mean --------------------------------------------------------------------------------------------

struct SrgbFormat {
    // The last one is for surfaces that are written. It differs from the second only for B8G8R8X8,
    // which is written as B8G8R8A8.
    SurfaceFormat plain, srgb, srgbTarget;
};
constexpr SrgbFormat kSrgbFormats[] = {
    {SurfaceFormat::R8G8B8A8_UNORM, SurfaceFormat::R8G8B8A8_SRGB, SurfaceFormat::R8G8B8A8_SRGB},
    {SurfaceFormat::B8G8R8A8_UNORM, SurfaceFormat::B8G8R8A8_SRGB, SurfaceFormat::B8G8R8A8_SRGB},
    {SurfaceFormat::B8G8R8X8_UNORM, SurfaceFormat::B8G8R8X8_SRGB, SurfaceFormat::B8G8R8A8_SRGB},
};

// Displays take 8-bit channels as sRGB, whatever their format says, and floats as linear. So only a copy between the
// two converts.
void MatchFormats(const Device& device, PassSurface& to, PassSurface& from) {
    const auto isLinear = [](const PassSurface& surface) {
        return surface.state.Format() == SurfaceFormat::R16G16B16A16_FLOAT;
    };
    const auto isSrgb = [](const PassSurface& surface) {
        return std::ranges::count(kSrgbFormats, surface.state.Format(), &SrgbFormat::srgb) != 0;
    };
    const bool converts = isLinear(to) != isLinear(from);
    // Two surfaces of the same kind need no change, as their values already mean the same.
    if (!converts && isSrgb(to) == isSrgb(from)) return;
    // From float to R8G8B8A8_UNORM, the target is seen as sRGB, so the GPU encodes while it
    // writes. From R8G8B8A8_SRGB to R8G8B8A8_UNORM, both are seen as UNORM and the values pass
    // unchanged. Formats that aren't in the table keep their own.
    for (PassSurface* const surface : {&to, &from}) {
        const SurfaceFormat own = surface->state.Format();
        for (const auto& [plain, srgb, srgbTarget] : kSrgbFormats)
            if (own == plain || own == srgb)
                SetSurfaceFormat(device, surface->state, !converts ? plain : surface->isWritten ? srgbTarget : srgb);
    }
}

// Texture coordinates at the right bottom, the left bottom and the left top of the target's area.
using Point = std::array<float, 2>;
// A rotation only deals the source's corners out anew. For ROTATE90 and a source from (0, 0) to
// (4, 2), the target's right bottom gets (0, 2), its left bottom (0, 0) and its left top (4, 0),
// so the source's right edge becomes the target's top. Values without a case of their own count as
// no rotation.
std::array<Point, 3> CoordinatesOf(const D3D10_DDI_RECT& area, DXGI_DDI_MODE_ROTATION rotation) {
    const auto at = [](INT x, INT y) { return Point{static_cast<float>(x), static_cast<float>(y)}; };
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

// The area may reach beyond the target's surface, and farther than the GPU can draw.
PassRectangle RectangleFor(const BltSide& to, const D3D10_DDI_RECT& source, DXGI_DDI_MODE_ROTATION rotation) {
    const D3D10_DDI_RECT whole = WholeOf(to.resource, to.part);
    const auto& [left, top, right, bottom] = to.area;
    // What is cut off the target has to be cut off the source in proportion, or the picture would
    // shrink into the visible part. An area from 0 to 200 on a surface 100 wide is drawn to 100,
    // and across is 0.5. Neither division is by zero, because Blt returns early for empty targets.
    const INT drawnRight = std::min(right, whole.right), drawnBottom = std::min(bottom, whole.bottom);
    const auto share = [](INT part, INT all) { return static_cast<float>(part) / static_cast<float>(all); };
    const float across = share(drawnRight - left, right - left), down = share(drawnBottom - top, bottom - top);

    const auto [rightBottom, leftBottom, leftTop] = CoordinatesOf(source, rotation);
    // Goes from the left top along the target's two edges, x and y being shares of the uncut area.
    // As the edges come from the rotated corners, this holds for every rotation: in the example
    // for ROTATE90, (1, 1) gives (4, 0) + (0, 2) + (-4, 0) = (0, 2), the target's right bottom.
    const auto at = [&](float x, float y) {
        PassRectangle::Attribute point{};
        for (size_t i = 0; i < leftTop.size(); ++i)
            point[i] = FloatBits(leftTop[i] + (rightBottom[i] - leftBottom[i]) * x + (leftBottom[i] - leftTop[i]) * y);
        return point;
    };
    return {static_cast<float>(left),
            static_cast<float>(top),
            static_cast<float>(drawnRight),
            static_cast<float>(drawnBottom),
            at(across, down),
            at(0, down),
            at(0, 0)};
}

// Whether the target gets each sample, and not their mean.
bool KeepsSamples(const BltSide& to, const BltSide& from, UINT flags, DXGI_DDI_MODE_ROTATION rotation) {
    // Samples can be copied one to one only if nothing about the picture changes: same count and
    // format, no conversion, stretching or turning, and both areas whole.
    const ResourceDesc &target = to.resource.desc, &source = from.resource.desc;
    return source.sampleCount > 1 && source.sampleCount == target.sampleCount && source.format == target.format &&
           !(flags & (kBltConvert | kBltStretch)) && rotation == DXGI_DDI_MODE_ROTATION_IDENTITY &&
           to.area == from.area && to.area == WholeOf(to.resource, to.part) &&
           from.area == WholeOf(from.resource, from.part);
}

HRESULT DrawBlt(Device& device, const BltSide& to, const BltSide& from, UINT flags, DXGI_DDI_MODE_ROTATION rotation) {
    const bool isFiltered = flags & kBltStretch;
    const uint32_t samples = from.resource.desc.sampleCount;
    const BuiltinKernel* kernel = &kReduceTexelsKernel;
    SlicePart source = from.part;
    // Multisampled surfaces can't be filtered, so a stretched copy resolves the source first and
    // then reads the part that holds the result. Without stretching, the kernel resolves while it
    // draws.
    if (samples > 1 && isFiltered) {
        if (const HRESULT hr = ResolveToShow(device, from.resource, from.part.subresource); Failed(hr)) return hr;
        source = ShownPart(from.resource, from.part.subresource);
    } else if (samples > 1) {
        kernel = &ResolveKernelFor(from.resource);
    }

    // The target comes first and the source second. The source's picture can be described only
    // now, since the resolve may have chosen another part.
    PassSurface surfaces[] = {PictureOf(device, to.resource, to.part, true), PictureOf(device, from.resource, source)};
    MatchFormats(device, surfaces[0], surfaces[1]);
    InternalPass pass(device, {.kernel = *kernel,
                               .width = surfaces[0].state.Get<surface::kWidth>(),
                               .height = surfaces[0].state.Get<surface::kHeight>(),
                               .samples = to.resource.desc.sampleCount,
                               .isPrimary = to.resource.desc.isPrimary,
                               .sampler = isFiltered ? &kLinearTexels : &kNearestTexel});
    const PassRectangle rectangle = RectangleFor(to, from.area, rotation);
    pass.SetRectangles({&rectangle, 1});
    pass.Draw(surfaces);
    return pass.Finish();
}

// The application's predicate must not suppress the copy, so predication stays off until the end.
// Both resources are settled before either way touches their texels.
HRESULT RunBlt(Device& device, const BltSide& to, const BltSide& from, UINT flags, DXGI_DDI_MODE_ROTATION rotation) {
    const ScopedPredicationOff predicationOff(device);
    if (const HRESULT hr = SettleMemory(device, from.resource); Failed(hr)) return hr;
    if (const HRESULT hr = SettleMemory(device, to.resource); Failed(hr)) return hr;
    // Used only when KeepsSamples holds. Both areas then start at (0, 0), so right and bottom are
    // the width and the height.
    const CopyExtent all{static_cast<uint32_t>(to.area.right), static_cast<uint32_t>(to.area.bottom), 1};
    return KeepsSamples(to, from, flags, rotation)
               ? CopyTexels(device, {to.resource, to.part.subresource}, {from.resource, from.part.subresource}, all)
               : DrawBlt(device, to, from, flags, rotation);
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
    if (!HasPicture(*to, record.DstSubresource) || !HasPicture(*from, record.SrcSubresource)) return E_INVALIDARG;
    // A plain cast would make large values negative. 4294967295 becomes INT_MAX here, and
    // RectangleFor cuts it to the surface.
    const auto edge = [](UINT texel) { return static_cast<INT>(std::min<UINT>(texel, INT_MAX)); };
    const D3D10_DDI_RECT area{edge(record.DstLeft), edge(record.DstTop), edge(record.DstRight), edge(record.DstBottom)};
    const BltSide target{*to, PartOf(*to, record.DstSubresource), area};
    const SlicePart part = PartOf(*from, record.SrcSubresource);
    const BltSide source{*from, part, sourceArea ? *sourceArea : WholeOf(*from, part)};
    if (!IsWithin(source)) return E_INVALIDARG;
    const D3D10_DDI_RECT whole = WholeOf(*to, target.part);
    // Nothing of the target is visible, which counts as success. RectangleFor relies on this check
    // for its divisions.
    if (area.left >= std::min(area.right, whole.right) || area.top >= std::min(area.bottom, whole.bottom)) return S_OK;

    if (const HRESULT hr = RunBlt(device, target, source, record.Flags, record.Rotate); Failed(hr)) return hr;
    if (!(record.Flags & kBltPresent)) return S_OK;
    // The copy is already recorded, so a failure to submit is reported to the device and not
    // returned.
    if (const HRESULT hr = SubmitForPresent(device, ShownBy::Copy); Failed(hr))
        ReportError(device, hr, ErrorSite::Present);
    return S_OK;
}

}  // namespace

HRESULT DDI_CALL Blt(DXGI_DDI_ARG_BLT* arguments) {
    return arguments ? Blt(*arguments, nullptr) : S_OK;
}

// Differs from Blt only in that the caller chooses the source's rectangle; Blt takes the whole
// slice.
HRESULT DDI_CALL Blt1(DXGI_DDI_ARG_BLT1* arguments) {
    if (!arguments) return S_OK;
    const D3D10_DDI_RECT area{static_cast<INT>(arguments->SrcLeft), static_cast<INT>(arguments->SrcTop),
                              static_cast<INT>(arguments->SrcRight), static_cast<INT>(arguments->SrcBottom)};
    return Blt(*arguments, &area);
}

}  // namespace CORE
