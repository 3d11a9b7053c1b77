// Collects the instructions of a kernel, with their literals, jumps and registers.
#pragma once

#include "host/shader_code/instructions.h"

#include <cstddef>
#include <initializer_list>
#include <vector>

namespace host::compiler {

// An operand as a source, read whole, or by one component.
constexpr isa::Operand Register(isa::File file, uint32_t index, uint8_t components = isa::kIdentity) {
    return {file, components, isa::kPlain, 0, {static_cast<uint16_t>(index)}, {}};
}
constexpr uint8_t Replicate(uint32_t component) {
    return static_cast<uint8_t>(component * 0x55);
}
// The same register as a result.
constexpr isa::Operand Written(isa::Operand operand, uint8_t mask) {
    operand.components = mask;
    return operand;
}
// The same source, whose component n is what n of `swizzle` was.
constexpr isa::Operand Swizzled(isa::Operand operand, uint8_t swizzle) {
    uint8_t components = 0;
    for (uint32_t i = 0; i < 4; ++i) components |= static_cast<uint8_t>(operand.Swizzle(swizzle >> 2 * i & 3) << 2 * i);
    operand.components = components;
    return operand;
}

// A place that jumps lead to, possibly before it is known.
class Label {
public:
    bool IsMissing() const { return !jumps_.empty(); }

private:
    friend class CodeBuilder;
    std::vector<size_t> jumps_;
    uint32_t target_ = 0;
    bool isPlaced_ = false;
};

class CodeBuilder {
public:
    isa::Operand Literal(const isa::Literal& value);
    isa::Operand Literal(uint32_t value) { return Literal({value, value, value, value}); }

    // Stays valid until the instruction is followed by the next one.
    isa::Instruction& Add(isa::Op op, isa::Type type, isa::Operand to, std::initializer_list<isa::Operand> from);
    isa::Instruction& Add(const isa::Instruction& instruction);
    void Jump(Label& label, isa::Op op = isa::Op::Jump, isa::Condition when = isa::Condition::Always,
              isa::Operand condition = {});
    void Place(Label& label);

    uint32_t Position() const { return static_cast<uint32_t>(code_.size()); }
    const std::vector<isa::Instruction>& Code() const { return code_; }

    // The whole kernel; completes the header.
    std::vector<std::byte> Assemble(isa::KernelHeader header, const std::vector<isa::Phase>& phases) const;

private:
    std::vector<isa::Instruction> code_;
    std::vector<isa::Literal> literals_;
};

}  // namespace host::compiler
