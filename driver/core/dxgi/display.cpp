// What DXGI asks around presentation: display modes, gamma, and the exchange of buffers after a flip.
#include "driver/core/cmdbuf/predication_off.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/resource.h"
#include "driver/core/resources/resource_counts.h"
#include "kernel_driver/escapes.h"

#include <algorithm>
#include <mutex>
#include <span>
#include <utility>

namespace CORE {
namespace {

// For each display, whether surfaces that are cleared by their auxiliary surface must be settled before they are
// shown.
void RefreshDisplayState(Device& device) {
    // If the query fails, the device keeps the answer that it had before.
    DisplayStateEscape query;
    if (Succeeded(SendEscape(device, 0, &query, sizeof query)))
        device.displaysWithoutFastClear = query.withoutFastClear;
}

// Only shared resources are noted. The flag keeps a resource from entering the list twice, however
// often it is rotated.
void NoteExchange(Device& device, Resource& resource) {
    if (!resource.desc.IsShared() || resource.hasChangedPlaces) return;
    device.resources.changedPlaces.push_back(&resource);
    resource.hasChangedPlaces = true;
}

// The objects change places; what belongs to the handles stays with them.
void ExchangeIdentities(D3D10DDI_HRESOURCE first, D3D10DDI_HRESOURCE second) {
    Resource& one = *ResourceFrom(first);
    Resource& other = *ResourceFrom(second);
    std::swap(one.hResource, other.hResource);
    std::swap(one.identity, other.identity);
    // The pointers were swapped just before, and now their contents are too. So each identity
    // record stays with its handle, while what it says follows the object.
    std::swap(*one.identity, *other.identity);
    std::swap(one.hRTResource, other.hRTResource);
    // Bindings belong to the handle: the object that arrives takes over the marks of the one that
    // leaves.
    std::swap(one.boundMask, other.boundMask);
    std::swap(one.boundCbSlots, other.boundCbSlots);
    PutObject(first.pDrvPrivate, &other);
    PutObject(second.pDrvPrivate, &one);
}

}  // namespace

HRESULT DDI_CALL GetGammaCaps(DXGI_DDI_ARG_GET_GAMMA_CONTROL_CAPS* arguments) {
    constexpr UINT kPoints = 256;
    if (!arguments || !arguments->pGammaCapabilities) return S_OK;
    DXGI_DDI_GAMMA_CONTROL_CAPS& caps = *arguments->pGammaCapabilities;
    caps.ScaleAndOffsetSupported = FALSE;
    caps.MaxConvertedValue = 1;
    caps.MinConvertedValue = 0;
    caps.NumGammaControlPoints = kPoints;
    // Divides by 255, so that the last of the 256 points is exactly 1, the largest converted
    // value. Point 51 lies at 0.2.
    for (UINT i = 0; i < kPoints; ++i) caps.ControlPointPositions[i] = static_cast<float>(i) / (kPoints - 1);
    return S_OK;
}

HRESULT DDI_CALL SetDisplayMode(DXGI_DDI_ARG_SETDISPLAYMODE* arguments) {
    if (!arguments) return E_INVALIDARG;
    Device& device = DeviceFrom(arguments->hDevice);
    const Resource* const resource = ResourceFrom(arguments->hResource);
    HRESULT hr = E_INVALIDARG;
    if (resource && resource->main.hAllocation) {
        const D3DDDICB_SETDISPLAYMODE mode{resource->main.hAllocation, 0};
        hr = device.runtime.kernel.pfnSetDisplayModeCb(device.runtime.hRTDevice, &mode);
    }
    // Done even if the mode couldn't be set.
    if (kFamily == Family::Kin9) RefreshDisplayState(device);
    return hr;
}

HRESULT DDI_CALL RotateResourceIdentities(DXGI_DDI_ARG_ROTATE_RESOURCE_IDENTITIES* arguments) {
    if (!arguments || arguments->Resources < 2) return S_OK;
    Device& device = DeviceFrom(arguments->hDevice);
    const std::span handles(arguments->phResources, arguments->Resources);
    const auto mayRotate = [](D3D10DDI_HRESOURCE handle) {
        const Resource* const resource = ResourceFrom(handle);
        return resource && resource->identity;
    };
    // All handles are checked before the first exchange, so a refused call leaves every resource
    // as it was.
    if (!std::ranges::all_of(handles, mayRotate)) return E_INVALIDARG;
    for (const D3D10DDI_HRESOURCE handle : handles) NoteExchange(device, *ResourceFrom(handle));
    {
        const std::scoped_lock lock(device.resources.identities);
        // Exchanging neighbours in turn moves every object one handle down and the first to the
        // end: objects 1, 2, 3 become 2, 1, 3 and then 2, 3, 1. The lock is held for the whole
        // chain, so that nobody who takes it sees a rotation half done.
        for (size_t i = 1; i < handles.size(); ++i) ExchangeIdentities(handles[i - 1], handles[i]);
    }
    // The handles kept their bindings but now stand for other memory. Marking the state groups
    // that they are bound to makes the next draw send them again.
    for (const D3D10DDI_HRESOURCE handle : handles) device.marks.stateDirty |= ResourceFrom(handle)->boundMask;
    return S_OK;
}

HRESULT DDI_CALL ResolveSharedResource(DXGI_DDI_ARG_RESOLVESHAREDRESOURCE* arguments) {
    if (!arguments) return S_OK;
    Device& device = DeviceFrom(arguments->hDevice);
    Resource* const resource = ResourceFrom(arguments->hResource);
    if (!resource) return E_INVALIDARG;
    const ScopedPredicationOff predicationOff(device);
    // Settling comes before the question whether the batch uses the resource, because it may
    // itself add commands that do. Those have to be submitted as well before others read the
    // memory.
    SettleMemory(device, *resource);
    return IsInBatch(device, *resource) ? FlushDevice(device) : S_OK;
}

// The display shows surfaces as they are and when it should. That leaves nothing to prepare.
void DDI_CALL QueryScanoutCaps(D3D10DDI_HDEVICE, UINT, UINT, UINT, UINT, UINT* pScanoutCaps) {
    if (pScanoutCaps) *pScanoutCaps = 0;
}
void DDI_CALL PrepareScanoutTransformation(D3D10DDI_HDEVICE, UINT, UINT, UINT, UINT, UINT) {}

}  // namespace CORE
