/*
 * Splits the tokens of a shader into statements with decoded operands. ReadShader checks the two
 * header tokens and then cuts off one statement after another by its length. Each is read from a
 * span of its own, so its operands can't reach into the next statement. What can't be read gives a
 * CompileError. Custom data and trailing numbers stay spans into the caller's tokens, which
 * therefore have to outlive the result.
 */
#include "host/companions/shader_compiler/shader_reader.h"

#include <algorithm>

namespace host::compiler {
namespace {

using namespace tokens;

// Tokens of one statement, or of the whole shader; never reads behind them.
class Tokens {
public:
    explicit Tokens(std::span<const uint32_t> left) : left_(left) {}

    bool IsEmpty() const { return left_.empty(); }
    std::span<const uint32_t> Left() const { return left_; }
    uint32_t Next() { return Take(1)[0]; }
    // The check comes before anything is taken, and Next relies on it as well.
    std::span<const uint32_t> Take(size_t count) {
        if (count > left_.size()) throw CompileError("a statement ends in the middle");
        const auto taken = left_.first(count);
        left_ = left_.subspan(count);
        return taken;
    }

private:
    std::span<const uint32_t> left_;
};

void ReadComponents(uint32_t token, TokenOperand& operand) {
    constexpr uint32_t kReplicate = 0x55;
    // Without four components an operand is treated as x alone: a result writes x, and a source
    // reads x for every position.
    if (kComponentCount.In(token) != static_cast<uint32_t>(ComponentCount::Four)) {
        operand.mask = 1;
        operand.swizzle = 0;
        return;
    }
    // The values of an immediate follow in order, so the full mask and the plain swizzle from
    // TokenOperand stay.
    if (operand.IsImmediate()) return;
    switch (static_cast<Selection>(kSelection.In(token))) {
        case Selection::Mask:
            operand.mask = static_cast<uint8_t>(kMask.In(token));
            return;
        case Selection::Swizzle:
            operand.swizzle = static_cast<uint8_t>(kSwizzle.In(token));
            return;
        case Selection::One:
            // It isn't known here whether this is a result or a source, so both fields are set.
            // Component 2 gives the mask 4 and the swizzle 2 * 0x55 = 0xAA, which is z at all four
            // positions.
            operand.mask = static_cast<uint8_t>(1 << kSelected.In(token));
            operand.swizzle = static_cast<uint8_t>(kSelected.In(token) * kReplicate);
            return;
    }
    throw CompileError("an operand selects its components in an unknown way");
}

TokenOperand ReadOperand(Tokens& tokens);

// The register is written as an operand of its own, so this goes back into ReadOperand.
// IndexRegister has room for plain numbers only, and a further relative index is refused.
IndexRegister ReadIndexRegister(Tokens& tokens) {
    const TokenOperand operand = ReadOperand(tokens);
    if (operand.index[0].isRelative || operand.index[1].isRelative)
        throw CompileError("an index is indexed by a register itself");
    return {operand.type, {operand.index[0].base, operand.index[1].base}, operand.Component(0)};
}

RegisterIndex ReadIndex(Tokens& tokens, IndexForm form) {
    RegisterIndex index;
    // The fixed part stands before the register in the tokens, so it has to be read first.
    if (form == IndexForm::Immediate || form == IndexForm::ImmediateAndRelative) index.base = tokens.Next();
    if (form == IndexForm::Relative || form == IndexForm::ImmediateAndRelative) {
        index.isRelative = true;
        index.relative = ReadIndexRegister(tokens);
    }
    if (form == IndexForm::Immediate64 || form == IndexForm::Immediate64AndRelative ||
        form > IndexForm::Immediate64AndRelative)
        throw CompileError("an index has 64 bits");
    return index;
}

TokenOperand ReadOperand(Tokens& tokens) {
    constexpr uint32_t kModifierToken = 1;
    const uint32_t token = tokens.Next();
    TokenOperand operand;
    operand.type = static_cast<OperandType>(kOperandType.In(token));
    if (operand.type >= OperandType::Count)
        throw CompileError("unknown operand type " + std::to_string(kOperandType.In(token)));
    ReadComponents(token, operand);
    // Each token says whether another one follows. Those of other kinds are ignored but still
    // taken, or the indices behind them would be read from the wrong place.
    for (uint32_t extended = token; kExtended.In(extended);) {
        extended = tokens.Next();
        if (kExtendedType.In(extended) == kModifierToken) operand.modifiers = kModifier.In(extended) & 3;
    }

    if (operand.IsImmediate()) {
        const bool isScalar = kComponentCount.In(token) == static_cast<uint32_t>(ComponentCount::One);
        // A scalar takes 1 dword, or 2 as a double. A vector takes 4 either way, as four values of
        // 32 bits or two doubles.
        const uint32_t dwords = (isScalar ? 1 : 4) * (isScalar && operand.type == OperandType::Immediate64 ? 2 : 1);
        std::ranges::copy(tokens.Take(dwords), operand.value.begin());
        // Picks the components 0, 1, 0, 1 in place of the 0, 0, 0, 0 that ReadComponents set for a
        // scalar.
        if (dwords == 2) operand.swizzle = 0x44;  // the same double twice
        return operand;
    }
    operand.indexCount = kIndexCount.In(token);
    for (uint32_t i = 0; i < operand.indexCount; ++i)
        operand.index[i] = ReadIndex(tokens, static_cast<IndexForm>(kIndexForms[i].In(token)));
    return operand;
}

void ReadExtendedOpcode(Tokens& tokens, Statement& statement) {
    for (uint32_t token = statement.token; kExtended.In(token);) {
        token = tokens.Next();
        // Continuing tests the new token for a successor, so the chain is followed past kinds that
        // aren't used.
        if (kExtendedType.In(token) != static_cast<uint32_t>(ExtendedOpcode::SampleControls)) continue;
        for (uint32_t i = 0; i < 3; ++i) {
            const uint32_t value = kTexelOffsets[i].In(token);
            // The offset is a signed number of four bits: 7 stays 7, 8 becomes -8 and 15 becomes
            // -1.
            statement.texelOffset[i] = static_cast<int8_t>(value < 8 ? value : static_cast<int32_t>(value) - 16);
        }
    }
}

// Declarations that begin with a register.
bool DeclaresRegister(Opcode opcode) {
    switch (opcode) {
        case Opcode::DclResource:
        case Opcode::DclConstantBuffer:
        case Opcode::DclSampler:
        case Opcode::DclIndexRange:
        case Opcode::DclStream:
        case Opcode::DclUavTyped:
        case Opcode::DclUavRaw:
        case Opcode::DclUavStructured:
        case Opcode::DclSharedRaw:
        case Opcode::DclSharedStructured:
        case Opcode::DclResourceRaw:
        case Opcode::DclResourceStructured:
            return true;
        default:
            // Takes the declarations of inputs and outputs as one range, which holds only as long
            // as the enumeration keeps their order.
            return opcode >= Opcode::DclInput && opcode <= Opcode::DclOutputSiv;
    }
}

std::span<const uint32_t> TakeStatement(Tokens& shader) {
    const uint32_t token = shader.Left()[0];
    // Custom data has its length in a whole token behind the opcode, other statements have it in
    // the opcode token. The caller makes sure that there is a first token.
    const bool isCustomData = kOpcode.In(token) == static_cast<uint32_t>(Opcode::CustomData);
    if (isCustomData && shader.Left().size() < 2) throw CompileError("custom data has no length");
    const uint32_t length = isCustomData ? shader.Left()[1] : kLength.In(token);
    // The length includes the opcode token and, for custom data, the length token too, so less
    // than 1 or 2 can't be right.
    if (length < (isCustomData ? 2 : 1)) throw CompileError("a statement has no length");
    return shader.Take(length);
}

Statement ReadStatement(Tokens tokens) {
    Statement statement;
    statement.token = tokens.Next();
    const uint32_t number = kOpcode.In(statement.token);
    statement.row = FindOpcode(static_cast<Opcode>(number));
    if (!statement.row) throw CompileError("unknown instruction " + std::to_string(number));
    if (statement.Is(Opcode::CustomData)) {
        // Skips the length, which TakeStatement has used already, so that numbers holds the data
        // alone.
        tokens.Next();
        statement.numbers = tokens.Left();
        return statement;
    }
    ReadExtendedOpcode(tokens, statement);
    // The number of the method stands before the operand and has to be taken first; CallInterface
    // finds it in numbers[0].
    if (statement.Is(Opcode::InterfaceCall)) statement.numbers = tokens.Take(1);

    // Results come before sources, so operands[i] is a result for each i below row->results. The
    // register that some declarations begin with is added here.
    const uint32_t operands = statement.row->results + statement.row->sources + DeclaresRegister(statement.Opcode());
    for (uint32_t i = 0; i < operands; ++i) statement.operands.push_back(ReadOperand(tokens));
    if (statement.row->IsDeclaration()) statement.numbers = tokens.Left();
    return statement;
}

}  // namespace

// The second token gives the length in tokens, and `code` has to hold that many.
TokenShader ReadShader(const UINT* code) {
    constexpr uint32_t kHeader = 2;
    const uint32_t version = code[0], length = code[1];
    const uint32_t model = kMajorVersion.In(version);
    if (model != 4 && model != 5) throw CompileError("unknown shader model " + std::to_string(model));
    if (kProgramType.In(version) > static_cast<uint32_t>(Program::Compute)) throw CompileError("unknown shader stage");
    // The length includes the header, and for 0 or 1 the subtraction below would wrap around.
    if (length < kHeader) throw CompileError("the shader has no length");

    TokenShader shader;
    shader.program = static_cast<Program>(kProgramType.In(version));
    for (Tokens tokens({code + kHeader, length - kHeader}); !tokens.IsEmpty();)
        shader.statements.push_back(ReadStatement(Tokens(TakeStatement(tokens))));
    return shader;
}

}  // namespace host::compiler
