// Smooths the edges of a picture, whatever drew it: it looks for steps in lines and blends the pixels beside them.
#pragma once

#include "driver/postfx/kernels/anti_aliasing_kernels.h"
#include "driver/postfx/passes/in_place_effect.h"

namespace postfx {

struct AntiAliasedSurface : InPlaceSurface {
    using InPlaceSurface::InPlaceSurface;

    ColorRange range = ColorRange::UpToTwo;
    ColorStore store = ColorStore::Plain;
    std::array<D3D11DDI_HUNORDEREDACCESSVIEW, 5> work{};  // edges, corners, quads, items and the first one of each quad
};

class AntiAliasing : public InPlaceEffectOn<AntiAliasedSurface> {
public:
    AntiAliasing(Device& device, DrawnPictures& drawn);

    // Without its shaders it can do nothing.
    bool IsReady() const { return objects_.AreComplete(); }

    void HearOfFailure() override { mayHaveCounted_ = true; }

private:
    bool MakeWorkspace(AntiAliasedSurface& surface) override;
    void Process(AntiAliasedSurface& surface) override;

    void BindForWriting(const AntiAliasedSurface& surface, D3D11DDI_HUNORDEREDACCESSVIEW picture);

    Objects objects_;
    const D3D10DDI_HSHADER findEdges_, countWork_;
    const std::array<D3D10DDI_HSHADER, 2> blendLines_;
    const std::array<D3D10DDI_HSHADER, 4> storeColors_;
    const D3D10DDI_HRESOURCE control_;
    const D3D11DDI_HUNORDEREDACCESSVIEW controlView_;
    bool mayHaveCounted_ = false;  // something that no run will come to
};

}  // namespace postfx
