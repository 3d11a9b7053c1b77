// What this metrics library answers: how the GPU's counters have grown between a query's begin and its end.
#pragma once

#include <cstdint>

namespace host {

struct CounterResults {
    uint64_t ticks;
    uint64_t vertices, vertexShaders, pixelShaders;
    // As the GPU saw them last before the end.
    uint32_t marker;
    uint8_t isOverridden;
    uint8_t markerFields;  // their sum
};

struct TimestampResults {
    uint64_t begin, end;
};

}  // namespace host
