/*
 * Passes the runtime's requests for video functions on to a companion library, which is loaded at
 * a device's first valid request and then kept in its VideoLink.
 */
#include "driver/core/device/video_link.h"

#include "driver/adapter/companion_libraries.h"
#include "driver/common/exceptions.h"
#include "driver/core/device/device.h"

namespace CORE {
namespace {

constexpr UINT kFirstVideoId = 2;
constexpr UINT kLastVideoId = 7;

HRESULT Open(const AdapterInfo& info, VideoLink& video) {
    const std::scoped_lock lock(video.opening);
    // A filled entry means that an earlier call got this far, so later ones need no more than the
    // lock.
    if (video.device.retrieveSubObject) return S_OK;
    video.library = LoadCompanion(info, kVideoLibrary);
    const auto open = video.library ? video.library.Find<PfnOpenDxva11>(kOpenDxva11) : nullptr;
    if (open) open(&video.device);
    if (video.device.retrieveSubObject) return S_OK;
    // Without the entry the link goes back to empty, and the next request tries the whole way
    // again.
    video.library = {};
    return E_OUTOFMEMORY;
}

}  // namespace

HRESULT DDI_CALL RetrieveSubObject(D3D10DDI_HDEVICE hDevice, UINT id, SIZE_T paramSize, void* pParams,
                                   SIZE_T outputSize, void* pOutput) try {
    if (id < kFirstVideoId || id > kLastVideoId) return E_INVALIDARG;
    Device& device = DeviceFrom(hDevice);
    if (const HRESULT hr = Open(device.info, device.video); Failed(hr)) return hr;
    return device.video.device.retrieveSubObject(hDevice, id, paramSize, pParams, outputSize, pOutput);
} catch (...) {
    return ResultOfException();
}

}  // namespace CORE
