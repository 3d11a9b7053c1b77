// Post-processing: the steps that tell a device's effects of surfaces, and have them at work before these are shown.
#pragma once

#include "driver/common/made_objects.h"
#include "driver/layers/profile/effects.h"
#include "driver/layers/profile/steps.h"
#include "driver/layers/profile/wrappers/resource_block.h"

#include <vector>

// These steps wrap calls on resources, presents, copies and state, so that the device's
// DeviceEffects object knows the surfaces and can put others in their place. Creation adapts the
// description and then prepares the finished resource; destruction first has it forgotten. At a
// present, a turn swaps surfaces in a copy of the record, the copy goes on, and EndPresent closes
// the matter. Copies read from what PictureOf names. Steps with this IsWanted dereference
// next.device.effects without a test, so it may hold only where that object exists.
struct ForEffects {
    static bool IsWanted(const Profile& profile) { return profile.features.HasAnyOf(kEffects); }
};

// --- surfaces ------------------------------------------------------------------------------------------------------

// Makes a resource as the effects need it, and no other step its own.
struct CreatesForEffects : ForEffects {
    static void Call(const auto& next, const D3D11DDIARG_CREATERESOURCE* creation, D3D10DDI_HRESOURCE hResource,
                     RuntimeHandle hRTResource) {
        if (!creation) return next(creation, hResource, hRTResource);
        D3D11DDIARG_CREATERESOURCE changed = *creation;
        const ProfileDevice& device = next.device;
        // Where Change says yes, the altered copy goes straight to the next layer, past any step
        // that follows this one. Otherwise the caller's own record goes on and the copy is
        // dropped.
        if (device.effects->Change(changed))
            device.next.pfnCreateResource(device.hDevice, &changed, hResource, hRTResource);
        else
            next(creation, hResource, hRTResource);
    }
};

struct PreparesEffects : ForEffects {
    static void Call(const auto& next, const D3D11DDIARG_CREATERESOURCE* creation, D3D10DDI_HRESOURCE hResource,
                     RuntimeHandle hRTResource) {
        next(creation, hResource, hRTResource);
        ResourceBlock* const block = BlockOf(next.device, hResource);
        if (!block) return;
        // Change runs again on a fresh copy, so that Prepare gets the description with which the
        // resource was really made. This needs Change to give the same result for the same
        // creation.
        D3D11DDIARG_CREATERESOURCE made = *creation;
        next.device.effects->Change(made);
        // The application's own flags, not the changed ones: ProcessesCopied later looks in them
        // for the cross-adapter bit.
        block->miscFlags = creation->MiscFlags;
        next.device.effects->Prepare(made, hResource);
    }
};

struct ForgetsSurface : ForEffects {
    static void Call(const auto& next, D3D10DDI_HRESOURCE hResource) {
        // Before the call, as the handle means nothing once the resource is destroyed.
        if (IsMade(hResource)) next.device.effects->Forget(hResource);
        next(hResource);
    }
};

struct RotatesSurfaces : ForEffects {
    static HRESULT Call(const auto& next, DXGI_DDI_ARG_ROTATE_RESOURCE_IDENTITIES* record) {
        const HRESULT hr = next(record);
        // Only after success, or the effects would have surfaces exchanged that the driver left in
        // place.
        if (Succeeded(hr)) next.device.effects->Rotate({record->phResources, record->Resources});
        return hr;
    }
};

// --- presents ------------------------------------------------------------------------------------------------------

// A copy of a present's record with all surfaces that it names, so that others can be shown instead.
template <class Record>
struct OwnPresent;
template <>
struct OwnPresent<DXGI_DDI_ARG_PRESENT> {
    explicit OwnPresent(const DXGI_DDI_ARG_PRESENT& from) : record(from) {}
    void ForEach(auto visit) { visit(record.hSurfaceToPresent); }

    static constexpr bool kHasPlanes = false;
    DXGI_DDI_ARG_PRESENT record;
};
template <>
struct OwnPresent<DXGI_DDI_ARG_PRESENT1> {
    // Copying the record copies only the pointer to the caller's array, so the entries are copied
    // too and the pointer is set to them. As it then points into this object, the object must be
    // built in place and not copied.
    explicit OwnPresent(const DXGI_DDI_ARG_PRESENT1& from) : record(from) {
        if (from.phSurfacesToPresent)
            surfaces.assign(from.phSurfacesToPresent, from.phSurfacesToPresent + from.SurfacesToPresent);
        record.phSurfacesToPresent = surfaces.data();
    }
    void ForEach(auto visit) {
        for (DXGI_DDI_PRESENT_SURFACE& surface : surfaces) visit(surface.hSurface);
    }

    static constexpr bool kHasPlanes = false;
    DXGI_DDI_ARG_PRESENT1 record;
    std::vector<DXGI_DDI_PRESENT_SURFACE> surfaces;
};
template <class Plane>
struct OwnPresent<DxgiPresentPlanes<Plane>> {
    explicit OwnPresent(const DxgiPresentPlanes<Plane>& from) : record(from) {
        if (from.pPresentPlanes) planes.assign(from.pPresentPlanes, from.pPresentPlanes + from.PresentPlaneCount);
        record.pPresentPlanes = planes.data();
    }
    void ForEach(auto visit) {
        // Planes that aren't enabled keep their resource and are never visited.
        for (Plane& plane : planes)
            if (plane.Enabled) visit(plane.hResource);
    }

    static constexpr bool kHasPlanes = true;
    DxgiPresentPlanes<Plane> record;
    std::vector<Plane> planes;
};

struct RunsEffects : ForEffects {
    template <class Record>
    static HRESULT Call(const auto& next, Record* record) {
        DeviceEffects& effects = *next.device.effects;
        // Optional, so that it can be built inside the try block and still outlive it.
        std::optional<OwnPresent<Record>> present;
        try {
            present.emplace(*record);
        } catch (const std::bad_alloc&) {
            // Without memory for the copy, the present goes on with the caller's record and
            // without effects, rather than fail.
            return next(record);
        }
        const bool isFlip = record->Flags & kPresentFlip;
        {
            // The inner block destroys the turn before the present goes on, so state callbacks
            // during the present don't fall into it.
            DeviceEffects::Turn turn(effects);
            present->ForEach([&](D3D10DDI_HRESOURCE& surface) {
                // Show's answer lands in the copied record only; the caller's stays as it was.
                // Empty handles are passed over.
                if (surface.pDrvPrivate) surface = turn.Show({surface, isFlip, OwnPresent<Record>::kHasPlanes});
            });
        }
        const HRESULT hr = next(&present->record);
        // True only for a flip that went through; a failed flip and a present without the flip
        // flag both give false.
        effects.EndPresent(isFlip && Succeeded(hr));
        return hr;
    }
};

struct EndsPresent : ForEffects {
    static HRESULT Call(const auto& next, auto* record) {
        const HRESULT hr = next(record);
        next.device.effects->EndPresent(false);
        return hr;
    }
};

struct ChangesDisplayMode : ForEffects {
    static HRESULT Call(const auto& next, DXGI_DDI_ARG_SETDISPLAYMODE* record) {
        // Told before the mode changes, and so even if the call then fails.
        next.device.effects->ChangeDisplayMode();
        return next(record);
    }
};

// While others are shown instead, the display can't take its picture from the application's surfaces.
struct RefusesDirectFlips : ForEffects {
    static void Call(const auto& next, D3D10DDI_HRESOURCE one, D3D10DDI_HRESOURCE other, UINT flags,
                     BOOL* isSupported) {
        if (next.device.effects->ReplaceSurfaces())
            *isSupported = FALSE;
        else
            next(one, other, flags, isSupported);
    }
};

struct DescribesScanout {
    static bool IsWanted(const Profile& profile) { return profile.Has(Feature::DisplayProcessing); }
    static void Call(const auto& next, UINT first, UINT second, UINT third, UINT fourth, UINT* caps) {
        next(first, second, third, fourth, caps);
        // Clears bit 1, sets bit 0 and keeps the rest: 6 becomes 5.
        if (caps) *caps = (*caps & ~2u) | 1u;
    }
};

// --- copies --------------------------------------------------------------------------------------------------------

struct SkipsVideos : ForEffects {
    static void Call(const auto& next, D3D10DDI_HRESOURCE hDst, auto... others) {
        DeviceEffects& effects = *next.device.effects;
        if (effects.ExpectsVideos()) effects.SkipOnce(hDst);
        next(hDst, others...);
    }
};

struct CopiesWhatWasDrawn : ForEffects {
    static void Call(const auto& next, D3D10DDI_HRESOURCE hDst, D3D10DDI_HRESOURCE hSrc) {
        next(hDst, next.device.effects->PictureOf(hSrc));
    }
    template <class Record>
    static HRESULT Call(const auto& next, Record* record) {
        // The source is exchanged in a copy, since the record belongs to the caller.
        Record own = *record;
        own.hSrcResource = next.device.effects->PictureOf(own.hSrcResource);
        return next(&own);
    }
};

// Some surfaces are shown by way of a copy.
struct ProcessesCopied : ForEffects {
    static void Call(const auto& next, D3D10DDI_HRESOURCE hDst, UINT dstSubresource, UINT x, UINT y, UINT z,
                     D3D10DDI_HRESOURCE hSrc, auto... others) {
        DeviceEffects& effects = *next.device.effects;
        const ResourceBlock* const block = BlockOf(next.device, hDst);
        // Takes all three: a destination with a block, the cross-adapter flag in its creation, and
        // a source that the effects may change.
        const bool isShown = block && block->miscFlags & kResourceMiscCrossAdapter && effects.MayChange(hSrc);
        if (effects.ExpectsVideos())
            effects.SkipOnce(hDst);
        else if (isShown)
            DeviceEffects::Turn(effects).Process(hSrc);
        // A shown source is copied itself, since Process has worked on it; the temporary turn
        // ended with its statement. For other copies PictureOf chooses the source.
        next(hDst, dstSubresource, x, y, z, isShown ? hSrc : effects.PictureOf(hSrc), others...);
        effects.EndShowing(false);
    }
};

// --- state ---------------------------------------------------------------------------------------------------------

template <uint32_t slot>
struct AnswersForEffects : ForEffects {
    static void Call(const auto& next, auto... range) {
        DeviceEffects& effects = *next.device.effects;
        // Outside a turn the question goes on as usual. Within one, the effects answer and next is
        // not called.
        if (!effects.HaveTurn()) return next(range...);
        // A callback without a range asks for all of the state, so it is sent from slot 0 on.
        if constexpr (sizeof...(range) == 0)
            effects.SendState<slot>(0, kAllSlots);
        else
            effects.SendState<slot>(range...);
    }
};
