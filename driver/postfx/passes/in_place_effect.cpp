/*
 * Makes what compute shaders need to read and write a surface in place. Describe fills an
 * InPlaceSurface while an effect prepares, with a read view and a write view for each array slice;
 * the functions at the end make the textures and buffers of an effect's own workspace.
 * WrittenFormat picks the format of the write views, which may differ from that of the texture.
 * Nothing here checks whether an object could be created: InPlaceEffectOn::Prepare asks
 * Objects::AreComplete once, after all of them.
 */
#include "driver/postfx/passes/in_place_effect.h"

namespace postfx {
namespace {

D3D10DDI_HSHADERRESOURCEVIEW ReadSlice(Objects& objects, D3D10DDI_HRESOURCE texture, DXGI_FORMAT format, UINT slice) {
    return objects.Create(
        D3D11DDIARG_CREATESHADERRESOURCEVIEW{.hDrvResource = texture,
                                             .Format = format,
                                             .ResourceDimension = D3D10DDIRESOURCE_TEXTURE2D,
                                             .Tex2D = {.FirstArraySlice = slice, .MipLevels = 1, .ArraySize = 1}});
}

D3D11DDI_HUNORDEREDACCESSVIEW WriteSlice(Objects& objects, D3D10DDI_HRESOURCE texture, DXGI_FORMAT format, UINT slice) {
    return objects.Create(D3D11DDIARG_CREATEUNORDEREDACCESSVIEW{.hDrvResource = texture,
                                                                .Format = format,
                                                                .ResourceDimension = D3D10DDIRESOURCE_TEXTURE2D,
                                                                .Tex2D = {.FirstArraySlice = slice, .ArraySize = 1}});
}

}  // namespace

bool Describe(const Device& device, const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface,
              InPlaceSurface& described) {
    // Only the first entry of the list is looked at, which is the largest mip level.
    const D3D10DDI_MIPINFO& size = *creation.pMipInfoList;
    const bool isPlain = size.PhysicalWidth == size.TexelWidth && size.PhysicalHeight == size.TexelHeight &&
                         creation.ResourceDimension == D3D10DDIRESOURCE_TEXTURE2D;
    if (!isPlain) return false;
    described.texture = surface;
    described.width = size.TexelWidth;
    described.height = size.TexelHeight;
    described.format = creation.Format;
    // The index in slices is the array slice, which Sharpening::Process relies on when it copies a
    // result back.
    for (UINT slice = 0; slice < creation.ArraySize; ++slice)
        described.slices.push_back(
            {ReadSlice(described.objects, surface, creation.Format, slice),
             WriteSlice(described.objects, surface, WrittenFormat(device, creation.Format), slice)});
    return true;
}

bool StoresTenBits(const Device& device) {
    // Both bits of the mask are needed: an answer of 0x200 alone gives false. So does an answer
    // that was never written, as support begins at 0.
    constexpr UINT kStores = 0x20200;
    UINT support = 0;
    device.CheckFormatSupport(DXGI_FORMAT_R10G10B10A2_UNORM, &support);
    return (support & kStores) == kStores;
}

// Views of sRGB formats can't be written by shaders, so the plain format of the same layout stands
// in, and the shader has to encode the colours itself. R32_UINT means that it has to pack all
// channels into one number; an effect whose shaders can't do that must refuse the surface.
DXGI_FORMAT WrittenFormat(const Device& device, DXGI_FORMAT format) {
    switch (format) {
        case DXGI_FORMAT_R10G10B10A2_UNORM:
            return StoresTenBits(device) ? format : DXGI_FORMAT_R32_UINT;
        case DXGI_FORMAT_R8G8B8A8_UNORM_SRGB:
            return DXGI_FORMAT_R8G8B8A8_UNORM;
        case DXGI_FORMAT_B8G8R8A8_UNORM_SRGB:
        case DXGI_FORMAT_B8G8R8X8_UNORM:
        case DXGI_FORMAT_B8G8R8X8_UNORM_SRGB:
            return DXGI_FORMAT_B8G8R8A8_UNORM;
        default:
            return format;
    }
}

// The texture keeps the surface's own format, and only the view differs, so that the result can be
// copied back without conversion. A B8G8R8A8_UNORM_SRGB surface, for instance, gets a texture of
// that format, written as B8G8R8A8_UNORM.
WorkTexture MakeTexture(Objects& objects, UINT width, UINT height, DXGI_FORMAT format, DXGI_FORMAT viewedAs) {
    const D3D10DDI_MIPINFO size{width, height, 1, width, height, 1};
    const D3D10DDI_HRESOURCE texture = objects.Create(
        D3D11DDIARG_CREATERESOURCE{.pMipInfoList = &size,
                                   .ResourceDimension = D3D10DDIRESOURCE_TEXTURE2D,
                                   .BindFlags = D3D10_DDI_BIND_SHADER_RESOURCE | D3D11_DDI_BIND_UNORDERED_ACCESS,
                                   .Format = format,
                                   .SampleDesc = {1, 0},
                                   .MipLevels = 1,
                                   .ArraySize = 1});
    return {texture, WriteSlice(objects, texture, viewedAs, 0)};
}

D3D11DDI_HUNORDEREDACCESSVIEW MakeStructuredBuffer(Objects& objects, UINT elements, UINT stride) {
    // The size is in bytes: 256 elements of 16 bytes make 4096. The product has to fit into 32
    // bits. No first contents are given.
    const D3D10DDI_HRESOURCE buffer = objects.CreateBuffer(elements * stride, D3D11_DDI_BIND_UNORDERED_ACCESS, nullptr,
                                                           D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED, stride);
    // The view counts in elements, not bytes, and names no format, as structured buffers require.
    return objects.Create(D3D11DDIARG_CREATEUNORDEREDACCESSVIEW{
        .hDrvResource = buffer, .ResourceDimension = D3D10DDIRESOURCE_BUFFER, .Buffer = {.NumElements = elements}});
}

}  // namespace postfx
