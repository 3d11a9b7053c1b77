/*
 * Works on the statements of a shader before they are translated. One pass takes out branches
 * whose condition is a literal, a known constant or a temporary register with a known value, and
 * closes the gaps at the end. The others only read: they count what a constant condition could
 * save, collect the constant vectors that are read by a fixed number, and find out which input
 * components are used. Branch ends are found by counting nested blocks, and a block without an end
 * gives a CompileError.
 */
#include "host/companions/shader_compiler/plan.h"

#include <algorithm>
#include <map>
#include <optional>

namespace host::compiler {

using namespace tokens;

namespace {

// Registers for push constants; the attributes of a vertex have to begin within the first 32.
constexpr size_t kMostPushed = 56;
constexpr uint32_t kMostPushedVector = 0xFFF;  // that a PushedVector can name

bool IsFixedConstant(const TokenOperand& operand) {
    return operand.type == OperandType::ConstantBuffer && !operand.index[0].isRelative && !operand.index[1].isRelative;
}

// Counts in dwords, four to a vector, and takes the component that the swizzle puts first:
// cb2[3].y gives buffer 2 and dword 3 * 4 + 1 = 13. The operand must have passed IsFixedConstant,
// since a relative part of its index would be lost here.
KnownConstant ConstantOf(const TokenOperand& operand) {
    return {operand.index[0].base, operand.index[1].base * 4 + operand.Component(0), 0};
}

// Null means that the value isn't known, which is different from zero: the branches then have to
// stay.
std::optional<uint32_t> ValueOf(const TokenOperand& operand, std::span<const KnownConstant> constants) {
    if (operand.IsImmediate()) return operand.value[operand.Component(0)];
    if (!IsFixedConstant(operand)) return std::nullopt;
    const KnownConstant wanted = ConstantOf(operand);
    for (const KnownConstant& one : constants)
        if (one.buffer == wanted.buffer && one.dword == wanted.dword) return one.value;
    return std::nullopt;
}

// The Else or EndIf that belongs to the If or Else at `from`.
size_t FindBranchEnd(const std::vector<Statement>& statements, size_t from) {
    uint32_t depth = 0;
    for (size_t i = from + 1; i < statements.size(); ++i) {
        // This test comes before the counting, so an EndIf at depth 0 returns and depth can't go
        // below zero.
        if (!depth && (statements[i].Is(Opcode::Else) || statements[i].Is(Opcode::EndIf))) return i;
        if (statements[i].Is(Opcode::If)) ++depth;
        if (statements[i].Is(Opcode::EndIf)) --depth;
    }
    throw CompileError("a block isn't closed");
}

struct Branches {
    size_t middle, end;  // the same where there is one alone
};
Branches FindBranches(const std::vector<Statement>& statements, size_t from) {
    const size_t middle = FindBranchEnd(statements, from);
    // Without an Else, middle is already the EndIf, and the second branch has no length.
    return {middle, statements[middle].Is(Opcode::Else) ? FindBranchEnd(statements, middle) : middle};
}

// What temporary registers hold between two places where lanes can come from elsewhere, as far as it is a constant.
class KnownTemporaries {
public:
    // Has to be called for the statements that stay, in their order. A mov of a literal records
    // values, any other write to a temporary register forgets the components in its mask.
    void Follow(const Statement& statement) {
        if (statement.row->IsDeclaration()) return;
        // Behind these places there may be lanes that came another way with other values, so
        // nothing from before holds for all of them. An If isn't among them, as its branch is
        // entered only from straight above.
        if (MeetsOthers(statement.Opcode())) values_.clear();
        // With saturation the register would hold a clamped value instead of the bits of the
        // literal.
        const bool isCopy =
            statement.Is(Opcode::Mov) && statement.operands[1].IsImmediate() && !kSaturate.In(statement.token);
        for (uint32_t i = 0; i < statement.row->results; ++i) {
            const TokenOperand& result = statement.operands[i];
            if (result.type != OperandType::Temp) continue;
            for (uint32_t c = 0; c < 4; ++c) {
                if (!(result.mask >> c & 1)) continue;
                const std::pair place(result.index[0].base, c);
                // For mov r1.xz, l(1, 2, 3, 4) this records 1 for x and 3 for z.
                if (isCopy)
                    values_[place] = statement.operands[1].value[statement.operands[1].Component(c)];
                else
                    values_.erase(place);
            }
        }
    }

    std::optional<uint32_t> ValueOf(const TokenOperand& operand) const {
        if (operand.type != OperandType::Temp) return std::nullopt;
        const auto value = values_.find({operand.index[0].base, operand.Component(0)});
        return value == values_.end() ? std::nullopt : std::optional(value->second);
    }

private:
    static bool MeetsOthers(Opcode opcode) {
        switch (opcode) {
            case Opcode::Else:
            case Opcode::EndIf:
            case Opcode::Loop:
            case Opcode::EndLoop:
            case Opcode::Case:
            case Opcode::Default:
            case Opcode::EndSwitch:
            case Opcode::Label:
            case Opcode::Call:
            case Opcode::CallIf:
            case Opcode::InterfaceCall:
                return true;
            default:
                // Relies on the opcodes of a hull shader's phases standing side by side in the
                // enumeration.
                return opcode >= Opcode::HsDecls && opcode <= Opcode::HsJoinPhase;
        }
    }

    std::map<std::pair<uint32_t, uint32_t>, uint32_t> values_;  // by register and component
};

}  // namespace

// Statements are only marked during the walk, because the indices from FindBranches have to stay
// valid until it is over.
void DropDeadBranches(TokenShader& shader, std::span<const KnownConstant> constants) {
    std::vector<Statement>& statements = shader.statements;
    std::vector<bool> isDropped(statements.size());
    const auto drop = [&](size_t first, size_t last) {
        std::fill(isDropped.begin() + static_cast<ptrdiff_t>(first),
                  isDropped.begin() + static_cast<ptrdiff_t>(last) + 1, true);
    };
    KnownTemporaries temporaries;
    for (size_t i = 0; i < statements.size(); ++i) {
        // Dropped statements don't reach Follow. So what was known before a decided If survives
        // its Else and EndIf, and writes in the dead branch don't count.
        if (isDropped[i]) continue;
        temporaries.Follow(statements[i]);
        if (!statements[i].Is(Opcode::If)) continue;
        const TokenOperand& condition = statements[i].operands[0];
        const auto value =
            condition.type == OperandType::Temp ? temporaries.ValueOf(condition) : ValueOf(condition, constants);
        if (!value) continue;
        // The token says whether the If runs on zero or on anything else. For a value of 0 and a
        // test for zero, both sides are false, so the branch runs.
        const bool runs = (*value != 0) == (kTestNonZero.In(statements[i].token) != 0);
        const auto [middle, end] = FindBranches(statements, i);
        // With the If at 10, Else at 14 and EndIf at 20, a branch that runs keeps 11 to 13 and
        // loses 10 and 14 to 20. One that doesn't run loses 10 to 14 and 20, and the second branch
        // stays.
        drop(i, runs ? i : middle);
        drop(runs ? middle : end, end);
    }
    size_t at = 0;
    std::erase_if(statements, [&](const Statement&) { return isDropped[at++]; });
}

std::vector<WatchedConstant> FindDecidingConstants(const TokenShader& shader) {
    const std::vector<Statement>& statements = shader.statements;
    std::map<std::pair<uint32_t, uint32_t>, uint32_t> savings;  // by buffer and dword
    for (size_t i = 0; i < statements.size(); ++i) {
        if (!statements[i].Is(Opcode::If) || !IsFixedConstant(statements[i].operands[0])) continue;
        const KnownConstant constant = ConstantOf(statements[i].operands[0]);
        const auto [middle, end] = FindBranches(statements, i);
        // The longer side is counted as the saving: with the If at 10, Else at 14 and EndIf at 20
        // that is max(4, 6) = 6. Several Ifs on the same dword add up.
        savings[{constant.buffer, constant.dword}] += static_cast<uint32_t>(std::max(middle - i, end - middle));
    }
    std::vector<WatchedConstant> found;
    for (const auto& [place, saving] : savings) found.push_back({place.first, place.second, saving});
    return found;
}

std::vector<PushedVector> ChoosePushedVectors(const TokenShader& shader) {
    std::vector<std::pair<uint32_t, uint32_t>> read;
    for (const Statement& statement : shader.statements) {
        if (statement.row->IsDeclaration()) continue;
        for (const TokenOperand& operand : statement.operands)
            if (IsFixedConstant(operand) && operand.index[1].base <= kMostPushedVector)
                read.emplace_back(operand.index[0].base, operand.index[1].base);
    }
    // Equal pairs have to be neighbours for unique to find them. The order also decides what is
    // kept: with more than 56 vectors, those in the highest slots and with the highest numbers
    // fall away.
    std::ranges::sort(read);
    const auto repeated = std::ranges::unique(read);
    read.erase(repeated.begin(), repeated.end());
    read.resize(std::min(read.size(), kMostPushed));

    std::vector<PushedVector> pushed;
    for (const auto& [slot, vector] : read)
        pushed.push_back({static_cast<uint16_t>(slot), static_cast<uint16_t>(vector)});
    return pushed;
}

std::array<uint8_t, kRegisters> FindElements(const TokenShader& shader, const Declarations& declarations) {
    std::array<uint8_t, kRegisters> elements{};
    for (const Statement& statement : shader.statements) {
        if (statement.row->IsDeclaration()) continue;
        // With a mask of xy and a swizzle of zwxy, a componentwise instruction reads z and w
        // alone, which gives 0b1100. Other instructions count as reading all four positions, and
        // so do those with two results, whose masks may differ.
        const bool isComponentwise = IsComponentwise(statement.Opcode()) && statement.row->results == 1;
        for (size_t i = statement.row->results; i < statement.operands.size(); ++i) {
            const TokenOperand& operand = statement.operands[i];
            if (operand.type != OperandType::Input) continue;
            const RegisterIndex& index = operand.Last();
            // Which register is meant shows only when the shader runs, so the declared components
            // of all inputs count as read.
            if (index.isRelative)  // whatever it may reach
                for (uint32_t r = 0; r < kRegisters; ++r) elements[r] = declarations.inputs[r].mask;
            if (index.base >= kRegisters) continue;
            const uint8_t positions = isComponentwise ? statement.operands[0].mask : 0xF;
            for (uint32_t c = 0; c < 4; ++c)
                if (positions >> c & 1) elements[index.base] |= static_cast<uint8_t>(1 << operand.Component(c));
        }
    }
    // A swizzle may also name components that the input doesn't declare; they are taken out here.
    for (uint32_t r = 0; r < kRegisters; ++r) elements[r] &= declarations.inputs[r].mask;
    return elements;
}

}  // namespace host::compiler
