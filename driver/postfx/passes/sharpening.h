// Sharpens a picture by a strength that the person chose.
#pragma once

#include "driver/postfx/passes/in_place_effect.h"

namespace postfx {

struct SharpenedSurface : InPlaceSurface {
    using InPlaceSurface::InPlaceSurface;

    WorkTexture sharpened;
};

class Sharpening : public InPlaceEffectOn<SharpenedSurface> {
public:
    // The least is visible, too.
    Sharpening(Device& device, DrawnPictures& drawn, uint32_t percent);

    bool IsReady() const { return objects_.AreComplete(); }

private:
    bool MakeWorkspace(SharpenedSurface& surface) override;
    void Process(SharpenedSurface& surface) override;

    Objects objects_;
    const D3D10DDI_HRESOURCE strength_;
    const D3D10DDI_HSHADER sharpen_, sharpenSrgb_;
};

}  // namespace postfx
