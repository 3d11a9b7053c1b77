// The dynamic profile library puts functions of its own in front of those of a driver and its runtime. All devices of
// the process share its tables, which it writes in place at any time: read an entry once, and call what was read. All
// are null until a library is loaded.
#pragma once

#include "ddi/adapter_functions.h"

#include <array>
#include <atomic>
#include <bit>

using LibraryHook = void*;

struct ProfileLibrary {
    // Device functions by slot, but for kRelocationHooks in place of one. Results are answers, whose low byte says
    // whether the call is done; of private sizes, the bytes that the library wants behind the driver's.
    std::array<LibraryHook, 179> deviceHooks{};
    std::array<LibraryHook, 23> dxgiHooks{};
    std::array<LibraryHook, 47> coreLayerHooks{};  // by their place among the callbacks

    // What the library has for this process.
    bool hasHooks = false;
    bool hasParameters = false;
    bool keepsBuiltInProfiles = false;

    bool IsInUse() const { return hasHooks || hasParameters; }
};
extern constinit ProfileLibrary profileLibrary;
