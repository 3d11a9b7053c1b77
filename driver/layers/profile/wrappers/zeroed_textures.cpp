/*
 * Picks the new render targets that are to begin with zeros, and builds the initial data for them.
 * Both public tests rest on IsTargetWithoutContents, which also makes sure of the mip record that
 * ZeroContents reads unchecked. When the zeros can't be had, the subresources stay null and the
 * texture is created without contents.
 */
#include "driver/layers/profile/wrappers/zeroed_textures.h"

#include <algorithm>
#include <new>

namespace {

bool IsTargetWithoutContents(const D3D11DDIARG_CREATERESOURCE& creation) {
    return creation.ResourceDimension == D3D10DDIRESOURCE_TEXTURE2D && creation.SampleDesc.Count == 1 &&
           creation.Usage == D3D10_DDI_USAGE_DEFAULT && (creation.BindFlags & D3D10_DDI_BIND_RENDER_TARGET) != 0 &&
           !creation.pInitialDataUP && creation.pMipInfoList;
}

bool HasSmallTexels(DXGI_FORMAT format) {
    // Relies on the order of DXGI_FORMAT: the range runs through the R8G8, R16 and R8 families up
    // to A8.
    return (format >= DXGI_FORMAT_R8G8_TYPELESS && format <= DXGI_FORMAT_A8_UNORM) ||
           format == DXGI_FORMAT_B5G6R5_UNORM || format == DXGI_FORMAT_B5G5R5A1_UNORM ||
           format == DXGI_FORMAT_B4G4R4A4_UNORM;
}

}  // namespace

ZeroContents::ZeroContents(const D3D11DDIARG_CREATERESOURCE& creation) {
    constexpr uint64_t kLargestTexel = 16;
    const D3D10DDI_MIPINFO& mip0 = *creation.pMipInfoList;
    // One row serves the whole texture, as the pitches below are 0. At 16 bytes for each texel, a
    // width of 1920 takes 30,720 bytes, whatever the height.
    const uint64_t rowBytes = kLargestTexel * std::max(mip0.TexelWidth, mip0.PhysicalWidth);
    const uint64_t subresources = uint64_t{creation.MipLevels} * creation.ArraySize;
    constexpr uint64_t kMost = PTRDIFF_MAX / sizeof(D3D10_DDIARG_SUBRESOURCE_UP);
    if (rowBytes > kMost || subresources > kMost) return;

    row_.reset(new (std::nothrow) std::byte[static_cast<size_t>(rowBytes)]{});
    if (row_) subresources_.reset(new (std::nothrow) D3D10_DDIARG_SUBRESOURCE_UP[static_cast<size_t>(subresources)]);
    if (subresources_) std::fill_n(subresources_.get(), subresources, D3D10_DDIARG_SUBRESOURCE_UP{row_.get(), 0, 0});
}

bool IsPlainSmallTarget(const D3D11DDIARG_CREATERESOURCE& creation) {
    return IsTargetWithoutContents(creation) && creation.SampleDesc.Quality == 0 && creation.ArraySize == 1 &&
           creation.MipLevels == 1 && creation.MapFlags == 0 && creation.MiscFlags == 0 &&
           HasSmallTexels(creation.Format);
}

// What is presented comes from the runtime's own pool of buffers.
bool IsUnfilledTarget(const D3D11DDIARG_CREATERESOURCE& creation) {
    constexpr UINT kPresented = D3D10_DDI_BIND_SHADER_RESOURCE | D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_PRESENT;
    const bool isPresented = creation.pPrimaryDesc && (creation.BindFlags & kPresented) == kPresented;
    return IsTargetWithoutContents(creation) && !isPresented;
}
