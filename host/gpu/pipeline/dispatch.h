// What a walker command runs, and on what.
#pragma once

#include "host/gpu/context.h"

namespace host {

struct ThreadGroups {
    uint32_t x, y, z;
};

// Where a kernel's constant data lies, and how much there is.
struct ConstantData {
    uint64_t address;
    uint32_t size;
};

}  // namespace host
