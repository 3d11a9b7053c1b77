// The tables through which kernels find their surfaces.
#pragma once

#include "host/gpu/context.h"
#include "host/shader_code/instructions.h"

namespace host {

// The commands that exist once for each stage of the 3D pipeline.
struct StageCommands {
    uint16_t bindingTable, samplers, constants, tableEdit;
};
const StageCommands& CommandsOf(isa::Stage stage);

// The offset of an entry's surface state; 0 when nothing is bound there.
uint32_t BindingTableEntry(const GpuContext& gpu, isa::Stage stage, uint32_t entry);

}  // namespace host
