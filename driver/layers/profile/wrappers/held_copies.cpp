/*
 * Settles copies that were held back, and destroys textures whose release was put off. BeginPass
 * first deals with the last pass's copy and then remembers the current target and texture, by
 * which HoldsCopies knows the copy that follows. While device.copies.isHeld is true, passTarget
 * and passTexture must stay set, since MakeHeldCopy reads both.
 */
#include "driver/layers/profile/wrappers/held_copies.h"

#include "driver/core/core_interface.h"

namespace {

bool CanChangePlaces(const ResourceBlock* one, const ResourceBlock* other) {
    return one && other && one != other && one->shape == other->shape;
}

bool Covers(float begin, float size, UINT pixels) {
    return begin <= 0 && begin + size >= static_cast<float>(pixels);
}

// As far as its state decides. The passes themselves draw to all pixels that they may.
bool ReplacesTarget(const ProfileDevice& device) {
    const PassOutput& output = device.copies.output;
    // The target must not be null here. BeginPass asks only while a copy is held and the target
    // equals passTarget, which is then set.
    const TextureShape& target = device.copies.target->shape;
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
    // An empty shape stands for a resource that must not move. The mip list is read only past this
    // point.
    if (!isPlain) return {};
    return {creation.Format, creation.pMipInfoList->TexelWidth, creation.pMipInfoList->TexelHeight, creation.BindFlags};
}

void MakeHeldCopy(ProfileDevice& device, UINT flags) {
    device.copies.isHeld = false;
    device.next.pfnResourceCopyRegion(device.hDevice, device.copies.passTexture->texture, 0, 0, 0, 0,
                                      device.copies.passTarget->texture, 0, nullptr, flags);
}

void BeginPass(ProfileDevice& device) {
    HeldCopies& copies = device.copies;
    const bool isNext = copies.target == copies.passTarget && copies.texture == copies.passTexture;
    // Must come before the pair below is overwritten. The target's texels may be given up only if
    // this pass has the same pair and fills all of the target; otherwise they are still needed and
    // the copy is a plain one.
    if (copies.isHeld) MakeHeldCopy(device, isNext && ReplacesTarget(device) ? kCopyGivesSourceUp : 0);
    const bool isKnown = CanChangePlaces(copies.target, copies.texture);
    copies.passTarget = isKnown ? copies.target : nullptr;
    copies.passTexture = isKnown ? copies.texture : nullptr;
}

void EndReleasedTextures(ProfileDevice& device) {
    HeldCopies& copies = device.copies;
    for (ResourceBlock* next = copies.released.TakeAll(); next;) {
        const OwnedBlock block(next, {.hasLibraryPart = FromLibrary::IsWanted(device.profile)});
        // Read before the block is freed at the end of this round.
        next = block->nextReleased;
        if (block.get() == copies.passTarget || block.get() == copies.passTexture) {
            // The copy needs both textures, so it is made before either is destroyed.
            if (copies.isHeld) MakeHeldCopy(device);
            copies.passTarget = copies.passTexture = nullptr;
        }
        if (block.get() == copies.target) copies.target = nullptr;
        if (block.get() == copies.texture) copies.texture = nullptr;
        device.next.pfnDestroyResource(device.hDevice, block->texture);
    }
}
