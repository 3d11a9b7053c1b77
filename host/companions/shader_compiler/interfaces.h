// What a kernel finds at the binding-table entry of its interfaces.
#pragma once

#include "companions/shader_compiler.h"

namespace host::compiler {

// For each interface two vectors: the function table that was chosen, then what `this` is.
void FillInterfaceData(const CompiledProgram& program, std::span<const UINT> tables,
                       const D3D11DDIARG_POINTERDATA* pointers, void* destination);

}  // namespace host::compiler
