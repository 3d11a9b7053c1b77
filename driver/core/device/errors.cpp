#include "driver/core/device/errors.h"

#include "driver/adapter/tracing.h"
#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/device.h"
#include "driver/core/device/function_tables.h"

#include <utility>

namespace CORE {

std::atomic<uint32_t> LossReports::devices_ = 0;
thread_local uint32_t LossReports::reported_ = 0;

void LossReports::BeginCall() {
    reported_ = 0;
}

bool LossReports::IsFirstOfCall() const {
    return std::exchange(reported_, number_) != number_;
}

void LogError(Device& device, HRESULT hr, ErrorSite site) {
    device.commands.log->Append(ErrorRecord{hr, site});
    Trace(kDeviceErrorEvent, hr, static_cast<uint8_t>(site));
}

void ReportError(Device& device, HRESULT hr, ErrorSite site) {
    if (!IsStillDrawing(hr)) LogError(device, hr, site);
    if (hr == D3DDDIERR_DEVICEREMOVED) device.removed = true;
    if (!device.created) return;

    // What fails from then on fails because the GPU is gone.
    if (device.removed) {
        if (!device.lossReports.IsFirstOfCall()) return;
        hr = D3DDDIERR_DEVICEREMOVED;
    }
    // Layers above offer their functions anew when they hear of it, and look at these for that.
    const RuntimeLink& runtime = device.runtime;
    if (hr == D3DDDIERR_DEVICEREMOVED) InstallRemovedFunctions(runtime);
    runtime.coreLayer.pfnSetErrorCb(runtime.hRTCoreLayer, hr);
}

}  // namespace CORE
