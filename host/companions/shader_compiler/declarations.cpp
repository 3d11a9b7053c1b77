/*
 * Gathers what a shader declares into one set of tables, in a single pass over its statements. The
 * constructor hands each statement to Read, which keeps simple numbers itself and passes
 * registers, memory and interfaces on to a method for each. Order matters in two places: outputs
 * go to the patch constants once a fork or join phase has begun, and shared memory is laid out in
 * the order of its declarations. Register and slot numbers are checked before they index an array,
 * and a CompileError ends the pass.
 */
#include "host/companions/shader_compiler/declarations.h"

#include <algorithm>
#include <bit>

namespace host::compiler {
namespace {

using namespace tokens;

// The position is the number that a declaration's token gives for its resource, so the order is
// fixed. ReadMemory refuses 11 and above.
constexpr std::array<isa::Dimension, 11> kDimensions = {
    isa::Dimension::None,
    isa::Dimension::Buffer,
    isa::Dimension::Texture1D,
    isa::Dimension::Texture2D,
    isa::Dimension::Texture2DMultisampled,
    isa::Dimension::Texture3D,
    isa::Dimension::TextureCube,
    isa::Dimension::Texture1DArray,
    isa::Dimension::Texture2DArray,
    isa::Dimension::Texture2DMultisampledArray,
    isa::Dimension::TextureCubeArray,
};

// The last index is the register, because an operand for control points has the number of points
// before it. With 32 registers, number 32 throws.
StageRegister& RegisterOf(StageRegisters& registers, const Statement& statement) {
    const uint32_t index = statement.operands[0].Last().base;
    if (index >= registers.size()) throw CompileError("register " + std::to_string(index) + " is declared");
    return registers[index];
}

// kCount comes from the array, so resources end at slot 127 and UAVs at slot 63.
template <size_t kCount>
Memory& Slot(std::array<Memory, kCount>& slots, uint32_t index) {
    if (index >= kCount) throw CompileError("slot " + std::to_string(index) + " is declared");
    return slots[index];
}

// Several statements can declare parts of one register, so the components add up. After mask
// 0b0011 without a name and 0b0100 with one, the mask is 0b0111 and just names[2] has that name. A
// component that is declared twice keeps the later name.
void AddComponents(StageRegister& stageRegister, const Statement& statement, SystemName name) {
    const uint8_t mask = statement.operands[0].mask;
    stageRegister.mask |= mask;
    for (uint32_t i = 0; i < 4; ++i)
        if (mask >> i & 1) stageRegister.names[i] = name;
}

}  // namespace

uint8_t StageRegister::MaskOf(SystemName name) const {
    uint8_t found = 0;
    // The mask is tested too, because a component that wasn't declared still holds its initial
    // name and could match.
    for (uint32_t i = 0; i < 4; ++i)
        if (mask >> i & 1 && names[i] == name) found |= static_cast<uint8_t>(1 << i);
    return found;
}

// Counts down from the top, so gaps are included: with registers 0 and 5 in use the answer is 6,
// and with none it is 0.
uint32_t CountRegisters(const StageRegisters& registers) {
    uint32_t count = kRegisters;
    while (count && !registers[count - 1].mask) --count;
    return count;
}

// program_ has to be set before the loop, since ReadInput asks which stage this is.
Declarations::Declarations(const TokenShader& shader) : program_(shader.program) {
    for (const Statement& statement : shader.statements) Read(statement);
}

void Declarations::Read(const Statement& statement) {
    const uint32_t token = statement.token;
    switch (statement.Opcode()) {
        case Opcode::CustomData:
            // Other classes of custom data are passed over. The span only refers to the
            // statement's numbers, so their storage has to outlive this object.
            if (kCustomDataClass.In(token) == static_cast<uint32_t>(CustomData::ImmediateConstantBuffer))
                immediateConstants = statement.numbers;
            break;
        case Opcode::HsForkPhase:
        case Opcode::HsJoinPhase:
            // Nothing sets this back, so outputs declared from here on count as patch constants.
            ofPatch_ = true;
            break;
        case Opcode::DclGlobalFlags:
            globalFlags |= kGlobalFlags.In(token);
            break;
        case Opcode::DclTemps:
            // Temporaries can be declared more than once, as by the phases of a hull shader. The
            // largest number has room for each of them.
            temporaries = std::max(temporaries, statement.Number());
            break;
        case Opcode::DclInput:
        case Opcode::DclInputSgv:
        case Opcode::DclInputSiv:
        case Opcode::DclInputPs:
        case Opcode::DclInputPsSgv:
        case Opcode::DclInputPsSiv:
            ReadInput(statement);
            break;
        case Opcode::DclOutput:
        case Opcode::DclOutputSgv:
        case Opcode::DclOutputSiv:
            ReadOutput(statement);
            break;
        case Opcode::DclResource:
        case Opcode::DclResourceRaw:
        case Opcode::DclResourceStructured:
        case Opcode::DclUavTyped:
        case Opcode::DclUavRaw:
        case Opcode::DclUavStructured:
        case Opcode::DclSharedRaw:
        case Opcode::DclSharedStructured:
            ReadMemory(statement);
            break;
        case Opcode::DclInputPrimitive:
            inputPrimitive = static_cast<GsPrimitive>(kGsPrimitive.In(token));
            break;
        case Opcode::DclOutputTopology:
            topology = static_cast<GsTopology>(kGsTopology.In(token));
            break;
        case Opcode::DclMaxOut:
            maximumVertices = statement.Number();
            break;
        case Opcode::DclGsInstanceCount:
            geometryInstances = statement.Number();
            break;
        case Opcode::DclStream:
            // The & 3 keeps the shift within four streams: stream 2 sets 0b0100.
            streams |= 1u << (statement.operands[0].Last().base & 3);
            break;
        case Opcode::DclInputControlPointCount:
            inputControlPoints = kControlPoints.In(token);
            break;
        case Opcode::DclOutputControlPointCount:
            outputControlPoints = kControlPoints.In(token);
            break;
        case Opcode::DclTessDomain:
            domain = static_cast<TessDomain>(kTessDomain.In(token));
            break;
        case Opcode::DclTessPartitioning:
            partitioning = static_cast<TessPartitioning>(kTessPartitioning.In(token));
            break;
        case Opcode::DclTessOutputPrimitive:
            tessOutput = static_cast<TessOutput>(kTessOutput.In(token));
            break;
        case Opcode::DclHsMaxTessFactor:
            // The number holds the bits of a float: 0x42800000 is 64.0.
            maximumTessFactor = std::bit_cast<float>(statement.Number());
            break;
        case Opcode::DclThreadGroup:
            // A dimension given as 0 counts as 1, so a group has at least one thread.
            for (uint32_t i = 0; i < 3; ++i) threadGroup[i] = std::max(statement.Number(i), 1u);
            break;
        case Opcode::DclFunctionTable:
        case Opcode::DclInterface:
            ReadInterface(statement);
            break;
        default:
            break;  // nothing that isn't found where it is used
    }
}

void Declarations::ReadInput(const Statement& statement) {
    const TokenOperand& operand = statement.operands[0];
    // The two plain forms carry no system name, so no number is read for them.
    const bool isNamed = !statement.Is(Opcode::DclInput) && !statement.Is(Opcode::DclInputPs);
    const auto name = isNamed ? static_cast<SystemName>(statement.Number()) : SystemName::Undefined;
    switch (operand.type) {
        case OperandType::Input:
        case OperandType::InputControlPoint: {
            StageRegister& input = RegisterOf(inputs, statement);
            AddComponents(input, statement, name);
            // Interpolation belongs to the whole register, so where several statements declare
            // parts of it, the last one decides.
            input.interpolation = static_cast<Interpolation>(kInterpolation.In(statement.token));
            if (input.interpolation > Interpolation::LinearNoPerspectiveSample)
                throw CompileError("an input is interpolated in an unknown way");
            break;
        }
        case OperandType::InputPatchConstant:
            // Other stages' declarations are passed over. A hull shader's patch constants enter
            // the table as outputs, through ReadOutput.
            if (program_ == Program::Domain) AddComponents(RegisterOf(patchConstants, statement), statement, name);
            break;
        default:
            // What has no register number is just one bit for its operand type, which Has looks
            // up.
            special_.set(static_cast<size_t>(operand.type));
    }
}

void Declarations::ReadOutput(const Statement& statement) {
    const TokenOperand& operand = statement.operands[0];
    const auto name =
        statement.Is(Opcode::DclOutput) ? SystemName::Undefined : static_cast<SystemName>(statement.Number());
    // Output 0 of the control point phase and output 0 of a later phase are different registers,
    // so ofPatch_ picks the table.
    if (operand.type == OperandType::Output)
        AddComponents(RegisterOf(ofPatch_ ? patchConstants : outputs, statement), statement, name);
    else
        special_.set(static_cast<size_t>(operand.type));
}

void Declarations::ReadMemory(const Statement& statement) {
    const uint32_t index = statement.operands[0].Last().base;
    const uint32_t dimension = kResourceDimension.In(statement.token);
    const auto typed = [&](isa::Access access) {
        if (dimension >= kDimensions.size())
            throw CompileError("unknown kind of resource " + std::to_string(dimension));
        return Memory{access, kDimensions[dimension]};
    };
    const Memory raw = {isa::Access::Raw, isa::Dimension::Buffer};
    // A function rather than a value, because the stride is to be read only from a structured
    // declaration.
    const auto structured = [&] { return Memory{isa::Access::Structured, isa::Dimension::Buffer, statement.Number()}; };
    // bytes has 64 bits so that neither the product of two 32-bit numbers nor the sum can wrap
    // around and slip under the limit.
    const auto share = [&](uint32_t stride, uint64_t bytes) {
        constexpr uint32_t kMostShared = 32768;
        if (sharedBytes + bytes > kMostShared) throw CompileError("a thread group shares more than 32 KiB");
        shared[index] = {isa::Access::Shared, isa::Dimension::Buffer, stride, sharedBytes};
        // Blocks start at multiples of 16: 20 bytes move sharedBytes from 0 to 32. The limit is a
        // multiple of 16 as well, so rounding up can't pass it.
        sharedBytes += (static_cast<uint32_t>(bytes) + 15) & ~15u;
    };
    switch (statement.Opcode()) {
        case Opcode::DclResource:
            Slot(resources, index) = typed(isa::Access::Texture);
            break;
        case Opcode::DclResourceRaw:
            Slot(resources, index) = raw;
            break;
        case Opcode::DclResourceStructured:
            Slot(resources, index) = structured();
            break;
        case Opcode::DclUavTyped:
            Slot(uavs, index) = typed(isa::Access::Typed);
            break;
        case Opcode::DclUavRaw:
            Slot(uavs, index) = raw;
            break;
        case Opcode::DclUavStructured:
            Slot(uavs, index) = structured();
            break;
        case Opcode::DclSharedRaw:
            share(0, statement.Number());
            break;
        default:
            // DclSharedStructured is the one opcode left. A stride of 12 with 5 elements takes 60
            // bytes, which share rounds up to 64.
            share(statement.Number(), uint64_t{statement.Number()} * statement.Number(1));
            break;
    }
}

void Declarations::ReadInterface(const Statement& statement) {
    // Copies the numbers, so unlike immediateConstants these lists don't depend on the shader's
    // tokens.
    const auto list = [&](size_t from, uint32_t count) {
        if (count > statement.numbers.size() - from) throw CompileError("a list of functions ends in the middle");
        const auto numbers = statement.numbers.subspan(from, count);
        return std::vector<uint32_t>(numbers.begin(), numbers.end());
    };
    const uint32_t number = statement.Number();
    if (statement.Is(Opcode::DclFunctionTable)) {
        // A table is its own number, a count and then the bodies, so the list starts at 2.
        functionTables[number] = list(2, statement.Number(1));
    } else {
        // The third number packs two counts: the elements of the interface, and the tables listed
        // from the fourth number on.
        const uint32_t counts = statement.Number(2);
        interfaces[number] = {kInterfaceArray.In(counts), list(3, kInterfaceTables.In(counts))};
    }
}

}  // namespace host::compiler
