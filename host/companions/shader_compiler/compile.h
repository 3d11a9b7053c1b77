// From a shader to a program: its kernels, and what the commands of its stage have to say of them.
#pragma once

#include "companions/shader_compiler.h"
#include "host/companions/shader_compiler/declarations.h"

#include <memory>
#include <optional>

namespace host::compiler {

struct ProgramDeleter {
    void operator()(const CompiledProgram* program) const;
};
using ProgramPointer = std::unique_ptr<const CompiledProgram, ProgramDeleter>;

// Components of the output registers that the next stage reads.
using NeededOutputs = std::array<uint8_t, kRegisters>;

// Throws a CompileError for what it can't compile.
ProgramPointer Compile(tokens::Program stage, const ShaderSource& source, const CompileOptions& options,
                       const NeededOutputs* needed = nullptr);

// What a shader reads of the stage before it.
NeededOutputs ReadInputs(const ShaderSource& source);

}  // namespace host::compiler
