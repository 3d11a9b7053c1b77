// The runtime's shader tokens, read into statements.
#pragma once

#include "ddi/shader_tokens.h"
#include "ddi/types.h"

#include <array>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

namespace host::compiler {

// Says what in a shader the compiler can't do.
struct CompileError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// A register whose value is added to an index.
struct IndexRegister {
    tokens::OperandType type = tokens::OperandType::Null;
    std::array<uint32_t, 2> index{};
    uint32_t component = 0;
};

struct RegisterIndex {
    uint32_t base = 0;
    bool isRelative = false;
    IndexRegister relative;
};

struct TokenOperand {
    tokens::OperandType type = tokens::OperandType::Null;
    uint8_t mask = 0xF;      // of a result
    uint8_t swizzle = 0xE4;  // of a source
    uint32_t modifiers = 0;  // tokens::ModifierFlags
    uint32_t indexCount = 0;
    std::array<RegisterIndex, 3> index;
    std::array<uint32_t, 4> value{};  // of an immediate

    bool IsImmediate() const {
        return type == tokens::OperandType::Immediate32 || type == tokens::OperandType::Immediate64;
    }
    // The register of those that have one number, and of those where others stand before it: v[2][5], cb3[5].
    const RegisterIndex& Last() const { return index[indexCount ? indexCount - 1 : 0]; }
    uint32_t Component(uint32_t of) const { return swizzle >> 2 * of & 3; }
};

struct Statement {
    const tokens::OpcodeRow* row = nullptr;
    uint32_t token = 0;  // the opcode token, for its controls
    std::array<int8_t, 3> texelOffset{};
    std::vector<TokenOperand> operands;
    std::span<const uint32_t> numbers;  // what is left of a declaration, or of a call; the data of custom data

    tokens::Opcode Opcode() const { return row->opcode; }
    bool Is(tokens::Opcode opcode) const { return row->opcode == opcode; }
    uint32_t Number(size_t at = 0) const {
        if (at >= numbers.size()) throw CompileError(std::string(row->text) + " lacks a number");
        return numbers[at];
    }
};

struct TokenShader {
    tokens::Program program{};
    std::vector<Statement> statements;  // their numbers lie in the tokens that were read
};

TokenShader ReadShader(const UINT* code);

}  // namespace host::compiler
