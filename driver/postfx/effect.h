// What a person switches on for every application: something is done to each picture before it is shown. An effect
// works on a table of device functions, like an application in miniature.
#pragma once

#include "ddi/resource_records.h"

#include <atomic>
#include <span>

namespace postfx {

// How a surface comes to the display.
struct Showing {
    D3D10DDI_HRESOURCE surface;
    bool isFlip;
    bool isPlane;  // of several that the display puts together
};

class Effect {
public:
    virtual ~Effect() = default;

    // A surface was created, or is about to be destroyed. What the effect makes beside it may be on the display by then
    // and stays until the next present is over. Any thread may call these.
    virtual void Prepare(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface) = 0;
    virtual void Forget(D3D10DDI_HRESOURCE surface) = 0;

    // Answers what to show instead of the surface, or the surface itself.
    virtual D3D10DDI_HRESOURCE Run(const Showing& showing) = 0;

    // Only a part of its last run may have been carried out.
    virtual void HearOfFailure() {}

    // The application's buffers change places: each gets the memory of the next one.
    virtual void Rotate(std::span<const D3D10DDI_HRESOURCE>) {}
    virtual void EndPresent() {}

    // Whether others than the application's own surfaces are shown by now.
    virtual bool ReplacesSurfaces() const { return false; }

    virtual void ChangeDisplayMode() {}

    // The driver asks for state. An effect whose calls go past the device's own names says here what it has bound.
    virtual void NoteBindings() {}

    // After an error of its own it doesn't run again. What it has made goes as soon as the display can do without.
    void TurnOff() { isOff_ = true; }
    bool IsOff() const { return isOff_; }

private:
    std::atomic<bool> isOff_ = false;
};

}  // namespace postfx
