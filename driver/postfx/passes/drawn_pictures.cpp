/*
 * Keeps a copy of the contents of surfaces that effects draw into, so that they can be given back
 * later. Keep fills the copy and puts the picture on the list changed_, which EndChanges empties
 * again. Rotate settles which surfaces count as being on display, and for those PlaceOf leads to
 * the copy instead.
 */
#include "driver/postfx/passes/drawn_pictures.h"

namespace postfx {

void DrawnPictures::Prepare(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface) {
    D3D11DDIARG_CREATERESOURCE copy = creation;
    // The copy is only ever read by shaders and filled later, so it takes over neither initial
    // contents nor the role of a primary.
    copy.pInitialDataUP = nullptr;
    copy.BindFlags = D3D10_DDI_BIND_SHADER_RESOURCE;
    copy.MiscFlags &= kProtectedContents;
    copy.pPrimaryDesc = nullptr;
    pictures_.Add(surface, std::make_unique<DrawnPicture>(device_), [&](DrawnPicture& picture) {
        picture.kept = picture.objects.Create(copy);
        return picture.objects.AreComplete();
    });
}

bool DrawnPictures::Keep(D3D10DDI_HRESOURCE surface) {
    DrawnPicture* const picture = pictures_.Find(surface);
    if (!picture || picture->isOnDisplay) return false;
    device_.CatchUp();
    if (!device_.core.keepContents(device_.hDevice, surface, picture->kept)) return false;
    // Reached only if the contents were kept, so EndChanges never gives back a copy that wasn't
    // filled.
    picture->surface = surface;
    picture->EnterBefore(changed_);
    return true;
}

bool DrawnPictures::GiveBack(D3D10DDI_HRESOURCE surface, GivenBackTo whom) const {
    return device_.core.giveContentsBack(device_.hDevice, surface, whom);
}

void DrawnPictures::EndChanges(bool areFlipped) {
    device_.CatchUp();
    while (HaveChanged()) {
        auto& picture = static_cast<DrawnPicture&>(*changed_.next);
        // Must happen in each round, as the loop ends only when the list is empty.
        picture.Leave();
        GiveBack(picture.surface, areFlipped ? GivenBackTo::ThisDevice : GivenBackTo::Everybody);
    }
}

void DrawnPictures::Rotate(std::span<const D3D10DDI_HRESOURCE> surfaces) {
    pictures_.Rotate(surfaces);
    bool haveAll = true;
    for (const D3D10DDI_HRESOURCE surface : surfaces) {
        DrawnPicture* const picture = pictures_.Find(surface);
        haveAll &= picture != nullptr;
        if (!picture) continue;
        // With surfaces A, B and C, A goes back to everybody and is not on display. B and C go
        // back to nobody, and count as on display if that succeeds.
        const bool isNext = surface == surfaces.front();
        const bool isAway = GiveBack(surface, isNext ? GivenBackTo::Everybody : GivenBackTo::Nobody);
        picture->isOnDisplay = isAway && !isNext;
    }
    // With effects in some of its buffers alone, a window would flicker.
    if (!haveAll) std::ranges::for_each(surfaces, [&](D3D10DDI_HRESOURCE surface) { ForgetUnlessOnDisplay(surface); });
}

D3D10DDI_HRESOURCE DrawnPictures::PlaceOf(D3D10DDI_HRESOURCE surface) {
    const DrawnPicture* const picture = pictures_.Find(surface);
    return picture && picture->isOnDisplay ? picture->kept : surface;
}

}  // namespace postfx
