// The memory that commands have to give a stage before it runs.
#pragma once

#include "host/gpu/cores/kernel.h"

namespace host {

// Refuses a share of the vertex data space, set by 3DSTATE_URB_*, that can't hold a vertex or patch of this many slots.
void CheckVertexSpace(const GpuContext& gpu, isa::Stage stage, uint32_t slots);

// Refuses less scratch memory than the kernel uses. The stage's command tells of it in two dwords from `at` on.
void CheckScratch(const GpuContext& gpu, const Kernel& kernel, CommandDwords command, uint32_t at);

}  // namespace host
