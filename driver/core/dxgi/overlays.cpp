// Several planes that the display hardware shows at once.
#include "driver/core/cmdbuf/predication_off.h"
#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/dxgi/present_steps.h"
#include "driver/core/resources/resource.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/escapes.h"

#include <span>

namespace CORE {

// --- what they can do ------------------------------------------------------------------------------------------------

// A display that doesn't answer has none.
HRESULT DDI_CALL GetMultiplaneOverlayCaps(DXGI_DDI_ARG_GETMULTIPLANEOVERLAYCAPS* arguments) {
    if (!arguments) return S_OK;
    OverlayCapsEscape query{.vidPnSourceId = arguments->VidPnSourceId,
                            .maxPlanes = arguments->MaxPlanes,
                            .groups = arguments->NumCapabilityGroups};
    // The answer comes back in the record that carried the question, so its counts are used only
    // when the escape succeeds.
    const bool answered = Succeeded(SendEscape(DeviceFrom(arguments->hDevice), 0, &query, sizeof query));
    arguments->MaxPlanes = answered ? query.maxPlanes : 0;
    arguments->NumCapabilityGroups = answered ? query.groups : 0;
    return S_OK;
}

HRESULT DDI_CALL GetMultiplaneOverlayGroupCaps(DXGI_DDI_ARG_GETMULTIPLANEOVERLAYGROUPCAPS* arguments) {
    if (!arguments) return S_OK;
    OverlayGroupCapsEscape query{
        .vidPnSourceId = arguments->VidPnSourceId, .group = arguments->GroupIndex, .maxPlanes = arguments->MaxPlanes};
    const HRESULT hr = SendEscape(DeviceFrom(arguments->hDevice), 0, &query, sizeof query);
    if (Failed(hr)) return hr;
    // A ratio with a zero on either side counts as not given and becomes 1, which means no scaling
    // and avoids a division by zero; 3 over 2 gives 1.5.
    const auto factor = [](OverlayGroupCapsEscape::Ratio ratio) {
        const bool isGiven = ratio.numerator != 0 && ratio.denominator != 0;
        return isGiven ? static_cast<float>(ratio.numerator) / static_cast<float>(ratio.denominator) : 1.0f;
    };
    arguments->MaxPlanes = query.maxPlanes;
    arguments->MaxStretchFactor = factor(query.stretch);
    arguments->MaxShrinkFactor = factor(query.shrink);
    arguments->OverlayCaps = query.caps;
    return S_OK;
}

namespace {

using ColorSpaces = uint32_t;  // one bit for each of DXGI's numbers
// 0x7 sets bits 0 to 2 and 0x3E0 sets bits 5 to 9, so kYCbCr covers DXGI's color spaces 5 to 9.
constexpr ColorSpaces kRgb = 0x7, kYCbCr = 0x3E0;
constexpr ColorSpaces kHdr10 = 1 << 12;
constexpr ColorSpaces kStudioYCbCr = 1 << 8 | 1 << 10;

// An empty mask means that the format can't be shown in any color space. The RGB formats have
// theirs on each adapter, while the video formats depend on the adapter's abilities or on the
// family.
ColorSpaces ColorSpacesOf(const Device& device, DXGI_FORMAT format) {
    const AdapterInfo& info = device.info;
    switch (format) {
        case DXGI_FORMAT_R10G10B10A2_UNORM: {
            // HDR10 comes on top of RGB and needs all three conditions; without them the format is
            // still offered for RGB.
            const bool showsHdr = info.Has(adapter_info::kHdrOverlays) && info.Has(adapter_info::kHdr10Overlays);
            return kRgb | (showsHdr && device.runtime.interfaceVersion == kInterface22 ? kHdr10 : 0);
        }
        case DXGI_FORMAT_R16G16B16A16_FLOAT:
        case DXGI_FORMAT_R8G8B8A8_UNORM:
        case DXGI_FORMAT_R8G8B8A8_UNORM_SRGB:
        case DXGI_FORMAT_B8G8R8A8_UNORM:
        case DXGI_FORMAT_B8G8R8A8_UNORM_SRGB:
            return kRgb;
        case DXGI_FORMAT_NV12:
            return info.Has(adapter_info::kNv12Decode) ? kYCbCr : 0;
        case DXGI_FORMAT_YUY2:
            return info.Has(adapter_info::kYuy2Decode) ? kYCbCr : 0;
        case DXGI_FORMAT_Y210:
        case DXGI_FORMAT_Y216:
            return kFamily == Family::Kin11 ? kStudioYCbCr : 0;
        default:
            return 0;
    }
}

}  // namespace

HRESULT DDI_CALL
CheckMultiplaneOverlayColorSpaceSupport(DXGI_DDI_ARG_CHECKMULTIPLANEOVERLAYCOLORSPACESUPPORT* arguments) {
    if (!arguments) return S_OK;
    const ColorSpaces supported = ColorSpacesOf(DeviceFrom(arguments->hDevice), arguments->Format);
    // Shifting a 32-bit mask by 32 or more is undefined, hence the range check first. For NV12 and
    // color space 8, 0x3E0 >> 8 is 3, whose lowest bit says yes; for 10 the shift leaves 0.
    arguments->Supported = arguments->ColorSpace < 32 && supported >> arguments->ColorSpace & 1;
    return S_OK;
}

// --- showing them ----------------------------------------------------------------------------------------------------

namespace {

using OverlayPresent = DXGIDDICB_PRESENT_MULTIPLANE_OVERLAY;

// Fills one entry for each plane, at the plane's own index. A disabled plane, or one without a
// resource, is skipped and its entry keeps its initial zeros, so that later planes don't move up.
// The first failure ends the loop, with the planes before it already prepared.
template <class Planes>
HRESULT PreparePlanes(Device& device, const Planes& arguments, OverlayPresent& present) {
    const ScopedPredicationOff predicationOff(device);
    for (UINT i = 0; i < arguments.PresentPlaneCount; ++i) {
        const auto& plane = arguments.pPresentPlanes[i];
        Resource* const resource = plane.Enabled ? ResourceFrom(plane.hResource) : nullptr;
        if (!resource) continue;
        if (const HRESULT hr = PrepareToShow(device, {plane.hResource, plane.SubResourceIndex}); Failed(hr)) return hr;
        // Only after PrepareToShow, which has checked the subresource index and that there is
        // memory behind it.
        GpuAllocation& memory = ShownMemory(*resource, plane.SubResourceIndex);
        AnnounceFlip(device, memory, arguments.Flags & kPresentFlipWithNoWait);
        ReferencePresented(device, memory);
        // Subresources are counted only within the main allocation; a resolve surface or another
        // separate allocation is named by its own handle and index 0.
        present.AllocationInfo[i] = {memory.hAllocation, &memory == &resource->main ? plane.SubResourceIndex : 0};
    }
    return S_OK;
}

// Serves both versions of the entry point, whose records share the field names used here. What the
// planes are owed is recorded first, then submitted, and DXGI is called only after the wait for
// paging.
template <class Planes>
HRESULT ShowPlanes(const Planes* arguments) {
    if (!arguments) return S_OK;
    Device& device = DeviceFrom(arguments->hDevice);
    OverlayPresent present{.pDXGIContext = arguments->pDXGIContext,
                           .hContext = device.hContext,
                           .AllocationInfoCount = arguments->PresentPlaneCount};
    // PreparePlanes writes to AllocationInfo by plane number, so the count has to fit the fixed
    // array before it runs.
    if (present.AllocationInfoCount > std::size(present.AllocationInfo)) return E_INVALIDARG;
    if (const HRESULT hr = PreparePlanes(device, *arguments, present); Failed(hr)) return hr;
    if (const HRESULT hr = SubmitForPresent(device); Failed(hr)) {
        ReportError(device, hr, ErrorSite::Present);
        return hr;
    }
    if (const HRESULT hr = WaitForPaging(device); Failed(hr)) return hr;
    const HRESULT hr = device.runtime.dxgi.pfnPresentMultiplaneOverlayCb(device.runtime.hRTDevice, &present);
    // Only the low byte of the error is logged: E_INVALIDARG, 0x80070057, becomes 0x57. The two
    // steps below run after a refusal as well, and the error is returned last.
    if (Failed(hr)) WriteSwTagEvent(device, DriverEvent::OverlaysRefused, static_cast<uint8_t>(hr));
    LetRuntimeCatchUp(device);
    EndReleasedObjects(device, EndsOf::Some);
    return hr;
}

}  // namespace

HRESULT DDI_CALL PresentMultiplaneOverlay(DXGI_DDI_ARG_PRESENTMULTIPLANEOVERLAY* arguments) {
    return ShowPlanes(arguments);
}

HRESULT DDI_CALL PresentMultiplaneOverlay1(DXGI_DDI_ARG_PRESENTMULTIPLANEOVERLAY1* arguments) {
    return ShowPlanes(arguments);
}

}  // namespace CORE
