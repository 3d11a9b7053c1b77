// What a primitive command draws.
#pragma once

#include <cstdint>

namespace host {

struct DrawCounts {
    uint32_t vertices, start, instances, startInstance;
    bool indexed = false;
    int32_t baseVertex = 0;
};

}  // namespace host
