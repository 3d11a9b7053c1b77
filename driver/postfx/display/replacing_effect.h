// Effects that leave the application's surface as it is, and have another one shown with the result.
#pragma once

#include "driver/postfx/display/display_processing.h"
#include "driver/postfx/objects.h"
#include "driver/postfx/surfaces.h"

#include <utility>

namespace postfx {

// What there is beside each surface, whatever the effect.
struct ReplacedSurface {
    explicit ReplacedSurface(Device& device) : ofSurface(device), ofResult(device) {}

    D3D10DDI_HSHADERRESOURCEVIEW picture{};
    D3D10DDI_HRESOURCE result{};
    Objects ofSurface;  // its views, which go with it
    Objects ofResult;   // may still be on the display then
};

// Whether the display can take its picture from such a surface.
bool IsForDisplay(const D3D11DDIARG_CREATERESOURCE& creation, uint32_t interfaceVersion);

// A view of the surface, and another one like it that can also be bound in these ways.
void MakeResult(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface, DXGI_FORMAT viewedAs,
                UINT binds, ReplacedSurface& replaced);

HRESULT RotateResults(const Device& device, std::span<const D3D10DDI_HRESOURCE> results);

template <class Surface>
class ReplacingEffect : public Effect {
public:
    void Prepare(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface) override {
        if (IsOff() || !IsForDisplay(creation, interfaceVersion_)) return;
        try {
            surfaces_.Add(surface, std::make_unique<Surface>(device_), [&](Surface& replaced) {
                if (!Make(creation, surface, replaced)) return false;
                if (!replaced.ofSurface.AreComplete() || !replaced.ofResult.AreComplete()) TurnOff();
                return true;
            });
        } catch (...) {
            TurnOff();
        }
    }

    void Forget(D3D10DDI_HRESOURCE surface) override {
        std::unique_ptr<Surface> replaced = surfaces_.Take(surface);
        if (!replaced) return;
        replaced->ofSurface.Clear();
        surfaces_.Retire(std::move(replaced));
    }

    // Each result gets the memory of the next one, too: what is on the display isn't written.
    void Rotate(std::span<const D3D10DDI_HRESOURCE> surfaces) override {
        if (IsOff()) return;
        std::vector<D3D10DDI_HRESOURCE> results;
        for (const D3D10DDI_HRESOURCE surface : surfaces)
            if (const Surface* const replaced = surfaces_.Find(surface)) results.push_back(replaced->result);
        if (results.size() == surfaces.size() && Failed(RotateResults(device_, results))) TurnOff();
    }

    // After a failure all go, once a present has shown none of them: it may come from another thread, and too late for
    // this one.
    void EndPresent() override {
        if (std::exchange(isOver_, IsOff())) surfaces_.RetireAll();
        surfaces_.DestroyRetired();
    }

protected:
    ReplacingEffect(Device& device, uint32_t interfaceVersion) : device_(device), interfaceVersion_(interfaceVersion) {}

    // False for a surface that the effect leaves alone. What can't be created ends all processing of the device.
    virtual bool Make(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface, Surface& replaced) = 0;

    Surface* Find(D3D10DDI_HRESOURCE surface) { return IsOff() ? nullptr : surfaces_.Find(surface); }

    Device& device_;

private:
    const uint32_t interfaceVersion_;
    bool isOver_ = false;  // since the last present
    Surfaces<Surface> surfaces_;
};

}  // namespace postfx
