// Effects that change a surface itself: compute shaders read it, and write it once nobody reads it any more. What the
// application has drawn there is kept before (drawn_pictures.h).
#pragma once

#include "driver/postfx/effect.h"
#include "driver/postfx/passes/drawn_pictures.h"

#include <array>
#include <utility>

namespace postfx {

class InPlaceEffect : public Effect {
public:
    // What shaders want of a surface beside its own uses.
    static constexpr UINT kBinds = D3D10_DDI_BIND_SHADER_RESOURCE | D3D11_DDI_BIND_UNORDERED_ACCESS;

    static bool IsMeant(const D3D11DDIARG_CREATERESOURCE& creation) {
        return creation.BindFlags & D3D10_DDI_BIND_PRESENT && creation.ArraySize <= 2 && creation.SampleDesc.Count <= 1;
    }

    // What was copied there is a video's: it is shown as it is.
    virtual void SkipOnce(D3D10DDI_HRESOURCE surface) = 0;
};

// What there is of each surface, whatever the effect.
struct InPlaceSurface {
    explicit InPlaceSurface(Device& device) : objects(device) {}

    struct Slice {
        D3D10DDI_HSHADERRESOURCEVIEW read;
        D3D11DDI_HUNORDEREDACCESSVIEW write;
    };

    D3D10DDI_HRESOURCE texture{};
    UINT width = 0, height = 0;
    DXGI_FORMAT format = DXGI_FORMAT_UNKNOWN;
    std::vector<Slice> slices;
    bool isSkipped = false;
    Objects objects;
};

// False for a surface that shaders can't reach as they should.
bool Describe(const Device& device, const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface,
              InPlaceSurface& described);

// An effect whose surfaces have more than that. It says how they are made and processed.
template <class Surface>
class InPlaceEffectOn : public InPlaceEffect {
public:
    void Prepare(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface) override {
        if (IsOff() || !IsMeant(creation)) return;
        surfaces_.Add(surface, std::make_unique<Surface>(device_), [&](Surface& prepared) {
            return Describe(device_, creation, surface, prepared) && MakeWorkspace(prepared) &&
                   prepared.objects.AreComplete();
        });
    }
    void Forget(D3D10DDI_HRESOURCE surface) override { surfaces_.Take(surface); }

    void EndPresent() override {
        if (!IsOff()) return;
        surfaces_.RetireAll();
        surfaces_.DestroyRetired();
    }

    D3D10DDI_HRESOURCE Run(const Showing& showing) override {
        Surface* const surface = showing.isPlane ? nullptr : surfaces_.Find(showing.surface);
        if (surface && !std::exchange(surface->isSkipped, false) && drawn_.Keep(showing.surface)) Process(*surface);
        return showing.surface;
    }
    void SkipOnce(D3D10DDI_HRESOURCE hSurface) override {
        if (Surface* const surface = surfaces_.Find(hSurface)) surface->isSkipped = true;
    }

protected:
    InPlaceEffectOn(Device& device, DrawnPictures& drawn) : device_(device), drawn_(drawn) {}

    virtual bool MakeWorkspace(Surface& surface) = 0;
    virtual void Process(Surface& surface) = 0;

    Device& device_;

private:
    DrawnPictures& drawn_;
    Surfaces<Surface> surfaces_;
};

// --- formats -------------------------------------------------------------------------------------------------------

constexpr bool IsSrgb(DXGI_FORMAT format) {
    return format == DXGI_FORMAT_R8G8B8A8_UNORM_SRGB || format == DXGI_FORMAT_B8G8R8A8_UNORM_SRGB ||
           format == DXGI_FORMAT_B8G8R8X8_UNORM_SRGB;
}

// Whether shaders can store colours in R10G10B10A2. If not, they write numbers.
bool StoresTenBits(const Device& device);

// As which shaders write a surface: they can't store every format.
DXGI_FORMAT WrittenFormat(const Device& device, DXGI_FORMAT format);

// --- workspaces ----------------------------------------------------------------------------------------------------

struct WorkTexture {
    D3D10DDI_HRESOURCE texture{};
    D3D11DDI_HUNORDEREDACCESSVIEW write{};
};
WorkTexture MakeTexture(Objects& objects, UINT width, UINT height, DXGI_FORMAT format, DXGI_FORMAT viewedAs);

D3D11DDI_HUNORDEREDACCESSVIEW MakeStructuredBuffer(Objects& objects, UINT elements, UINT stride);

}  // namespace postfx
