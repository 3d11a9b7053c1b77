// Shows finished surfaces. The driver copies nothing: it does what is still owed to them, submits the batch that drew
// them, and hands their memory to DXGI.
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/cmdbuf/predication_off.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/dxgi/present_pacing.h"
#include "driver/core/dxgi/present_steps.h"
#include "driver/core/passes/settling.h"
#include "kernel_driver/escapes.h"

#include <span>

namespace CORE {
namespace {

using PresentSurface = DXGI_DDI_PRESENT_SURFACE;

// What Present and Present1 have in common. The span owns nothing, so the array behind it has to
// live until Show returns.
struct PresentRequest {
    std::span<const PresentSurface> surfaces;  // the last one is shown
    D3D10DDI_HRESOURCE hDestination;
    void* dxgiContext;
    UINT flags;
};

// Prepares all the surfaces, though only the last is shown, and stops at the first that fails. The
// predicate has to be off for PrepareToShow.
HRESULT PrepareForDisplay(Device& device, std::span<const PresentSurface> surfaces, Resource* destination) {
    const ScopedPredicationOff predicationOff(device);
    if (destination) SettleMemory(device, *destination);  // else it would undo the present later
    for (const PresentSurface& surface : surfaces)
        if (const HRESULT hr = PrepareToShow(device, surface); Failed(hr)) return hr;
    return S_OK;
}

HRESULT Show(Device& device, const PresentRequest& request) {
    Resource* const destination = ResourceFrom(request.hDestination);
    // Having no destination is fine and becomes a zero handle below. One without memory in its
    // main allocation is refused before anything is recorded.
    if (destination && !destination->main.hAllocation) return E_INVALIDARG;
    if (const HRESULT hr = PrepareForDisplay(device, request.surfaces, destination); Failed(hr)) return hr;

    // Calling back() on an empty span is undefined. The empty surface names no resource, so the
    // steps for a source are skipped and its handle stays 0.
    const PresentSurface shown = request.surfaces.empty() ? PresentSurface{} : request.surfaces.back();
    Resource* const source = ResourceFrom(shown.hSurface);
    GpuAllocation* const memory = source ? &ShownMemory(*source, shown.SubResourceIndex) : nullptr;
    if (memory) AnnounceFlip(device, *memory, request.flags & kPresentFlipWithNoWait);
    // Before the submission, so that the comparison goes out with the commands that drew the
    // picture. The answer waits in the pacing object for Sleep.
    if (source && device.pacing) device.pacing->Watch(device, *source, shown.SubResourceIndex);
    // A failure is reported, but the present goes on.
    if (const HRESULT hr = SubmitForPresent(device); Failed(hr)) ReportError(device, hr, ErrorSite::Present);

    if (memory) ReferencePresented(device, *memory);
    if (destination) ReferencePresented(device, destination->main, true);
    if (const HRESULT hr = WaitForPaging(device); Failed(hr)) return hr;

    DXGIDDICB_PRESENT present{.hSrcAllocation = memory ? memory->hAllocation : 0,
                              .hDstAllocation = destination ? destination->main.hAllocation : 0,
                              .pDXGIContext = request.dxgiContext,
                              .hContext = device.hContext};
    // The steps after this run whether or not DXGI accepted the present, and its result is
    // returned last.
    const HRESULT hr = device.runtime.dxgi.pfnPresentCb(device.runtime.hRTDevice, &present);
    LetRuntimeCatchUp(device);
    EndReleasedObjects(device, EndsOf::Some);
    // At the very end, so that the picture has been handed over before the thread sleeps.
    if (device.pacing) device.pacing->Sleep();
    return hr;
}

}  // namespace

HRESULT DDI_CALL Present(DXGI_DDI_ARG_PRESENT* arguments) {
    if (!arguments) return S_OK;
    const PresentSurface surface{arguments->hSurfaceToPresent, arguments->SrcSubResourceIndex};
    return Show(DeviceFrom(arguments->hDevice),
                {{&surface, 1}, arguments->hDstResource, arguments->pDXGIContext, arguments->Flags});
}

HRESULT DDI_CALL Present1(DXGI_DDI_ARG_PRESENT1* arguments) {
    if (!arguments) return S_OK;
    // Refused here, since Show takes an empty list for a present without a source.
    if (!arguments->phSurfacesToPresent || arguments->SurfacesToPresent == 0) return E_INVALIDARG;
    return Show(DeviceFrom(arguments->hDevice), {{arguments->phSurfacesToPresent, arguments->SurfacesToPresent},
                                                 arguments->hDstResource,
                                                 arguments->pDXGIContext,
                                                 arguments->Flags});
}

// An unanswered question is no error for the runtime: both durations become 0 and the call
// succeeds.
HRESULT DDI_CALL CheckPresentDurationSupport(DXGI_DDI_ARG_CHECKPRESENTDURATIONSUPPORT* arguments) {
    if (!arguments) return S_OK;
    PresentDurationQuery query{.vidPnTargetId = arguments->VidPnTargetId,
                               .desiredDuration = arguments->DesiredPresentDuration};
    Device& device = DeviceFrom(arguments->hDevice);
    const HRESULT hr = SendEscape(device, 0, &query, sizeof query, device.hContext);
    const bool answered = Succeeded(hr);
    arguments->ClosestSmallerDuration = answered ? query.closestSmaller : 0;
    arguments->ClosestLargerDuration = answered ? query.closestLarger : 0;
    return answered ? hr : S_OK;
}

}  // namespace CORE
