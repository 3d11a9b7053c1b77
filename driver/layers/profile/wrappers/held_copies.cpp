#include "driver/layers/profile/wrappers/held_copies.h"

#include <utility>

namespace {

bool CanChangePlaces(const ProfileDevice& device, D3D10DDI_HRESOURCE one, D3D10DDI_HRESOURCE other) {
    const ResourceBlock* const blocks[] = {BlockOf(device, one), BlockOf(device, other)};
    return one != other && blocks[0] && blocks[1] && blocks[0]->shape.format != DXGI_FORMAT_UNKNOWN &&
           blocks[0]->shape == blocks[1]->shape;
}

bool ChangePlaces(ProfileDevice& device, D3D10DDI_HRESOURCE one, D3D10DDI_HRESOURCE other) {
    const D3D10DDI_HRESOURCE resources[] = {one, other};
    DXGI_DDI_ARG_ROTATE_RESOURCE_IDENTITIES record{device.hDevice, resources, 2};
    if (Failed(device.nextDxgi.pfnRotateResourceIdentities(&record))) return false;
    std::swap(PlaceOfBlock(device, one), PlaceOfBlock(device, other));
    return true;
}

// The runtime takes the memory back with the handle for which it was made.
void TakeOwnMemoryBack(ProfileDevice& device, D3D10DDI_HRESOURCE hResource) {
    const ResourceBlock* const block = BlockOf(device, hResource);
    if (!block || !block->madeFor.pDrvPrivate || block->madeFor == hResource) return;
    D3D10DDI_HRESOURCE other = block->madeFor;
    while (BlockOf(device, other)->madeFor != hResource) other = BlockOf(device, other)->madeFor;

    {
        const PredicateOff predicateOff(device);
        device.next.pfnResourceCopy(device.hDevice, hResource, other);
    }
    ChangePlaces(device, hResource, other);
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

void MakeHeldCopy(ProfileDevice& device) {
    device.copies.isHeld = false;
    device.next.pfnResourceCopy(device.hDevice, device.copies.passTexture, device.copies.passTarget);
}

void BeginPass(ProfileDevice& device) {
    HeldCopies& copies = device.copies;
    const bool isNext = copies.target == copies.passTarget && copies.texture == copies.passTexture;
    if (copies.isHeld && isNext && ChangePlaces(device, copies.target, copies.texture)) copies.isHeld = false;
    if (copies.isHeld) MakeHeldCopy(device);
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
    TakeOwnMemoryBack(device, hResource);
}
