/*
 * Walks a shader's tokens, instruction by instruction and operand by operand, and collects the
 * constant buffer slots with a read that the pushed vectors don't cover. Whatever it can't follow,
 * it answers with every slot the program uses, so an error is on the side of binding too much. The
 * walk keeps its position in left_, and isWhole_ turns false as soon as an instruction doesn't
 * parse.
 */
#include "driver/core/shaders/kernel_constants.h"

#include "ddi/shader_tokens.h"

#include <algorithm>
#include <array>
#include <optional>
#include <span>

namespace CORE {
namespace {

using namespace tokens;

// Built at compile time and indexed by opcode. An opcode without a row counts as no declaration,
// so its operands are read.
constexpr auto kDeclares = [] {
    std::array<bool, 256> declares{};
    for (const OpcodeRow& row : kOpcodes) declares[static_cast<size_t>(row.opcode)] = row.IsDeclaration();
    return declares;
}();

// Follows the operands of a shader to the constants that don't come in registers.
class KernelReads {
public:
    explicit KernelReads(std::span<const PushedVector> pushed) : pushed_(pushed) {}

    // Nothing for code that can't be followed.
    std::optional<uint32_t> SlotsIn(std::span<const uint32_t> code) {
        while (!code.empty()) {
            const bool isCustomData = kOpcode.In(code[0]) == static_cast<uint32_t>(Opcode::CustomData);
            if (isCustomData && code.size() < 2) return {};
            // Lengths are in dwords and include the opcode token. Custom data has its length in
            // the second dword, hence the check for two.
            const uint32_t length = isCustomData ? code[1] : kLength.In(code[0]);
            // A length of 0 would keep the loop at the same instruction forever, and one beyond
            // the end would leave the code.
            if (length == 0 || length > code.size()) return {};
            if (!isCustomData && !Follow(code.first(length))) return {};
            code = code.subspan(length);
        }
        return slots_;
    }

private:
    bool Follow(std::span<const uint32_t> instruction) {
        const uint32_t opcode = kOpcode.In(instruction[0]);
        if (opcode >= kDeclares.size() || opcode == static_cast<uint32_t>(Opcode::InterfaceCall)) return false;
        // Declarations may name a buffer without reading it, so they must not set its bit.
        if (kDeclares[opcode]) return true;
        left_ = instruction;
        isWhole_ = true;
        SkipExtensions(Next());
        while (!left_.empty() && isWhole_) ReadOperand();
        return isWhole_;
    }

    uint32_t Next() {
        // Running out yields 0 and marks the instruction as broken. Since 0 has no extension bit,
        // SkipExtensions stops as well.
        if (left_.empty()) {
            isWhole_ = false;
            return 0;
        }
        const uint32_t token = left_[0];
        left_ = left_.subspan(1);
        return token;
    }

    void SkipExtensions(uint32_t token) {
        while (kExtended.In(token)) token = Next();
    }

    void ReadOperand() {
        const uint32_t token = Next();
        const auto type = static_cast<OperandType>(kOperandType.In(token));
        // Extension tokens lie between the operand's token and its values or indices, so they have
        // to go first.
        SkipExtensions(token);
        if (type == OperandType::Immediate32 || type == OperandType::Immediate64) {
            const bool isScalar = kComponentCount.In(token) == static_cast<uint32_t>(ComponentCount::One);
            // A vector takes four dwords whether it holds four 32-bit values or two 64-bit ones. A
            // scalar takes one or two.
            const uint32_t dwords = !isScalar ? 4 : type == OperandType::Immediate64 ? 2 : 1;
            for (uint32_t i = 0; i < dwords; ++i) Next();
            return;
        }
        std::array<std::optional<uint32_t>, std::size(kIndexForms)> index;
        for (uint32_t i = 0; i < kIndexCount.In(token); ++i)
            index[i] = ReadIndex(static_cast<IndexForm>(kIndexForms[i].In(token)));
        if (type == OperandType::ConstantBuffer) NoteRead(index[0], index[1]);
    }

    // Nothing for one that is known only when the shader runs.
    std::optional<uint32_t> ReadIndex(IndexForm form) {
        if (form == IndexForm::Immediate) return Next();
        // The fixed part is consumed but not used, because the sum is known only at run time. The
        // relative part is an operand of its own, and reading it also notes a constant buffer that
        // it may come from.
        if (form == IndexForm::ImmediateAndRelative) Next();
        if (form == IndexForm::Relative || form == IndexForm::ImmediateAndRelative)
            ReadOperand();
        else
            isWhole_ = false;
        return {};
    }

    void NoteRead(std::optional<uint32_t> slot, std::optional<uint32_t> vector) {
        const auto isPushed = [&](PushedVector one) { return one.slot == *slot && one.vector == *vector; };
        // Slot 2 with vector 5 sets nothing if that vector is pushed; with an unknown vector it
        // sets bit 2, value 4. An unknown slot, or one past 31, sets all. isPushed dereferences
        // both indices, so it may run only after these tests.
        if (!slot || *slot >= 32)
            slots_ = ~0u;
        else if (!vector || !std::ranges::any_of(pushed_, isPushed))
            slots_ |= 1u << *slot;
    }

    const std::span<const PushedVector> pushed_;
    std::span<const uint32_t> left_;  // of the instruction
    bool isWhole_ = true;
    uint32_t slots_ = 0;
};

}  // namespace

uint32_t BuffersReadByKernels(const CompiledProgram& program, const UINT* code) {
    constexpr uint32_t kHeader = 2;
    const uint32_t used = program.usedConstantBuffers;
    // The second dword is the length of the whole code with its two header dwords. Without pushed
    // vectors the walk could strike out nothing.
    if (!code || code[1] < kHeader || program.pushed.empty() || program.interfaceDataSize) return used;
    // The mask reduces "all slots" to those in use: with 0b1011 used and reads of slot 1 alone,
    // 0b0010 remains.
    return used & KernelReads(program.pushed).SlotsIn({code + kHeader, code[1] - kHeader}).value_or(~0u);
}

}  // namespace CORE
