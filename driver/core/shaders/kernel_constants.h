// Which constant buffers the kernels of a program read themselves. Of the others all that the shader reads comes in
// registers, so that nobody needs their surfaces.
#pragma once

#include "companions/shader_compiler.h"
#include "driver/core/family.h"

namespace CORE {

// Slots. Without the shader's code it is all that the program uses.
uint32_t BuffersReadByKernels(const CompiledProgram& program, const UINT* code);

}  // namespace CORE
