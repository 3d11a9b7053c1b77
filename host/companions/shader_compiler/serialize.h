// Programs as blobs for the cache.
#pragma once

#include "host/companions/shader_compiler/compile.h"

#include <span>
#include <vector>

namespace host::compiler {

std::vector<std::byte> Serialize(const CompiledProgram& program);

// The program of a stage. Null for a blob that isn't one, or not of this library.
ProgramPointer Deserialize(std::span<const std::byte> blob, tokens::Program stage);

}  // namespace host::compiler
