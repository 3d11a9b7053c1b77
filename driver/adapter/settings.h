// What is set in the registry for this machine, read whenever an adapter opens.
#pragma once

#include "kernel_driver/adapter_info.h"

#include <cstdint>

// --- preferences of the graphics control panel ---------------------------------------------------------------------

// A person's for one application, as the control panel writes them.
struct ApplicationSettings {
    uint32_t unused0 = 0;
    uint32_t creationSetting = 0;  // for the kernel driver, which may refuse devices for it
    uint32_t sampleCount = 0;      // that multisampled targets have at least
    uint32_t antiAliasing = 0;     // 1 or 2: of what is shown
    uint32_t unused4 = 0;          // not a preference
    uint32_t unused5 = 0;
    uint32_t sharpens = 0;
    uint32_t sharpeningPercent = 0;

    friend bool operator==(const ApplicationSettings&, const ApplicationSettings&) = default;
};
static_assert(sizeof(ApplicationSettings) == 32);

struct Settings3D {
    // For all applications.
    uint32_t readApplicationValue = 0;  // nonzero: the running executable may have a value of its own
    uint32_t noProfileLayer = 0;
    uint32_t global2 = 0;
    // For the running executable.
    ApplicationSettings application;
};

Settings3D ReadSettings3D(const AdapterInfo& info);

// --- switches for the driver's engineers ---------------------------------------------------------------------------

// Each is a 32-bit value of this key; 0 is off.
inline constexpr char kSwitchesKey[] = R"(Software\Kalvo\Display\D3D10)";

struct Switches {
    uint32_t renderCompression = 0;    // "RenderCompression": render targets get auxiliary surfaces
    uint32_t hierarchicalDepth = 0;    // "HierarchicalDepth": depth is tested and cleared by blocks
    uint32_t linearTargetAlias = 0;    // "LinearTargetAlias": write linear 16- and 32-bit targets as texels of 4 bytes
                                       // (2), 8 bytes (3) or 16 bytes (4)
    uint32_t tessellationPercent = 0;  // "TessellationPercent": of what applications ask for
    uint32_t anisotropy = 0;           // "Anisotropy": samples along the longer side, 1 to 16, of every linear sampler
    uint32_t noNegativeLodBias = 0;    // "NoNegativeLodBias": textures never get sharper than they should be
    uint32_t flipWaits = 0;            // "FlipWaits": the first write to a shown surface waits for its flip
    uint32_t bindingRecorder = 0;      // "BindingRecorder": a layer keeps what the application has bound
    uint32_t queuePageBytes = 0;       // "QueuePageBytes": of calls that the threading layer hands over at a time
    uint32_t queuedFrames = 0;         // "QueuedFrames": which of 32 frames in turn it queues, one bit for each
};

Switches ReadSwitches();
