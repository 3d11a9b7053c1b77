/*
 * Gathers instructions and literals in two growing lists and finally packs them into one block of
 * bytes. Jumps name their targets by instruction index; those to a label not yet placed are noted
 * in the label and completed by Place(). Assemble() therefore belongs after the last label is
 * placed.
 */
#include "host/companions/shader_compiler/code_builder.h"

#include <algorithm>
#include <cstring>

namespace host::compiler {

isa::Operand CodeBuilder::Literal(const isa::Literal& value) {
    const auto known = std::ranges::find(literals_, value);
    // Worked out before push_back, which invalidates the iterator. For a new value it equals the
    // old size, which is the index the value then gets.
    const auto number = known - literals_.begin();
    if (known == literals_.end()) literals_.push_back(value);
    return Register(isa::File::Literal, static_cast<uint32_t>(number));
}

isa::Instruction& CodeBuilder::Add(const isa::Instruction& instruction) {
    return code_.emplace_back(instruction);
}

isa::Instruction& CodeBuilder::Add(isa::Op op, isa::Type type, isa::Operand to,
                                   std::initializer_list<isa::Operand> from) {
    isa::Instruction instruction{.op = op, .type = type};
    instruction.to[0] = to;
    // The list must not be longer than the instruction's array of sources.
    std::ranges::copy(from, instruction.from.begin());
    return Add(instruction);
}

void CodeBuilder::Jump(Label& label, isa::Op op, isa::Condition when, isa::Operand condition) {
    isa::Instruction& jump = Add(op, isa::Type::Uint, {}, {condition});
    jump.when = when;
    jump.target = label.target_;
    // An index survives the growth of the list, where a reference would not. Until Place() the
    // target is 0.
    if (!label.isPlaced_) label.jumps_.push_back(code_.size() - 1);
}

void CodeBuilder::Place(Label& label) {
    // The label means the next instruction added: placed after five instructions, it sends its
    // waiting jumps to index 5.
    label.target_ = Position();
    label.isPlaced_ = true;
    for (const size_t jump : label.jumps_) code_[jump].target = label.target_;
    label.jumps_.clear();
}

std::vector<std::byte> CodeBuilder::Assemble(isa::KernelHeader header, const std::vector<isa::Phase>& phases) const {
    header.instructions = static_cast<uint32_t>(code_.size());
    header.literals = static_cast<uint32_t>(literals_.size());
    header.phases = static_cast<uint32_t>(phases.size());
    // Size() has just the header's own fields to go by, so the counts above must be set first.
    header.bytes = static_cast<uint32_t>(header.Size());

    std::vector<std::byte> kernel(header.bytes);
    const auto put = [&](size_t at, const void* data, size_t size) {
        // An empty vector may have a null pointer, which memcpy must not get even for zero bytes.
        if (size) std::memcpy(kernel.data() + at, data, size);
    };
    put(0, &header, sizeof header);
    put(sizeof header, code_.data(), code_.size() * sizeof code_[0]);
    put(header.LiteralsAt(), literals_.data(), literals_.size() * sizeof literals_[0]);
    put(header.PhasesAt(), phases.data(), phases.size() * sizeof phases[0]);
    return kernel;
}

}  // namespace host::compiler
