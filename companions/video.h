// The video library: it serves the runtime's video functions on a device, and is loaded when they are first asked for.
#pragma once

#include "ddi/adapter_functions.h"
#include "ddi/resource_records.h"

#include <array>

inline constexpr char kVideoLibrary[] = "qmd11dxva32.dll";

using PfnClearVideoView = void(DDI_CALL*)(D3D10DDI_HDEVICE hDevice, UINT viewType, void* hView, const FLOAT* pColor,
                                          const D3D10_DDI_RECT* pRects, UINT numRects);

// Kept by the driver with the device, and filled by the library.
struct VideoDevice {
    PfnRetrieveSubObject retrieveSubObject;  // answers the runtime's requests for video functions
    PfnClearVideoView clearView;             // clears views that the library has created
    std::array<uint32_t, 14> reserved;       // the library's own
};

inline constexpr char kOpenDxva11[] = "_OpenDxva11@4";
using PfnOpenDxva11 = void(DDI_CALL*)(VideoDevice* device);
