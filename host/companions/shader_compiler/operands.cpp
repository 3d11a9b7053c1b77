// Registers of the shader's model, as registers of the GPU.
#include "host/companions/shader_compiler/translator.h"

#include <algorithm>
#include <bit>

namespace host::compiler {

using namespace tokens;

namespace {

// The largest base that fits the 16 bits of an isa::Index.
constexpr uint32_t kMostIndex = 0xFFFF;

// Tells which components a swizzle reads, each chosen by two bits from the lowest up: 0xE0 picks
// x, x, z, w and gives 1 + 4 + 8 = 13.
uint8_t SwizzledMask(uint8_t swizzle) {
    uint8_t mask = 0;
    for (uint32_t i = 0; i < 4; ++i) mask |= static_cast<uint8_t>(1 << (swizzle >> 2 * i & 3));
    return mask;
}

}  // namespace

// Scratch registers follow the declared ones: with 5 temporaries the first two are 5 and 6.
// Nothing is given back here, so each call uses up one of a limited number.
isa::Operand Translator::Temporary() {
    if (statementTemporaries_ == kStatementTemporaries) throw CompileError("a statement is too complicated");
    return Register(isa::File::Temporary, declarations_.temporaries + statementTemporaries_++);
}

// Turns a shader's index plus an offset into what an instruction can hold: a base of 16 bits and,
// for a relative index, a component of a temporary. The latter may take a scratch register and
// code that has to stand before its use. The sum of base and offset may wrap around, which Input
// needs in order to subtract.
isa::Index Translator::IndexOf(const RegisterIndex& index, uint32_t offset) {
    const uint32_t base = index.base + offset;
    if (!index.isRelative) {
        if (base > kMostIndex) throw CompileError("register " + std::to_string(index.base) + " is out of range");
        return {static_cast<uint16_t>(base)};
    }
    TokenOperand relative;
    relative.type = index.relative.type;
    relative.swizzle = Replicate(index.relative.component);
    relative.indexCount = 2;
    for (uint32_t i = 0; i < 2; ++i) relative.index[i].base = index.relative.index[i];
    if (relative.type == OperandType::Temp) relative.indexCount = 1;
    isa::Operand value = PlainSource(relative);
    // Register and component share one number: r5.z is 5 << 2 | 2 = 22.
    if (value.file == isa::File::Temporary && base <= kMostIndex)
        return {static_cast<uint16_t>(base), static_cast<uint16_t>(value.index.base << 2 | value.Swizzle(0))};

    // Here the index isn't in a temporary, or the base is too large. A base of 0x10002 is added to
    // the value and 0 encoded in its place; one that fits stays in the instruction. The scratch
    // register is read at x, so its component bits are 0.
    const isa::Operand sum = Temporary();
    if (base > kMostIndex)
        code_.Add(isa::Op::Add, isa::Type::Uint, Written(sum, 1), {value, code_.Literal(base)});
    else
        code_.Add(isa::Op::Move, isa::Type::Uint, Written(sum, 1), {value});
    return {static_cast<uint16_t>(base > kMostIndex ? 0 : base), static_cast<uint16_t>(sum.index.base << 2)};
}

isa::Operand Translator::System(isa::SystemValue value) {
    used_.systemValues |= 1u << static_cast<uint32_t>(value);
    return Register(isa::File::System, static_cast<uint32_t>(value));
}

// With its modifiers, in the sense of the instruction's type.
isa::Operand Translator::Source(const TokenOperand& operand, isa::Type type) {
    isa::Operand source = PlainSource(operand);
    if (operand.modifiers & kNegative) source.modifiers |= isa::kNegative;
    if (operand.modifiers & kAbsolute) source.modifiers |= isa::kAbsolute;
    // Negation is allowed for integers, but an absolute value is refused unless the type is Float
    // or Double.
    if (operand.modifiers & kAbsolute && type != isa::Type::Float && type != isa::Type::Double)
        throw CompileError("an integer's absolute value is an operand");
    return source;
}

// Finds where an operand lives and leaves its modifiers to Source. Cases that break share the
// swizzle set at the end; those that return have dealt with it already. Result uses this for
// temporaries too, to get their place before it sets a write mask.
isa::Operand Translator::PlainSource(const TokenOperand& operand) {
    isa::Operand source;
    switch (operand.type) {
        case OperandType::Temp:
            source = Register(isa::File::Temporary, operand.index[0].base);
            if (operand.index[0].base >= declarations_.temporaries)
                throw CompileError("an undeclared register is used");
            break;
        case OperandType::IndexableTemp: {
            const auto array = arrays_.find(operand.index[0].base);
            if (array == arrays_.end()) throw CompileError("an undeclared array is used");
            source.file = isa::File::Array;
            source.index = IndexOf(operand.index[1], array->second);
            break;
        }
        case OperandType::Immediate32:
        case OperandType::Immediate64: {
            isa::Literal value;
            // The swizzle is applied to the numbers themselves: 1, 2, 3, 4 read as wzyx becomes 4,
            // 3, 2, 1.
            for (uint32_t i = 0; i < 4; ++i) value[i] = operand.value[operand.Component(i)];
            return code_.Literal(value);
        }
        case OperandType::ConstantBuffer:
            return ConstantBuffer(operand);
        case OperandType::ImmediateConstantBuffer:
            source.file = isa::File::Table;
            source.index = IndexOf(operand.index[0], 0);
            source.second.base = kImmediateEntry;
            break;
        case OperandType::ThisPointer:  // the second of the two vectors that an interface has
            source.file = isa::File::Table;
            // FillInterfaceData lays them out this way: interface 2 has vectors 4 and 5, and its
            // `this` is 5.
            source.index = {static_cast<uint16_t>(operand.index[0].base * 2 + 1)};
            source.second.base = kInterfaceEntry;
            break;
        case OperandType::Input:
        case OperandType::InputControlPoint:
            return Input(operand);
        case OperandType::OutputControlPoint:
            source.file = isa::File::ControlPoint;
            source.index = IndexOf(operand.index[1], 0);
            source.second = IndexOf(operand.index[0], 0);
            break;
        case OperandType::InputPatchConstant:
            source.file = isa::File::Patch;
            source.index = IndexOf(operand.index[0], kPatchHeader);
            break;
        case OperandType::Output:
            source = OutputRegister(operand.Last());
            break;
        case OperandType::InputPrimitiveId:
            source = System(isa::SystemValue::PrimitiveId);
            break;
        case OperandType::OutputControlPointId:
            source = System(isa::SystemValue::ControlPointId);
            break;
        case OperandType::ForkInstanceId:
        case OperandType::JoinInstanceId:
        case OperandType::GsInstanceId:
            source = System(isa::SystemValue::InstanceId);
            break;
        case OperandType::DomainPoint:
            source = System(isa::SystemValue::DomainLocation);
            break;
        case OperandType::InputCoverageMask:
            source = System(isa::SystemValue::Coverage);
            break;
        case OperandType::InnerCoverage:
            source = System(isa::SystemValue::InnerCoverage);
            break;
        case OperandType::CycleCounter:
            source = System(isa::SystemValue::Clock);
            break;
        case OperandType::ThreadGroupId:
            source = System(isa::SystemValue::ThreadGroupId);
            break;
        case OperandType::ThreadIdInGroupFlattened:
            source = System(isa::SystemValue::LaneInGroup);
            break;
        // Both thread IDs come from operands kept ready, not from System, so no system value is
        // recorded here.
        case OperandType::ThreadIdInGroup:
            source = threadInGroup_;
            break;
        case OperandType::ThreadId:
            source = thread_;
            break;
        default:
            throw CompileError("operand type " + std::to_string(static_cast<uint32_t>(operand.type)) + " has no value");
    }
    source.components = operand.swizzle;
    return source;
}

// Tries three places in turn: a literal if all values read are known, a push register, and else
// the buffer's table entry. The first two need fixed indices. The buffer is marked as used in each
// case, even if a literal takes its place.
isa::Operand Translator::ConstantBuffer(const TokenOperand& operand) {
    const RegisterIndex &buffer = operand.index[0], &vector = operand.index[1];
    const uint32_t slot = buffer.base;
    if (slot > 14 && !buffer.isRelative) throw CompileError("there is no constant buffer " + std::to_string(slot));
    used_.constantBuffers |= buffer.isRelative ? 0x7FFF : 1u << slot;

    if (!buffer.isRelative && !vector.isRelative) {
        isa::Literal known;
        uint32_t count = 0;
        // Looks at components after the swizzle, so a read of xxxx needs just one known dword.
        // Component z of vector 3 is dword 3 * 4 + 2 = 14. One unknown value ends the attempt,
        // since a literal replaces the whole operand.
        for (uint32_t i = 0; i < 4; ++i) {
            const auto constant = std::ranges::find_if(plan_.constants, [&](const KnownConstant& one) {
                return one.buffer == slot && one.dword == vector.base * 4 + operand.Component(i);
            });
            if (constant == plan_.constants.end()) break;
            known[i] = constant->value;
            ++count;
        }
        if (count == 4) return code_.Literal(known);

        // A vector's place in the plan's list is the number of its push register, so the order of
        // the list matters.
        const auto pushed = std::ranges::find_if(
            plan_.pushed, [&](const PushedVector& one) { return one.slot == slot && one.vector == vector.base; });
        if (pushed != plan_.pushed.end())
            return Register(isa::File::Push, static_cast<uint32_t>(pushed - plan_.pushed.begin()), operand.swizzle);
    }
    isa::Operand source;
    source.file = isa::File::Table;
    source.components = operand.swizzle;
    source.index = IndexOf(vector, 0);
    source.second = IndexOf(buffer, kConstantEntry);
    // Takes the place of any relative index set above, so a fused shader's vector index must be
    // fixed. The slot is encoded as the component of fusedConstants_, and those two bits have room
    // for slots 0 to 3.
    if (IsFused()) source.index.relative = static_cast<uint16_t>(fusedConstants_.index.base << 2 | slot);
    return source;
}

isa::Operand Translator::Input(const TokenOperand& operand) {
    isa::Operand source;
    source.file = isa::File::Input;
    source.components = operand.swizzle;
    const RegisterIndex& index = operand.Last();
    if (index.base >= kRegisters) throw CompileError("there is no input " + std::to_string(index.base));
    const StageRegister& input = declarations_.inputs[index.base];

    switch (shader_.program) {
        case Program::Vertex: {  // registers that aren't fetched leave no gap
            const auto end = plan_.elements.begin() + index.base;
            const auto skipped = std::count(plan_.elements.begin(), end, 0);
            // Register 2 with one unfetched register before it becomes 1. The negated count is a
            // huge unsigned number, and the addition in IndexOf wraps to the right result.
            source.index = IndexOf(index, static_cast<uint32_t>(-skipped));
            return source;
        }
        case Program::Pixel: {
            // Components that the input doesn't declare are left out of the test. The rest must
            // all belong to one system value; a read that mixes it with other data falls through
            // to the ordinary input.
            const uint8_t components = SwizzledMask(operand.swizzle) & input.mask;
            const auto isAll = [&](SystemName name) { return components && !(components & ~input.MaskOf(name)); };
            if (isAll(SystemName::IsFrontFace)) return Swizzled(System(isa::SystemValue::FrontFacing), Replicate(0));
            if (isAll(SystemName::SampleIndex)) return Swizzled(System(isa::SystemValue::SampleIndex), Replicate(0));
            if (isAll(SystemName::Position)) {
                used_.positionComponents |= components;
                return Swizzled(System(isa::SystemValue::Position), operand.swizzle);
            }
            source.index = IndexOf(index, 0);
            return source;
        }
        default:
            source.index = IndexOf(index, 0);
            // With more than one index, the first picks the vertex or control point and the last
            // the register.
            if (operand.indexCount > 1) source.second = IndexOf(operand.index[0], 0);
            return source;
    }
}

// --- results

isa::Operand Translator::OutputRegister(const RegisterIndex& index) {
    isa::Operand output;
    const bool ofPatch = phase_ == Opcode::HsForkPhase || phase_ == Opcode::HsJoinPhase;
    output.file = ofPatch ? isa::File::Patch : isa::File::Output;
    uint32_t first = vertexHeader_;
    if (shader_.program == Program::Pixel) {
        // Register 0 holds depth, stencil and coverage, which Result writes, so target 2 goes to
        // register 3.
        first = 1;
        used_.targets |= index.isRelative ? 0xFF : 1u << (index.base & 7);
    } else if (shader_.program == Program::Hull) {
        // Patch constants lie behind a header; the outputs of other hull phases start at 0.
        first = ofPatch ? kPatchHeader : 0;
    }
    output.index = IndexOf(index, first);
    return output;
}

// What nobody reads isn't declared, and not written either.
uint8_t Translator::NeededComponents(const RegisterIndex& index) const {
    constexpr uint8_t kAll = 0xF;
    const bool isVertex = shader_.program == Program::Vertex || shader_.program == Program::Domain ||
                          shader_.program == Program::Geometry;
    // A relative index could hit any register, so no component can be left out.
    return isVertex && !index.isRelative && index.base < kRegisters ? declarations_.outputs[index.base].mask : kAll;
}

// Gives the place to write to. An empty operand means that the result is dropped, for Null as for
// an output without needed components.
isa::Operand Translator::Result(const TokenOperand& operand) {
    constexpr uint8_t kStencil = 2, kCoverage = 4;
    const auto moved = [&](uint8_t component) {
        // The value arrives in x, but stencil belongs in y and coverage in z of output 0. It goes
        // to a scratch register first, and a queued move puts it in place; that move has to run
        // after the instruction.
        const isa::Operand value = Temporary();
        movesAfterwards_.push_back({Written(Register(isa::File::Output, 0), component), Swizzled(value, Replicate(0))});
        return Written(value, 1);
    };
    switch (operand.type) {
        case OperandType::Null:
            return {};
        case OperandType::OutputDepth:
        case OperandType::OutputDepthGreaterEqual:
        case OperandType::OutputDepthLessEqual:
            return Written(Register(isa::File::Output, 0), 1);
        case OperandType::OutputStencilRef:
            return moved(kStencil);
        case OperandType::OutputCoverageMask:
            return moved(kCoverage);
        case OperandType::Output: {
            const uint8_t mask = operand.mask & NeededComponents(operand.Last());
            return mask ? Written(OutputRegister(operand.Last()), mask) : isa::Operand{};
        }
        case OperandType::Temp:
        case OperandType::IndexableTemp:
            return Written(PlainSource(operand), operand.mask);
        default:
            throw CompileError("operand type " + std::to_string(static_cast<uint32_t>(operand.type)) + " is written");
    }
}

}  // namespace host::compiler
