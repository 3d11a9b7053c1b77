// What a program's threads keep in memory when their registers don't suffice.
#pragma once

#include "driver/core/shaders/shader_object.h"

namespace CORE {

// Makes sure that so many threads find room, and writes its place into the program's commands. On failure, already
// reported, the program must not run.
HRESULT PrepareScratch(Device& device, GpuAllocation& scratch, PlacedProgram& program, uint64_t threads,
                       uint32_t addressAt);

// The same for so many bytes, with the address at hand.
HRESULT PlaceScratch(Device& device, GpuAllocation& scratch, uint64_t size, uint32_t* address);

}  // namespace CORE
