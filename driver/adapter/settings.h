// What is set in the registry for this machine, read whenever an adapter opens.
#pragma once

#include "ddi/adapter_info.h"

#include <array>
#include <cstdint>

// --- preferences of the graphics control panel ---------------------------------------------------------------------

struct Settings3D {
    // For all applications.
    uint32_t readApplicationValue = 0;  // nonzero: the running executable may have a value of its own
    uint32_t noProfileLayer = 0;
    uint32_t global2 = 0;
    // For the running executable.
    std::array<uint32_t, 8> application{};
};

Settings3D ReadSettings3D(const AdapterInfo& info);

// --- switches for the driver's engineers ---------------------------------------------------------------------------

// Each is a value of this key, on when its 32 bits are not 0.
inline constexpr char kSwitchesKey[] = R"(Software\Kalvo\Display\D3D10)";

struct Switches {
    bool renderCompression = false;    // "RenderCompression": render targets get compression control surfaces
    bool hierarchicalDepth = false;    // "HierarchicalDepth": depth is tested and cleared by blocks
    bool linearTargetAliases = false;  // "LinearTargetAliases": clear linear 16- and 32-bit targets as wider texels
    bool flipWaits = false;            // "FlipWaits": the first write to a shown surface waits for its flip
};

Switches ReadSwitches();
