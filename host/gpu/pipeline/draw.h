// How much a primitive command draws.
#pragma once

#include <cstdint>

namespace host {

struct DrawCounts {
    uint32_t vertices, start, instances, startInstance;
};

}  // namespace host
