/*
 * Fills a new view with the part of a resource that it shows and builds the matching surface
 * state. ShowResource compares dimensions, then sends buffers to ShowBuffer, which makes a state
 * afresh, and textures to ShowTexture, which copies the resource's state and narrows it to the
 * view's type, format, mips and slices. ShowMemory comes last and adds what depends on the memory.
 * Afterwards UseAlias may give a target wider elements, and WithoutAlias returns the plain state
 * as a copy.
 */
#include "driver/core/resources/views/view_surfaces.h"

#include "driver/adapter/adapter.h"
#include "driver/core/device/device.h"
#include "driver/core/resources/surfaces/surface_state_template.h"

#include <algorithm>

namespace CORE {
namespace {

// Raw and structured buffers are addressed by bytes: their elements have no format.
HRESULT ShowBuffer(const Device& device, const Resource& resource, const ViewRange& range, View& view) {
    constexpr uint32_t kRawElementBytes = 4;
    const FormatInfo& format = FormatOf(view.format);
    const bool isRaw = range.bufferFlags & D3D11_DDI_BUFFER_UAV_FLAG_RAW;
    const bool isTyped = !isRaw && format.elementBytes != 0;
    // Without element bytes in the format, the stride counts. A stride of 12 with first element 2
    // and 5 elements gives offset 24 and 60 bytes.
    const uint32_t elementBytes = isRaw ? kRawElementBytes : isTyped ? format.elementBytes : resource.desc.byteStride;

    const uint64_t offset = range.first * elementBytes;
    const uint64_t bytes = range.count * elementBytes;
    // An element size of 0 ends here too, since bytes is then 0.
    if (bytes == 0 || offset + bytes > resource.desc.ByteSize()) return E_INVALIDARG;

    view.offset = static_cast<uint32_t>(offset);
    // The range is known to lie inside, so an equal size means that it also starts at 0.
    view.coversResource = bytes == resource.desc.ByteSize();
    SurfaceState& state = view.surfaceState;
    if (isTyped)
        state.MakeBuffer(format.surfaceFormat, elementBytes, static_cast<uint32_t>(range.count));
    else
        state.MakeBuffer(SurfaceFormat::Raw, 1, static_cast<uint32_t>(bytes));
    SetSurfaceFormat(device, state, state.Format());
    return S_OK;
}

// The second plane has half the size. Each of its elements holds both colour differences.
void ShowSecondPlane(const Resource& resource, View& view) {
    const D3D10DDI_MIPINFO& size = resource.desc.mip0;
    view.offset = static_cast<uint32_t>(resource.secondPlane.offset);
    view.surfaceState.Set<surface::kYOffset>(resource.secondPlane.firstRow);
    // Rounded up, so that an odd size keeps its last column: 5 texels give 3.
    view.surfaceState.Set<surface::kWidth>((size.TexelWidth + 1) / 2);
    view.surfaceState.Set<surface::kHeight>((size.TexelHeight + 1) / 2);
}

// Cubes are arrays of faces, and can be seen so. A buffer's view may come with flags.
bool IsSeenAs(D3D10DDIRESOURCE_TYPE resource, D3D10DDIRESOURCE_TYPE view) {
    const auto plain = [](D3D10DDIRESOURCE_TYPE dimension) {
        if (dimension == D3D10DDIRESOURCE_TEXTURECUBE) return D3D10DDIRESOURCE_TEXTURE2D;
        return dimension == D3D11DDIRESOURCE_BUFFEREX ? D3D10DDIRESOURCE_BUFFER : dimension;
    };
    return plain(resource) == plain(view);
}

// Sampled views state their first mip and how many follow it; written ones name a single mip in
// kLevel. Mip 2 with 3 mips gives 2 and 2 when sampled, and mip 2 gives 0 and 2 when written.
void DescribeLevels(const ViewRange& range, ViewUse use, SurfaceState& state) {
    const bool isSampled = use == ViewUse::Sampled;
    state.Set<surface::kFirstLevel>(isSampled ? range.mip : 0);
    state.Set<surface::kLevel>(isSampled ? range.mips - 1 : range.mip);
}

void DescribeSlices(const Resource& resource, const View& view, SurfaceState& state) {
    const bool isCube = SurfaceType(state.Get<surface::kType>()) == SurfaceType::Cube;
    // Cubes are counted whole in kDepth, but kFirstSlice stays in faces: 12 faces from face 6 on
    // give a first slice of 6 and a depth of 2.
    const uint32_t unit = isCube ? kCubeFaces : 1;
    state.Set<surface::kCubeFaces>(isCube ? kAllCubeFaces : 0);
    if (resource.desc.IsVolume()) {
        state.Set<surface::kFirstSlice>(view.firstSlice);
        state.Set<surface::kTargetExtent>(view.sliceCount);
    } else if (!resource.slices) {  // else the memory holds nothing but the slice
        state.Set<surface::kArray>(resource.desc.arraySize > unit);
        state.Set<surface::kFirstSlice>(view.firstSlice);
        state.Set<surface::kDepth>(view.sliceCount / unit);
    }
}

// E_INVALIDARG for a mip or slice that the texture doesn't have.
HRESULT CountAll(const ResourceDesc& desc, ViewRange& range) {
    if (range.mip >= desc.mipLevels) return E_INVALIDARG;
    // A volume has fewer slices in smaller mips: a depth of 16 leaves 4 at mip 2, and at least 1
    // is left.
    const uint32_t slices = desc.IsVolume() ? std::max(desc.mip0.TexelDepth >> range.mip, 1u) : desc.arraySize;
    if (range.first >= slices) return E_INVALIDARG;
    if (range.mips == kAllInView) range.mips = desc.mipLevels - range.mip;
    if (range.count == kAllInView) range.count = slices - range.first;
    // The mips are added in 64 bits, so that a huge count can't wrap and pass.
    const bool isInside = range.mip + uint64_t{range.mips} <= desc.mipLevels && range.first + range.count <= slices;
    return isInside && range.mips > 0 && range.count > 0 ? S_OK : E_INVALIDARG;
}

HRESULT ShowTexture(const Device& device, const Resource& resource, D3D10DDIRESOURCE_TYPE dimension, ViewRange range,
                    ViewUse use, View& view) {
    const ResourceDesc& desc = resource.desc;
    if (const HRESULT hr = CountAll(desc, range); Failed(hr)) return hr;

    const uint32_t texelBytes = desc.Format().elementBytes;
    const uint32_t viewedBytes = FormatOf(view.format).elementBytes;
    // In a format of two planes, a view with twice the texel size means the second plane: 2 bytes
    // where the first plane has 1.
    const bool isSecondPlane = desc.Format().planeCount == 2 && viewedBytes == 2 * texelBytes;
    if (viewedBytes == 0 || (viewedBytes != texelBytes && !isSecondPlane)) return E_INVALIDARG;

    view.firstMip = range.mip;
    view.mipCount = range.mips;
    view.firstSlice = static_cast<uint32_t>(range.first);
    view.sliceCount = static_cast<uint32_t>(range.count);
    const uint32_t slices = desc.IsVolume() ? desc.mip0.TexelDepth : desc.arraySize;
    // For volumes this compares with the depth of mip 0, which fits because a view of all mips
    // begins there. A view of one plane out of two never covers the resource.
    view.coversResource = range.mips == desc.mipLevels && range.count == slices && desc.Format().planeCount == 1;

    // Written as a 2D array, so that DescribeSlices counts single faces.
    const bool isWrittenCube = dimension == D3D10DDIRESOURCE_TEXTURECUBE && use == ViewUse::Written;
    SurfaceState& state = view.surfaceState;
    // The copy goes first, since the steps below overwrite parts of it and DescribeSlices reads
    // the type set next.
    state = resource.surfaceState;
    state.Set<surface::kType>(SurfaceTypeOf(isWrittenCube ? D3D10DDIRESOURCE_TEXTURE2D : dimension));
    SetSurfaceFormat(device, state, SurfaceFormatOf(view.format, desc.IsDepthStencil()));
    if (isSecondPlane) ShowSecondPlane(resource, view);
    DescribeLevels(range, use, state);
    DescribeSlices(resource, view, state);
    return S_OK;
}

}  // namespace

HRESULT ShowResource(const Device& device, Resource& resource, D3D10DDIRESOURCE_TYPE dimension, const ViewRange& range,
                     ViewUse use, View& view) {
    if (!IsSeenAs(resource.desc.dimension, dimension)) return E_INVALIDARG;
    const HRESULT hr = resource.desc.IsBuffer() ? ShowBuffer(device, resource, range, view)
                                                : ShowTexture(device, resource, dimension, range, use, view);
    // Has to follow, because it reads the view's first slice and the type in its state.
    if (Succeeded(hr)) ShowMemory(device, resource, view);
    return hr;
}

void UseAlias(const Device& device, RenderTargetView& view) {
    struct Alias {
        AliasKind kind;
        SurfaceFormat format;
        uint32_t bytes;
    };
    static constexpr Alias kAliases[] = {
        {AliasKind::R8G8B8A8_UINT, SurfaceFormat::R8G8B8A8_UINT, 4},
        {AliasKind::R16G16B16A16_UINT, SurfaceFormat::R16G16B16A16_UINT, 8},
        {AliasKind::R32G32B32A32_UINT, SurfaceFormat::R32G32B32A32_UINT, 16},
    };
    const AliasKind wanted{static_cast<uint8_t>(device.adapter.switches.linearTargetAlias)};
    // A setting that isn't in the table, None included, leaves the target as it is.
    const auto* alias = std::ranges::find(kAliases, wanted, &Alias::kind);
    const uint32_t pixelBytes = FormatOf(view.format).elementBytes;
    const bool isPacked = pixelBytes == 2 || pixelBytes == 4;
    if (alias == std::end(kAliases) || !isPacked) return;

    // Only the largest mip lies where that of the wider format does, and a second plane is narrower than that.
    SurfaceState& state = view.surfaceState;
    const bool isBuffer = SurfaceType(state.Get<surface::kType>()) == SurfaceType::Buffer;
    if (isBuffer || !view.memory->layout->IsLinear() || view.firstMip != 0) return;
    if (state.Get<surface::kWidth>() != view.cachedResource->desc.mip0.TexelWidth) return;

    view.alias = alias->kind;
    // Pixels of 4 bytes in a 16-byte element make 4. A width of 1921 then becomes 481 elements,
    // rounded up to take in the last pixel.
    view.aliasPixels = alias->bytes / pixelBytes;
    SetSurfaceFormat(device, state, alias->format);
    state.Set<surface::kWidth>((state.Get<surface::kWidth>() + view.aliasPixels - 1) / view.aliasPixels);
}

SurfaceState WithoutAlias(const Device& device, const RenderTargetView& view) {
    SurfaceState state = view.surfaceState;
    if (view.alias == AliasKind::None) return state;
    SetSurfaceFormat(device, state, SurfaceFormatOf(view.format, false));
    // UseAlias accepts only targets as wide as mip 0, so this restores the exact width.
    state.Set<surface::kWidth>(view.cachedResource->desc.mip0.TexelWidth);
    return state;
}

}  // namespace CORE
