/*
 * Turns the short descriptions of buffers, textures and views into the creation records that a
 * driver receives. A ResourceRecord comes first: it works out the size of each mip, and its Get
 * hands out a record with the pointers filled in. The RecordOf overloads then need the view
 * together with the ResourceRecord of its resource, because a format, dimension or count that the
 * view leaves open comes from there. Start fills in what all four kinds of view share, CountOf
 * settles the count, and each overload writes the part that fits its dimension.
 */
#include "host/runtime/objects.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

namespace host {
namespace {

// What the CPU may do with a resource: bits of reading and writing.
constexpr UINT MapFlagsOf(UINT usage) {
    constexpr UINT kRead = 1, kWrite = 2;
    if (usage == D3D10_DDI_USAGE_DYNAMIC) return kWrite;
    // Staging gives 1 | 2 = 3. Usages other than these two give 0, so the CPU can't map them.
    return usage == D3D10_DDI_USAGE_STAGING ? kRead | kWrite : 0;
}

// Two ranges, because uncompressed formats such as B5G6R5 lie between BC5 and BC6H in the
// enumeration.
constexpr bool IsBlockCompressed(DXGI_FORMAT format) {
    return (format >= DXGI_FORMAT_BC1_TYPELESS && format <= DXGI_FORMAT_BC5_SNORM) ||
           (format >= DXGI_FORMAT_BC6H_TYPELESS && format <= DXGI_FORMAT_BC7_UNORM_SRGB);
}

// Each level halves the size, rounded down but never below 1. The physical size is rounded up to
// whole blocks of 4 × 4 texels: mip 1 of a 10 × 6 BC1 texture has 5 × 3 texels, but takes 8 × 4.
// Depth isn't rounded, as blocks are flat.
D3D10DDI_MIPINFO MipOf(const Texture& texture, UINT mip) {
    const auto texels = [&](UINT size) { return std::max(1u, size >> mip); };
    const auto physical = [&](UINT size) { return IsBlockCompressed(texture.format) ? (size + 3) / 4 * 4 : size; };
    const UINT width = texels(texture.width), height = texels(texture.height), depth = texels(texture.depth);
    return {width, height, depth, physical(width), physical(height), depth};
}

// Drivers count the slices of a view that doesn't say how many it wants, and the runtime the elements.
template <class Handle>
UINT CountOf(const View<Handle>& view, const ResourceRecord& resource) {
    if (view.count) return view.count;
    if (!resource.IsBuffer()) return kAllInView;
    const D3D11DDIARG_CREATERESOURCE& record = resource.Record();
    const bool isRaw = record.MiscFlags & D3D11_DDI_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS;
    // A stride goes before the raw flag; raw views without one count in 32-bit words.
    const UINT elementBytes = record.ByteStride ? record.ByteStride : isRaw ? sizeof(uint32_t) : 0;
    if (!elementBytes) throw std::invalid_argument("a view of a typed buffer has to say how many elements it has");
    // The width of a buffer's only mip is its size in bytes. With 256 bytes, a stride of 16 and
    // `first` 4, that leaves 256 / 16 - 4 = 12 elements.
    return resource.Mip(0).TexelWidth / elementBytes - view.first;
}

// Record stands first among the parameters so that callers name it alone and Handle is deduced.
// Fields that neither this nor the caller sets stay zero.
template <class Record, class Handle>
Record Start(const View<Handle>& view, const ResourceRecord& resource) {
    Record record{};
    record.hDrvResource = view.resource;
    record.Format = view.format == DXGI_FORMAT_UNKNOWN ? resource.Record().Format : view.format;
    // The view's own dimension wins, so that a texture made as 2D slices can be viewed as a cube.
    record.ResourceDimension = view.dimension.value_or(resource.Record().ResourceDimension);
    return record;
}

}  // namespace

// Source × 1 + destination × 0: the shader's colour replaces what was there, in all four channels.
// Blending and logic operations stay disabled, since their switches aren't named and so are zero.
constinit const D3D11_1_DDI_BLEND_DESC kDefaultBlend = [] {
    D3D11_1_DDI_BLEND_DESC blend{};
    for (auto& target : blend.RenderTarget)
        target = {.SrcBlend = D3D10_DDI_BLEND_ONE,
                  .DestBlend = D3D10_DDI_BLEND_ZERO,
                  .BlendOp = D3D10_DDI_BLEND_OP_ADD,
                  .SrcBlendAlpha = D3D10_DDI_BLEND_ONE,
                  .DestBlendAlpha = D3D10_DDI_BLEND_ZERO,
                  .BlendOpAlpha = D3D10_DDI_BLEND_OP_ADD,
                  .LogicOp = D3D11_1_DDI_LOGIC_OP_NOOP,
                  .RenderTargetWriteMask = 0xF};
    return blend;
}();

constinit const D3D10_DDI_DEPTH_STENCIL_DESC kDefaultDepthStencil = [] {
    constexpr D3D10_DDI_DEPTH_STENCILOP_DESC kFace{D3D10_DDI_STENCIL_OP_KEEP, D3D10_DDI_STENCIL_OP_KEEP,
                                                   D3D10_DDI_STENCIL_OP_KEEP, D3D10_DDI_COMPARISON_ALWAYS};
    // StencilEnable isn't named and so stays off; the masks and faces only matter to a state that
    // is copied from this one and turns it on.
    return D3D10_DDI_DEPTH_STENCIL_DESC{.DepthEnable = TRUE,
                                        .DepthWriteMask = 1,
                                        .DepthFunc = D3D10_DDI_COMPARISON_LESS,
                                        .StencilReadMask = 0xFF,
                                        .StencilWriteMask = 0xFF,
                                        .FrontFace = kFace,
                                        .BackFace = kFace};
}();

constinit const D3DWDDM2_0DDI_RASTERIZER_DESC kDefaultRasterizer = {
    {.FillMode = D3D10_DDI_FILL_SOLID, .CullMode = D3D10_DDI_CULL_BACK, .DepthClipEnable = TRUE}};

constinit const D3D10_DDI_SAMPLER_DESC kDefaultSampler = [] {
    constexpr UINT kLinear = 0x15;
    // lowest() and not min(), which for floating-point types is the smallest positive number and
    // would cut off level 0.
    return D3D10_DDI_SAMPLER_DESC{.Filter = kLinear,
                                  .AddressU = D3D10_DDI_TEXTURE_ADDRESS_CLAMP,
                                  .AddressV = D3D10_DDI_TEXTURE_ADDRESS_CLAMP,
                                  .AddressW = D3D10_DDI_TEXTURE_ADDRESS_CLAMP,
                                  .MaxAnisotropy = 1,
                                  .ComparisonFunc = D3D10_DDI_COMPARISON_NEVER,
                                  .BorderColor = {1, 1, 1, 1},
                                  .MinLOD = std::numeric_limits<FLOAT>::lowest(),
                                  .MaxLOD = std::numeric_limits<FLOAT>::max()};
}();

// The size in bytes goes in as the width of a single mip, where CountOf looks for it. The format
// stays DXGI_FORMAT_UNKNOWN, so a view that names none gets that too.
ResourceRecord::ResourceRecord(const Buffer& buffer) : mips_{{buffer.size, 1, 1, buffer.size, 1, 1}} {
    record_.ResourceDimension = D3D10DDIRESOURCE_BUFFER;
    record_.Usage = buffer.usage;
    record_.BindFlags = buffer.bind;
    record_.MapFlags = MapFlagsOf(buffer.usage);
    record_.MiscFlags = buffer.misc;
    record_.SampleDesc = {1, 0};
    record_.MipLevels = 1;
    record_.ArraySize = 1;
    record_.ByteStride = buffer.stride;
}

ResourceRecord::ResourceRecord(const Texture& texture) : primary_(texture.primary) {
    // One entry for each level that the texture names. A count of 0 isn't expanded to a full
    // chain.
    for (UINT mip = 0; mip < texture.mips; ++mip) mips_.push_back(MipOf(texture, mip));
    record_.ResourceDimension = texture.dimension;
    record_.Usage = texture.usage;
    record_.BindFlags = texture.bind;
    record_.MapFlags = MapFlagsOf(texture.usage);
    record_.MiscFlags = texture.misc;
    record_.Format = texture.format;
    record_.SampleDesc = {texture.samples, 0};
    record_.MipLevels = texture.mips;
    record_.ArraySize = texture.slices;
}

// The pointers go only into the returned copy and never into record_, so a copied ResourceRecord
// can't point into the one it came from. `initialData` stays the caller's and has to live until
// the record has been used.
D3D11DDIARG_CREATERESOURCE ResourceRecord::Get(const D3D10_DDIARG_SUBRESOURCE_UP* initialData) {
    D3D11DDIARG_CREATERESOURCE record = record_;
    record.pMipInfoList = mips_.data();
    record.pInitialDataUP = initialData;
    record.pPrimaryDesc = primary_ ? &*primary_ : nullptr;
    return record;
}

D3D11DDIARG_CREATESHADERRESOURCEVIEW RecordOf(const ShaderResourceView& view, const ResourceRecord& resource) {
    constexpr UINT kFaces = 6;
    auto record = Start<D3D11DDIARG_CREATESHADERRESOURCEVIEW>(view, resource);
    const UINT mips = view.mips ? view.mips : kAllInView;
    const UINT count = CountOf(view, resource);
    switch (record.ResourceDimension) {
        case D3D10DDIRESOURCE_TEXTURE1D:
            record.Tex1D = {view.mip, view.first, mips, count};
            break;
        case D3D10DDIRESOURCE_TEXTURE2D:
            record.Tex2D = {view.mip, view.first, mips, count, 0};
            break;
        case D3D10DDIRESOURCE_TEXTURE3D:
            record.Tex3D = {view.mip, mips};
            break;
        case D3D10DDIRESOURCE_TEXTURECUBE:
            // Here the driver wants cubes, while the view counts faces: 12 faces are 2 cubes. An
            // open count is passed on as kAllInView, which must not be divided.
            record.TexCube = {view.mip, mips, view.first, view.count ? count / kFaces : kAllInView};
            break;
        default:
            // Only flags make it an extended buffer view. Without them the dimension stays as it
            // was, and the first element and count lie in the same place in both forms.
            if (view.flags) record.ResourceDimension = D3D11DDIRESOURCE_BUFFEREX;
            record.BufferEx = {view.first, count, view.flags};
    }
    return record;
}

D3D10DDIARG_CREATERENDERTARGETVIEW RecordOf(const RenderTargetView& view, const ResourceRecord& resource) {
    auto record = Start<D3D10DDIARG_CREATERENDERTARGETVIEW>(view, resource);
    // Asks the resource and not the record, whose dimension the view may have replaced.
    if (resource.IsBuffer())
        record.Buffer = {view.first, CountOf(view, resource)};
    else
        record.Tex2D = {view.mip, view.first, CountOf(view, resource), 0};  // the others are its beginning
    return record;
}

D3D11DDIARG_CREATEDEPTHSTENCILVIEW RecordOf(const DepthStencilView& view, const ResourceRecord& resource) {
    auto record = Start<D3D11DDIARG_CREATEDEPTHSTENCILVIEW>(view, resource);
    record.Flags = view.flags;
    // There is no branch for buffers, as depth needs a texture; an open count therefore becomes
    // kAllInView.
    record.Texture = {view.mip, view.first, CountOf(view, resource)};
    return record;
}

D3D11DDIARG_CREATEUNORDEREDACCESSVIEW RecordOf(const UnorderedAccessView& view, const ResourceRecord& resource) {
    auto record = Start<D3D11DDIARG_CREATEUNORDEREDACCESSVIEW>(view, resource);
    // The view's flags reach the driver for buffers only.
    if (resource.IsBuffer())
        record.Buffer = {view.first, CountOf(view, resource), view.flags};
    else
        record.Tex2D = {view.mip, view.first, CountOf(view, resource), 0};
    return record;
}

}  // namespace host
