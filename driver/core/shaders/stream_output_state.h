// The commands that write a shader's vertices to buffers.
#pragma once

#include "companions/shader_compiler.h"
#include "driver/core/hardware/commands/stream_output.h"

#include <memory>
#include <vector>

namespace CORE {

struct StreamOutputState {
    StreamOutput output;
    StreamOutputDeclarations declarations;
    std::vector<StreamOutputRow> rows;  // behind the declarations
};

// What the commands can hold: 4 streams with 128 declarations each, 4 buffers.
bool IsUsable(const D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT& arguments);

// Null for a shader without stream output. Without a program the vertices of the previous stage are written.
std::unique_ptr<StreamOutputState> EncodeStreamOutput(const ShaderSource& source,
                                                      const CompiledGeometryProgram* program);

}  // namespace CORE
