// An application's kernel, copied out of GPU memory and checked once a draw.
#pragma once

#include "host/gpu/context.h"
#include "host/shader_code/instructions.h"

#include <vector>

namespace host {

struct ShaderKernel {
    isa::KernelHeader header;
    std::vector<isa::Instruction> code;
    std::vector<isa::Literal> literals;
    std::vector<isa::Phase> phases;
};
using Kernel = ShaderKernel;  // nobody here knows the kernel driver, which has the same name

// Refuses memory that holds none, or one of another stage.
Kernel LoadKernel(const GpuContext& gpu, uint64_t address, isa::Stage stage);

// Whether a kernel of an application begins there: internal passes have others.
bool IsApplicationKernel(const GpuContext& gpu, uint64_t address);

}  // namespace host
