// The shader that the next dispatch runs.
#pragma once

#include "driver/core/bindings/bindings.h"
#include "driver/core/shaders/stages/compute.h"

#include <bitset>

namespace CORE {

struct Device;
struct ShaderObject;

struct BoundCompute {
    ShaderObject* shader = nullptr;
    PlacedProgram* program = nullptr;  // null: nothing runs
    bool canVary = false;              // another program may suit other constants, samplers or views better
    ComputeCommands commands{};
    uint32_t samplerTable = 0;             // offset in the dynamic-state heap
    std::bitset<kResourceSlots> integers;  // the views that have some; with kNearestIntegerSamples alone
    uint32_t bindingTable = 0;             // in the surface-state heap

    // Where the program's constant data lies.
    uint64_t constantsBatch = 0;
    uint32_t constants = 0;
};

// The table of the samplers that are bound, for the next dispatch.
void WriteComputeSamplers(Device& device);

}  // namespace CORE
