// Compute shaders whose dispatches can be fused; FusedThreadData says what that means.
#pragma once

#include "host/companions/shader_compiler/plan.h"

namespace host::compiler {

// What of its images a shader keeps to: whatever it reads or writes of them lies in the row, or in the column, of its
// own thread. It has nothing else to do with other threads.
CompiledComputeProgram::Fusing FindFusing(const TokenShader& shader, const Declarations& declarations);

// What such a shader reads of each constant buffer, in bytes.
std::array<uint32_t, FusedThreadData::kConstantBuffers> CountFusedConstants(const TokenShader& shader);

}  // namespace host::compiler
