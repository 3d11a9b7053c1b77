// Looks through a shader before it is translated.
#pragma once

#include "host/companions/shader_compiler/translator.h"

namespace host::compiler {

// Leaves out the branches that are never taken, as far as constants decide about them.
void DropDeadBranches(TokenShader& shader, std::span<const KnownConstant> constants);

// Constants that decide which branches run.
std::vector<WatchedConstant> FindDecidingConstants(const TokenShader& shader);

// The vectors of constant buffers that are read by number, as many as fit into registers.
std::vector<PushedVector> ChoosePushedVectors(const TokenShader& shader);

// The components of each input that a vertex shader reads.
std::array<uint8_t, kRegisters> FindElements(const TokenShader& shader, const Declarations& declarations);

// Whether an instruction does nothing but compute its results from its operands.
bool IsArithmetic(tokens::Opcode opcode);

// Whether component n of the results depends on component n of the operands alone.
bool IsComponentwise(tokens::Opcode opcode);

}  // namespace host::compiler
