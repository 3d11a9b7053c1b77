#include "driver/layers/profile/wrappers/held_copies.h"

#include "driver/core/core_interface.h"

namespace {

bool CanChangePlaces(const ProfileDevice& device, D3D10DDI_HRESOURCE one, D3D10DDI_HRESOURCE other) {
    const ResourceBlock* const blocks[] = {BlockOf(device, one), BlockOf(device, other)};
    return one != other && blocks[0] && blocks[1] && blocks[0]->shape.format != DXGI_FORMAT_UNKNOWN &&
           blocks[0]->shape == blocks[1]->shape;
}

bool Covers(float begin, float size, UINT pixels) {
    return begin <= 0 && begin + size >= static_cast<float>(pixels);
}

// As far as its state decides. The passes themselves draw to all pixels that they may.
bool ReplacesTarget(const ProfileDevice& device) {
    const PassOutput& output = device.copies.output;
    const TextureShape& target = BlockOf(device, device.copies.target)->shape;
    const auto& [left, top, width, height, nearest, farthest] = output.viewport;
    const D3D10_DDI_RECT& scissor = output.scissor;
    const bool isCut =
        output.hasScissor && (scissor.left > 0 || scissor.top > 0 || scissor.right < static_cast<INT>(target.width) ||
                              scissor.bottom < static_cast<INT>(target.height));
    return !output.mayKeepTexels && !output.hasDepth && !isCut && Covers(left, width, target.width) &&
           Covers(top, height, target.height);
}

}  // namespace

TextureShape ShapeOf(const D3D11DDIARG_CREATERESOURCE& creation) {
    const bool isPlain = creation.ResourceDimension == D3D10DDIRESOURCE_TEXTURE2D &&
                         creation.Usage == D3D10_DDI_USAGE_DEFAULT && creation.SampleDesc.Count == 1 &&
                         creation.MipLevels == 1 && creation.ArraySize == 1 && !creation.pPrimaryDesc &&
                         (creation.MapFlags | creation.MiscFlags) == 0 &&
                         (creation.BindFlags & D3D10_DDI_BIND_PRESENT) == 0;
    if (!isPlain) return {};
    return {creation.Format, creation.pMipInfoList->TexelWidth, creation.pMipInfoList->TexelHeight, creation.BindFlags};
}

void MakeHeldCopy(ProfileDevice& device, UINT flags) {
    device.copies.isHeld = false;
    device.next.pfnResourceCopyRegion(device.hDevice, device.copies.passTexture, 0, 0, 0, 0, device.copies.passTarget,
                                      0, nullptr, flags);
}

void BeginPass(ProfileDevice& device) {
    HeldCopies& copies = device.copies;
    const bool isNext = copies.target == copies.passTarget && copies.texture == copies.passTexture;
    if (copies.isHeld) MakeHeldCopy(device, isNext && ReplacesTarget(device) ? kCopyGivesSourceUp : 0);
    const bool isKnown = CanChangePlaces(device, copies.target, copies.texture);
    copies.passTarget = isKnown ? copies.target : D3D10DDI_HRESOURCE();
    copies.passTexture = isKnown ? copies.texture : D3D10DDI_HRESOURCE();
}

void Forget(ProfileDevice& device, D3D10DDI_HRESOURCE hResource) {
    HeldCopies& copies = device.copies;
    if (hResource == copies.passTexture) copies.isHeld = false;
    if (hResource == copies.passTarget && copies.isHeld) MakeHeldCopy(device);
    if (hResource == copies.passTarget || hResource == copies.passTexture) copies.passTarget = copies.passTexture = {};
    if (hResource == copies.target) copies.target = {};
    if (hResource == copies.texture) copies.texture = {};
}
