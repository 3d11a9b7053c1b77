// Textures, buffers, shared memory and atomics.
#include "host/companions/shader_compiler/translator.h"

#include <algorithm>

namespace host::compiler {

using namespace tokens;

namespace {

// Where the operands of a texture instruction stand. First come the result and, for those with two results, the status;
// then the address, the offset if it is an operand, the resource and the sampler; what is left follows.
struct TextureRow {
    Opcode opcode;
    isa::Op op;
    bool hasSampler = true;
    bool hasOffset = false;
    bool hasClamp = false;   // the last operand
    // The comparing gathers start at 2, since source 1 is the place of an offset operand, whether
    // they have one or not.
    uint8_t firstExtra = 1;  // of the instruction's sources
};

// Forms that also return a status share the op of the plain form; the additional result is counted
// in the statement's own row.
constexpr TextureRow kTextures[] = {
    {Opcode::Sample, isa::Op::Sample},
    {Opcode::SampleC, isa::Op::SampleCompare},
    {Opcode::SampleCLz, isa::Op::SampleCompareLevelZero},
    {Opcode::SampleL, isa::Op::SampleLevel},
    {Opcode::SampleD, isa::Op::SampleGradient},
    {Opcode::SampleB, isa::Op::SampleBias},
    {Opcode::Lod, isa::Op::LevelOfDetail},
    {Opcode::Gather4, isa::Op::Gather},
    {Opcode::Gather4C, isa::Op::GatherCompare, true, false, false, 2},
    {Opcode::Gather4Po, isa::Op::Gather, true, true},
    {Opcode::Gather4PoC, isa::Op::GatherCompare, true, true, false, 2},
    {Opcode::Gather4S, isa::Op::Gather},
    {Opcode::Gather4CS, isa::Op::GatherCompare, true, false, false, 2},
    {Opcode::Gather4PoS, isa::Op::Gather, true, true},
    {Opcode::Gather4PoCS, isa::Op::GatherCompare, true, true, false, 2},
    {Opcode::SampleLS, isa::Op::SampleLevel},
    {Opcode::SampleCLzS, isa::Op::SampleCompareLevelZero},
    {Opcode::SampleClS, isa::Op::Sample, true, false, true},
    {Opcode::SampleBClS, isa::Op::SampleBias, true, false, true},
    {Opcode::SampleDClS, isa::Op::SampleGradient, true, false, true},
    {Opcode::SampleCClS, isa::Op::SampleCompare, true, false, true},
    {Opcode::Ld, isa::Op::Load, false},
    {Opcode::LdMs, isa::Op::Load, false},
    {Opcode::LdS, isa::Op::Load, false},
    {Opcode::LdMsS, isa::Op::Load, false},
};

// The plain opcode has no result, the immediate one has it as operand 0. Signed and unsigned
// maximum share an op and differ in the type alone, and so do the minimums.
struct AtomicRow {
    Opcode plain, immediate;
    isa::Op op;
    isa::Type type = isa::Type::Uint;
};

// An exchange has just the form with a result, so it stands in both columns and TranslateAtomic
// treats it as one that answers.
constexpr AtomicRow kAtomics[] = {
    {Opcode::AtomicAnd, Opcode::ImmAtomicAnd, isa::Op::AtomicAnd},
    {Opcode::AtomicOr, Opcode::ImmAtomicOr, isa::Op::AtomicOr},
    {Opcode::AtomicXor, Opcode::ImmAtomicXor, isa::Op::AtomicXor},
    {Opcode::AtomicIAdd, Opcode::ImmAtomicIAdd, isa::Op::AtomicAdd},
    {Opcode::AtomicIMax, Opcode::ImmAtomicIMax, isa::Op::AtomicMaximum, isa::Type::Int},
    {Opcode::AtomicIMin, Opcode::ImmAtomicIMin, isa::Op::AtomicMinimum, isa::Type::Int},
    {Opcode::AtomicUMax, Opcode::ImmAtomicUMax, isa::Op::AtomicMaximum},
    {Opcode::AtomicUMin, Opcode::ImmAtomicUMin, isa::Op::AtomicMinimum},
    {Opcode::AtomicCmpStore, Opcode::ImmAtomicCmpExch, isa::Op::AtomicCompareExchange},
    {Opcode::ImmAtomicExch, Opcode::ImmAtomicExch, isa::Op::AtomicExchange},
};

// Marks a slot in a set of 128 bits: slot 37 is bit 5 of word 1. A relative index may reach any
// slot, so it marks them all.
void AddSlot(std::array<uint32_t, 4>& slots, const RegisterIndex& index) {
    if (index.isRelative)
        slots.fill(~0u);
    else
        slots[index.base / 32] |= 1u << index.base % 32;
}

bool Compares(isa::Op op) {
    return op == isa::Op::SampleCompare || op == isa::Op::SampleCompareLevelZero || op == isa::Op::GatherCompare;
}

}  // namespace

// Finds the declaration behind an operand, or throws. A relative index is looked up by its base
// alone, so that one slot stands for the whole range. Render targets have no declaration and get a
// static constant, which must outlive the call because a reference is returned.
const Memory& Translator::MemoryOf(const TokenOperand& operand) const {
    static constexpr Memory kTargets = {isa::Access::Target, isa::Dimension::None};
    const uint32_t index = operand.Last().base;
    const Memory* memory = nullptr;
    if (operand.type == OperandType::Rasterizer) memory = &kTargets;
    if (operand.type == OperandType::Resource && index < declarations_.resources.size())
        memory = &declarations_.resources[index];
    if (operand.type == OperandType::Uav && index < declarations_.uavs.size()) memory = &declarations_.uavs[index];
    if (operand.type == OperandType::SharedMemory && declarations_.shared.contains(index))
        memory = &declarations_.shared.at(index);
    if (!memory || memory->access == isa::Access::None)
        throw CompileError("memory " + std::to_string(index) + " isn't declared");
    return *memory;
}

// Describes the memory for an instruction and records its use on the way, so it isn't a mere
// query. IndexOf may add code for a relative index, which is why callers complete the surface
// before they add the instruction itself.
isa::Surface Translator::SurfaceOf(const TokenOperand& operand) {
    const Memory& memory = MemoryOf(operand);
    isa::Surface surface;
    surface.access = memory.access;
    surface.dimension = memory.dimension;
    surface.stride = memory.stride;
    surface.components = operand.swizzle;
    const RegisterIndex& index = operand.Last();
    if (operand.type == OperandType::Resource) {
        surface.entry = IndexOf(index, kViewEntry);
        AddSlot(used_.views, index);
    } else if (operand.type == OperandType::Uav) {
        surface.entry = IndexOf(index, kUavEntry);
        used_.uavs |= index.isRelative ? ~uint64_t{0} : uint64_t{1} << index.base;
        used_.accessesUavs = true;
    }
    if (IsFused()) UseFusedImage(surface, index.base, operand.type == OperandType::Uav);
    return surface;
}

// Shared memory is addressed by bytes alone: its structures exist only in the shader.
void Translator::SetAddress(isa::Instruction& instruction, const TokenOperand& memory, const TokenOperand& address,
                            const TokenOperand* offset) {
    // Source 0 gets the address and, for structured memory, source 1 the byte in the structure. In
    // shared memory both are folded into one byte address: with base 64, stride 16, element 3 and
    // byte 4 it is 3 * 16 + 4 + 64 = 116.
    const Memory& described = MemoryOf(memory);
    isa::Operand element = Source(address);
    // Atomics have the byte in a structure as second component of the address.
    isa::Operand byte = offset ? Source(*offset) : Swizzled(element, Replicate(1));
    if (described.access == isa::Access::Shared) {
        const isa::Operand sum = Temporary();
        const isa::Operand base = code_.Literal(described.base);
        if (described.stride)
            code_.Add(isa::Op::MultiplyAdd, isa::Type::Uint, Written(sum, 1),
                      {element, code_.Literal(described.stride), byte});
        // Without a stride nothing has written sum yet, so the addition is needed even for a base
        // of zero. With a stride and no base, sum is complete already.
        if (described.base || !described.stride)
            code_.Add(isa::Op::Add, isa::Type::Uint, Written(sum, 1), {described.stride ? sum : element, base});
        element = sum;
    }
    instruction.from[0] = element;
    if (described.access == isa::Access::Structured) instruction.from[1] = byte;
}

// Walks the operands with a cursor from the front and takes a clamp from the back. False means
// that the opcode isn't in the table and nothing was added.
bool Translator::TranslateTexture(const Statement& statement) {
    const auto row = std::ranges::find(kTextures, statement.Opcode(), &TextureRow::opcode);
    if (row == std::end(kTextures)) return false;
    const auto& operands = statement.operands;
    isa::Instruction instruction{.op = row->op, .offset = statement.texelOffset};
    // Skips the results: a plain sample has its address at operand 1, one with a status at 2.
    size_t next = statement.row->results;
    size_t end = operands.size();

    // Source uses the type just to decide whether an absolute value is allowed. It converts
    // nothing, so the address of a load can pass as Float too.
    instruction.from[0] = Source(operands[next++], isa::Type::Float);
    if (row->hasOffset) instruction.from[1] = Source(operands[next++], isa::Type::Int);
    // Has to come before the cursor moves past the resource. SurfaceOf marks the same slot among
    // all views; this set holds those read with a comparison.
    if (Compares(row->op)) AddSlot(used_.comparedViews, operands[next].Last());
    instruction.surface = SurfaceOf(operands[next++]);
    if (row->hasSampler) {
        const TokenOperand& sampler = operands[next++];
        instruction.sampler = IndexOf(sampler.Last(), 0);
        used_.samplers |= sampler.Last().isRelative ? 0xFFFF : 1u << (sampler.Last().base & 15);
        // A gather reads one channel, which the swizzle of the sampler operand names.
        if (row->op == isa::Op::Gather || row->op == isa::Op::GatherCompare)
            instruction.detail = static_cast<uint8_t>(sampler.Component(0));
    }
    // Shortening the range keeps the clamp out of the loop below. For SampleDClS, which has two
    // results, operands 5 and 6 go to sources 1 and 2, and the clamp, operand 7, to source 3.
    if (row->hasClamp) instruction.from[3] = Source(operands[--end], isa::Type::Float);
    for (uint32_t extra = row->firstExtra; next < end; ++next, ++extra)
        instruction.from[extra] = Source(operands[next], isa::Type::Float);
    Emit(instruction, statement);
    return true;
}

// Loads have their memory as the last operand, stores as the first, and queries at a place that
// depends on the opcode. False means that the opcode is none of these.
bool Translator::TranslateMemory(const Statement& statement) {
    const auto& operands = statement.operands;
    const auto load = [&](bool structured) {
        isa::Instruction instruction{.op = isa::Op::Load, .type = isa::Type::Uint};
        const size_t address = statement.row->results;
        SetAddress(instruction, operands.back(), operands[address], structured ? &operands[address + 1] : nullptr);
        instruction.surface = SurfaceOf(operands.back());
        Emit(instruction, statement);
        return true;
    };
    const auto store = [&](bool structured) {
        isa::Instruction instruction{.op = isa::Op::Store, .type = isa::Type::Uint};
        SetAddress(instruction, operands[0], operands[1], structured ? &operands[2] : nullptr);
        // Sources 0 and 1 belong to the address, even if the second stays empty.
        instruction.from[2] = Source(operands.back());
        instruction.surface = SurfaceOf(operands[0]);
        // Must follow SurfaceOf, which puts the swizzle here; a store needs its write mask
        // instead.
        instruction.surface.components = operands[0].mask;
        used_.writesUavs |= operands[0].type == OperandType::Uav;
        code_.Add(instruction);
        return true;
    };
    const auto query = [&](isa::Op op, isa::Type type, size_t memory) {
        isa::Instruction instruction{.op = op, .type = type};
        instruction.surface = SurfaceOf(operands[memory]);
        // What is neither the result nor the memory is the argument: operand 1 for ResInfo,
        // operand 2 for SamplePos, while BufInfo has none.
        for (size_t i = 1; i < operands.size(); ++i)
            if (i != memory) instruction.from[0] = Source(operands[i]);
        return instruction;
    };
    switch (statement.Opcode()) {
        case Opcode::LdRaw:
        case Opcode::LdRawS:
        case Opcode::LdUavTyped:
        case Opcode::LdUavTypedS:
            return load(false);
        case Opcode::LdStructured:
        case Opcode::LdStructuredS:
            return load(true);
        case Opcode::StoreRaw:
        case Opcode::StoreUavTyped:
            return store(false);
        case Opcode::StoreStructured:
            return store(true);
        case Opcode::ResInfo: {
            const auto form = static_cast<ResInfoType>(kResInfoType.In(statement.token));
            isa::Instruction instruction =
                query(isa::Op::ResourceInfo, form == ResInfoType::Uint ? isa::Type::Uint : isa::Type::Float, 2);
            // Both float forms have the same type, so this flag tells the reciprocal one apart.
            instruction.detail = form == ResInfoType::ReciprocalFloat;
            Emit(instruction, statement);
            return true;
        }
        case Opcode::BufInfo:
            Emit(query(isa::Op::BufferInfo, isa::Type::Uint, 1), statement);
            return true;
        case Opcode::SampleInfo:
            Emit(query(isa::Op::SampleCount, kSampleInfoIsUint.In(statement.token) ? isa::Type::Uint : isa::Type::Float,
                       1),
                 statement);
            return true;
        case Opcode::SamplePos:
            Emit(query(isa::Op::SamplePosition, isa::Type::Float, 1), statement);
            return true;
        default:
            return false;
    }
}

bool Translator::TranslateAtomic(const Statement& statement) {
    const auto& operands = statement.operands;
    // A UAV's counter has no address, so these two need neither SetAddress nor the table. Moving
    // the counter counts as a write.
    if (statement.Is(Opcode::ImmAtomicAlloc) || statement.Is(Opcode::ImmAtomicConsume)) {
        isa::Instruction instruction{
            .op = statement.Is(Opcode::ImmAtomicAlloc) ? isa::Op::CounterUp : isa::Op::CounterDown,
            .type = isa::Type::Uint};
        instruction.surface = SurfaceOf(operands[1]);
        instruction.to[0] = Result(operands[0]);
        used_.writesUavs = true;
        code_.Add(instruction);
        return true;
    }
    const auto row = std::ranges::find_if(kAtomics, [&](const AtomicRow& atomic) {
        return statement.Is(atomic.plain) || statement.Is(atomic.immediate);
    });
    if (row == std::end(kAtomics)) return false;

    // Serves as a number too: a result moves the other operands up by one. ImmAtomicIAdd has
    // result, memory, address and value at 0 to 3, AtomicIAdd the last three at 0 to 2.
    const bool answers = statement.Is(row->immediate);
    const TokenOperand& memory = operands[answers];
    isa::Instruction instruction{.op = row->op, .type = row->type};
    SetAddress(instruction, memory, operands[answers + 1], nullptr);
    instruction.from[2] = Source(operands.back());
    // The value to compare stands between the address and the new value: for ImmAtomicCmpExch,
    // operand 3 goes to source 3 and operand 4 to source 2.
    if (row->op == isa::Op::AtomicCompareExchange) instruction.from[3] = Source(operands[answers + 2]);
    instruction.surface = SurfaceOf(memory);
    if (answers) instruction.to[0] = Result(operands[0]);
    used_.writesUavs |= memory.type == OperandType::Uav;
    code_.Add(instruction);
    return true;
}

}  // namespace host::compiler
