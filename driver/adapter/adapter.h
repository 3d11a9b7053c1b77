// One opened adapter: what the kernel driver says of it, its settings, and what serves all of its devices.
#pragma once

#include "ddi/adapter_functions.h"
#include "driver/adapter/companion_libraries.h"
#include "driver/adapter/layers.h"
#include "driver/adapter/settings.h"
#include "driver/adapter/tracing.h"
#include "driver/applications/profile.h"
#include "driver/applications/stage_settings.h"
#include "kernel_driver/adapter_info.h"

#include <memory>
#include <optional>

class ObjectTracker;
struct LibraryProfile;
namespace postfx {
class DisplayProcessing;
}

struct Adapter {
    Adapter();
    ~Adapter();

    AdapterInfo info;
    Settings3D settings;
    Switches switches;
    // Of the application that opened it.
    Profile profile;
    std::shared_ptr<LibraryProfile> libraryProfile;  // null where no profile library knows it
    StageSettings stageSettings;
    std::shared_ptr<postfx::DisplayProcessing> displayProcessing;  // null in nearly all processes

    LayoutClient layouts;
    LayerTables layers{};

    std::optional<DriverProviderUse> driverProvider;
    std::unique_ptr<ObjectTracker> tracker;
};

inline Adapter& AdapterFrom(D3D10DDI_HADAPTER handle) {
    return *static_cast<Adapter*>(handle.pDrvPrivate);
}
