// Some applications have shaders that are wrong, or slow on these GPUs. They get others in their place.
#pragma once

#include "ddi/types.h"
#include "driver/applications/profile.h"

#include <span>

struct ShaderReplacement {
    App app;
    uint32_t length;             // of the application's code, in tokens; 0: whatever it is
    uint64_t shader;             // its hash
    std::span<const UINT> code;  // empty until there is one
};

// The application's own code where there is none for it.
const UINT* CodeFor(std::span<const ShaderReplacement> replacements, App app, const UINT* code);
const UINT* CodeFor(App app, const UINT* code);
