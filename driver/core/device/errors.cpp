#include "driver/core/device/errors.h"

#include "driver/core/device/device.h"
#include "driver/core/device/function_tables.h"

namespace CORE {

void ReportError(Device& device, HRESULT hr, ErrorSite) {
    if (hr == D3DDDIERR_DEVICEREMOVED) device.removed = true;
    if (!device.created) return;

    const RuntimeLink& runtime = device.runtime;
    runtime.coreLayer.pfnSetErrorCb(runtime.hRTCoreLayer, hr);
    if (hr == D3DDDIERR_DEVICEREMOVED) InstallRemovedFunctions(runtime);
}

}  // namespace CORE
