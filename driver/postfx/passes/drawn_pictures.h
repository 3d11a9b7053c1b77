// What an application has drawn stays its own. Effects that work in its surfaces change pictures that it may show once
// more, draw on or copy from: each is kept before, and given back as soon as the display can do without the surface.
#pragma once

#include "driver/common/ring_place.h"
#include "driver/postfx/objects.h"
#include "driver/postfx/surfaces.h"

namespace postfx {

// Beside a surface.
struct DrawnPicture : RingPlace {
    explicit DrawnPicture(Device& device) : objects(device) {}
    ~DrawnPicture() { Leave(); }

    D3D10DDI_HRESOURCE surface{}, kept{};
    bool isOnDisplay = false;  // and so not given back: copies have to know without waiting for the core
    Objects objects;
};

class DrawnPictures {
public:
    explicit DrawnPictures(Device& device) : device_(device) {}

    void Prepare(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface);
    // Before the surface is destroyed: in the core, what a texture held goes before it.
    void Forget(D3D10DDI_HRESOURCE surface) { pictures_.Take(surface); }
    void Clear() { pictures_.Clear(); }

    // For a surface that nobody changes any more: it has its own picture then.
    void ForgetUnlessOnDisplay(D3D10DDI_HRESOURCE surface) {
        if (PlaceOf(surface).pDrvPrivate == surface.pDrvPrivate) Forget(surface);
    }

    // Whether there is a place for its picture.
    bool CanKeep(D3D10DDI_HRESOURCE surface) { return pictures_.Find(surface) != nullptr; }

    // For whoever is about to change the surface. False if nobody may: the picture can't be kept, or the display still
    // has it, with all that was done to it.
    bool Keep(D3D10DDI_HRESOURCE surface);

    // Then this has to follow, once others have copied the surfaces, or once they were flipped.
    bool HaveChanged() const { return !changed_.IsAlone(); }
    void EndChanges(bool areFlipped);

    // The application's buffers have just changed places, for which the core has caught up. The first one is drawn to
    // next. The others may be on the display, and the application only reads them.
    void Rotate(std::span<const D3D10DDI_HRESOURCE> surfaces);

    // Where to read what the application has drawn.
    D3D10DDI_HRESOURCE PlaceOf(D3D10DDI_HRESOURCE surface);

private:
    bool GiveBack(D3D10DDI_HRESOURCE surface, GivenBackTo whom) const;

    Device& device_;
    Surfaces<DrawnPicture> pictures_;
    RingPlace changed_;
};

}  // namespace postfx
