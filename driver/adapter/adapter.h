// One opened adapter: what the kernel driver says of it, its settings, and its surface-layout library.
#pragma once

#include "companions/surface_layout.h"
#include "ddi/adapter_functions.h"
#include "ddi/adapter_info.h"
#include "platform/module.h"

#include <array>
#include <memory>

class ObjectTracker;

// Preferences of the graphics control panel, read at every open.
struct Settings3D {
    // For all applications.
    uint32_t readApplicationValue = 0;  // nonzero: look for a value named after the executable
    uint32_t noProfileLayer = 0;
    uint32_t global2 = 0;
    // For the running executable.
    std::array<uint32_t, 8> application{};
};

struct Adapter {
    AdapterInfo info;
    D3DDDI_ADAPTERCALLBACKS callbacks{};
    Settings3D settings;

    platform::Module layoutLibrary;
    SurfaceLayoutClient* layouts = nullptr;

    std::unique_ptr<ObjectTracker> tracker;

    // The table that the layers above forward to; kept per adapter, since both families may be open at once.
    D3D10_2DDI_ADAPTERFUNCS coreFunctions{};
};

inline Adapter& AdapterFrom(D3D10DDI_HADAPTER handle) {
    return *static_cast<Adapter*>(handle.pDrvPrivate);
}
