/*
 * Lays out a program's interface data as rows of two vectors, as many as its data size has room
 * for, however many tables the caller passes.
 */
#include "host/companions/shader_compiler/interfaces.h"

#include "host/shader_code/instructions.h"

#include <algorithm>
#include <cstring>

namespace host::compiler {

void FillInterfaceData(const CompiledProgram& program, std::span<const UINT> tables,
                       const D3D11DDIARG_POINTERDATA* pointers, void* destination) {
    struct Row {
        isa::Literal table{};
        isa::Literal instance{};
    };
    const size_t count = program.interfaceDataSize / sizeof(Row);
    auto* const interfaces = static_cast<std::byte*>(destination);
    for (size_t i = 0; i < count; ++i) {
        Row one;
        const D3D11DDIARG_POINTERDATA its = i < tables.size() && pointers ? pointers[i] : D3D11DDIARG_POINTERDATA{};
        // An interface beyond the tables gets a zero row; one with a table but no pointers has
        // zeros in its second vector.
        if (i < tables.size())
            one = {{tables[i]}, {its.ConstantBuffer, its.ConstantBufferVector, its.Texture, its.Sampler}};
        std::memcpy(interfaces + i * sizeof one, &one, sizeof one);
    }
}

}  // namespace host::compiler
