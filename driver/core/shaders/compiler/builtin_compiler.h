// A shader compiler that compiles nothing, for devices that are to run without the library: its programs hold their
// shader's tokens in place of a kernel.
#pragma once

#include "companions/shader_compiler.h"
#include "driver/core/family.h"

namespace CORE {

extern const CompilerInterface kBuiltinCompiler;

}  // namespace CORE
