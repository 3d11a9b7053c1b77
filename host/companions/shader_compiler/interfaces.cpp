#include "host/companions/shader_compiler/interfaces.h"

#include "host/shader_code/instructions.h"

#include <algorithm>
#include <cstring>

namespace host::compiler {

void FillInterfaceData(const CompiledProgram& program, std::span<const UINT> tables,
                       const D3D11DDIARG_POINTERDATA* pointers, void* destination) {
    struct Row {
        isa::Literal table{};
        D3D11DDIARG_POINTERDATA instance{};
    };
    const size_t count = program.interfaceDataSize / sizeof(Row);
    auto* const interfaces = static_cast<std::byte*>(destination);
    for (size_t i = 0; i < count; ++i) {
        Row one;
        if (i < tables.size()) one = {{tables[i]}, pointers ? pointers[i] : D3D11DDIARG_POINTERDATA{}};
        std::memcpy(interfaces + i * sizeof one, &one, sizeof one);
    }
}

}  // namespace host::compiler
