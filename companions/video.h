// The video library: it serves the runtime's video functions on a device, and is loaded when they are first asked for.
#pragma once

#include "ddi/adapter_functions.h"

#include <array>

inline constexpr char kVideoLibrary[] = "qmd11dxva32.dll";

// Kept by the driver with the device, and filled by the library.
struct VideoDevice {
    PfnRetrieveSubObject retrieveSubObject;  // answers the runtime's requests for video functions
    std::array<uint32_t, 15> reserved;       // the library's own
};

inline constexpr char kOpenDxva11[] = "_OpenDxva11@4";
using PfnOpenDxva11 = void(DDI_CALL*)(VideoDevice* device);
