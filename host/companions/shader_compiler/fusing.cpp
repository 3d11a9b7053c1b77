/*
 * Finds compute shaders whose successive dispatches can run as passes of a loop in one kernel, and
 * writes the code of that loop. FindFusing tries rows, then columns, and asks a Keeper about each
 * statement; the Keeper relies on Copies to know which registers still hold a thread's coordinate.
 * In the translator, BeginFused sets up the registers and the start of the loop, UseFusedImage
 * sends image accesses through them, and RepeatFused advances them and jumps back. BeginFused has
 * to come first, since the other two use what it allocates.
 */
#include "host/companions/shader_compiler/fusing.h"

#include <algorithm>
#include <set>

namespace host::compiler {

using namespace tokens;
using Fusing = CompiledComputeProgram::Fusing;

namespace {

constexpr uint32_t kImages = 2;  // that a dispatch reads, and that it writes

// With no register added to an index, its base is the whole index and can be compared now.
bool IsFixed(const TokenOperand& operand) {
    return std::ranges::none_of(operand.index, &RegisterIndex::isRelative);
}

// --- where an image is reached

// What addresses are made of.
enum class Part : uint8_t { ThreadX, ThreadY, Zero };

// The components of temporary registers that hold nothing but one such part, from where they are first written on.
// Copies of copies don't count.
class Copies {
public:
    Copies(const TokenShader& shader, Part part) : part_(part) {
        uint32_t depth = 0;
        for (const Statement& statement : shader.statements) {
            if (statement.row->IsDeclaration()) continue;
            // Depth falls before the results of a closing statement are noted and rises after
            // those of an opening one, so it counts just the blocks around a statement.
            if (statement.Is(Opcode::EndIf) || statement.Is(Opcode::EndLoop) || statement.Is(Opcode::EndSwitch))
                --depth;
            for (uint32_t i = 0; i < statement.row->results; ++i) Note(statement, statement.operands[i], depth);
            if (statement.Is(Opcode::If) || statement.Is(Opcode::Loop) || statement.Is(Opcode::Switch)) ++depth;
        }
    }

    bool Has(const TokenOperand& operand, uint32_t at) const {
        const uint32_t component = operand.Component(at);
        if (operand.modifiers || !IsFixed(operand)) return false;
        // Part's numbers serve as component numbers: ThreadX is 0 and ThreadY is 1. Keeper's
        // along_ relies on this too.
        if (operand.type == OperandType::ThreadId) return component == static_cast<uint32_t>(part_);
        if (operand.type == OperandType::Immediate32) return part_ == Part::Zero && operand.value[component] == 0;
        const Place place = {operand.index[0].base, component};
        // One other write anywhere in the shader rules a component out. If r0.x is copied from the
        // thread's x and later incremented, it is in both sets and the answer is false.
        return operand.type == OperandType::Temp && copies_.contains(place) && !others_.contains(place);
    }

private:
    using Place = std::pair<uint32_t, uint32_t>;

    void Note(const Statement& statement, const TokenOperand& result, uint32_t depth) {
        if (result.type != OperandType::Temp) return;
        for (uint32_t i = 0; i < 4; ++i) {
            if (!(result.mask >> i & 1)) continue;
            const Place place = {result.index[0].base, i};
            // Temporaries are refused as sources because the walk isn't over: a register that
            // looks like a copy now may be overwritten further on.
            const bool isCopy = statement.Is(Opcode::Mov) && !kSaturate.In(statement.token) &&
                                statement.operands[1].type != OperandType::Temp && Has(statement.operands[1], i);
            // A first copy inside a branch or loop may not have run when the register is read
            // after it, so it counts as another write. Once there is a copy outside, repeating it
            // inside changes nothing.
            const bool mayBeLate = depth != 0 && !copies_.contains(place);
            (isCopy && !mayBeLate ? copies_ : others_).insert(place);
        }
    }

    const Part part_;
    std::set<Place> copies_, others_;
};

bool IsImage(const TokenOperand& operand, const Declarations& declarations) {
    // The slot is checked before it indexes the declarations. A slot that isn't declared has
    // dimension None and is refused below.
    if (!IsFixed(operand) || operand.Last().base >= kImages) return false;
    const Memory& memory = operand.type == OperandType::Uav ? declarations.uavs[operand.Last().base]
                                                            : declarations.resources[operand.Last().base];
    return memory.dimension == isa::Dimension::Texture2D;
}

// --- what else a shader does

bool IsAllowed(const TokenOperand& operand) {
    switch (operand.type) {
        case OperandType::ConstantBuffer:
            // IsFixed covers the offset within the buffer too, which CountFusedConstants needs to
            // find the last constant read.
            return IsFixed(operand) && operand.index[0].base < FusedThreadData::kConstantBuffers;
        case OperandType::Temp:
        case OperandType::IndexableTemp:
        case OperandType::Immediate32:
        case OperandType::Immediate64:
        case OperandType::ImmediateConstantBuffer:
        case OperandType::Null:
        case OperandType::ThreadId:
            return true;
        // Images, shared memory and the other ids of a thread end up here. BeginFused rebuilds
        // just the thread's id, so no other id may be used.
        default:
            return false;
    }
}

// Calls and barriers aren't in the list, so a shader that has them isn't fused.
bool IsFlow(Opcode opcode) {
    constexpr Opcode kFlow[] = {
        Opcode::If,      Opcode::Else,     Opcode::EndIf,  Opcode::Loop,       Opcode::EndLoop,   Opcode::Break,
        Opcode::BreakIf, Opcode::Continue, Opcode::Switch, Opcode::Case,       Opcode::Default,   Opcode::EndSwitch,
        Opcode::Ret,     Opcode::RetC,     Opcode::Nop,    Opcode::CustomData, Opcode::ContinueIf};
    return std::ranges::find(kFlow, opcode) != std::end(kFlow);
}

// Whether a statement leaves the images alone, or keeps to the threads of one row or column of them.
class Keeper {
public:
    Keeper(const TokenShader& shader, const Declarations& declarations, Part part)
        : declarations_(declarations),
          along_(static_cast<uint32_t>(part)),
          thread_(shader, part),
          zero_(shader, Part::Zero) {}

    bool Allows(const Statement& statement) const {
        constexpr uint32_t kLevel = 3;
        const auto& operands = statement.operands;
        // The operands are result, address and image. A level other than 0 or a texel offset could
        // reach outside the thread's own row or column, so both have to be known to be zero.
        if (statement.Is(Opcode::Ld))
            return Reaches(operands[2], operands[1]) && zero_.Has(operands[1], kLevel) &&
                   statement.texelOffset == std::array<int8_t, 3>{};
        if (statement.Is(Opcode::StoreUavTyped)) return Reaches(operands[0], operands[1]) && IsAllowed(operands[2]);
        return statement.row->IsDeclaration() || ((IsArithmetic(statement.Opcode()) || IsFlow(statement.Opcode())) &&
                                                  std::ranges::all_of(operands, IsAllowed));
    }

private:
    // Only one coordinate has to be the thread's own. For rows that is y, so a load at (x + 3, y)
    // is allowed while one at (x, y + 1) is not.
    bool Reaches(const TokenOperand& image, const TokenOperand& address) const {
        return IsImage(image, declarations_) && thread_.Has(address, along_);
    }

    const Declarations& declarations_;
    const uint32_t along_;
    const Copies thread_, zero_;
};

}  // namespace

Fusing FindFusing(const TokenShader& shader, const Declarations& declarations) {
    constexpr std::pair<Part, Fusing> kParts[] = {{Part::ThreadY, Fusing::Rows}, {Part::ThreadX, Fusing::Columns}};
    const auto& [x, y, z] = declarations.threadGroup;
    // Groups have to be square and one thread deep: 8x8x1 goes on, 8x4x1 doesn't.
    if (x != y || z != 1) return Fusing::No;
    for (const auto& [part, fusing] : kParts) {
        const Keeper keeper(shader, declarations, part);
        // Rows come first, so a shader that touches nothing but its own texel is fused by rows
        // though columns would do as well.
        if (std::ranges::all_of(shader.statements, [&](const Statement& one) { return keeper.Allows(one); }))
            return fusing;
    }
    return Fusing::No;
}

// For shaders that FindFusing has accepted, as buffer numbers index the array unchecked. Gives the
// end of the last constant read: if the highest is number 4, the size of five literals. A buffer
// that isn't read gives 0.
std::array<uint32_t, FusedThreadData::kConstantBuffers> CountFusedConstants(const TokenShader& shader) {
    std::array<uint32_t, FusedThreadData::kConstantBuffers> bytes{};
    for (const Statement& statement : shader.statements) {
        if (statement.row->IsDeclaration()) continue;
        for (const TokenOperand& operand : statement.operands) {
            if (operand.type != OperandType::ConstantBuffer) continue;
            uint32_t& end = bytes[operand.index[0].base];
            end = std::max(end, (operand.index[1].base + 1) * uint32_t{sizeof(isa::Literal)});
        }
    }
    return bytes;
}

// --- the kernel

namespace {

// These are masks: the count is in x, the offset for writes in y and that for reads in z.
constexpr uint8_t kCount = 1, kWritten = 2, kRead = 4;  // components of Translator::fused_
constexpr uint32_t kFusedDataVector = 0, kConstantStepsVector = 1;

}  // namespace

// The lanes of a group lie along its row or column.
void Translator::BeginFused() {
    // Component of the thread's id that runs along a group. For rows, lane 3 of the group whose id
    // has y = 5 becomes thread (3, 5).
    const uint32_t along = plan_.fusing == Fusing::Rows ? 0 : 1;
    const auto only = [](uint32_t component) { return static_cast<uint8_t>(1 << component); };
    thread_ = LastingTemporary();
    fused_ = LastingTemporary();
    fusedConstants_ = LastingTemporary();
    code_.Add(isa::Op::Move, isa::Type::Uint, Written(thread_, only(along)),
              {Swizzled(System(isa::SystemValue::LaneInGroup), Replicate(0))});
    code_.Add(isa::Op::Move, isa::Type::Uint, Written(thread_, only(1 - along)),
              {System(isa::SystemValue::ThreadGroupId)});
    code_.Add(isa::Op::Move, isa::Type::Uint, Written(fused_, kCount | kWritten), {code_.Literal(0)});
    // UseFusedImage adds kUavEntry and the slot, so reads start at kOddImages + slot and writes at
    // kUavEntry + slot.
    code_.Add(isa::Op::Move, isa::Type::Uint, Written(fused_, kRead),
              {code_.Literal(FusedThreadData::kOddImages - kUavEntry)});
    code_.Add(isa::Op::Move, isa::Type::Uint, Written(fusedConstants_, 0xF), {code_.Literal(0)});
    // Placed after the setup, because a jump to before it would reset the count and the offsets on
    // each pass.
    code_.Place(fusedBegin_);
}

// The next dispatch reads what this one has written, and writes where it has read.
void Translator::RepeatFused() {
    // Two bits for each component, lowest first: x and w stay, y takes z and z takes y.
    constexpr uint8_t kSwapped = 0b11'01'10'00;
    const isa::Operand isLast = Temporary();
    Label end;
    // The count is raised and compared after the body, so the body runs at least once. With 3
    // dispatches it reaches 3 after the third pass and the loop ends.
    code_.Add(isa::Op::Add, isa::Type::Uint, Written(fused_, kCount), {fused_, code_.Literal(1)});
    code_.Add(isa::Op::Equal, isa::Type::Uint, Written(isLast, 1),
              {fused_, Register(isa::File::Push, kFusedDataVector)});
    code_.Jump(end, isa::Op::Jump, isa::Condition::IfNotZero, isLast);
    // A single Move swaps both offsets, where two would overwrite one before it was read.
    code_.Add(isa::Op::Move, isa::Type::Uint, Written(fused_, kWritten | kRead), {Swizzled(fused_, kSwapped)});
    code_.Add(isa::Op::Add, isa::Type::Uint, Written(fusedConstants_, 0xF),
              {fusedConstants_, Register(isa::File::Push, kConstantStepsVector)});
    // The next pass reads what this one wrote. A barrier within the group is enough, since Keeper
    // lets threads reach only the row or column that their group covers.
    code_.Add({.op = isa::Op::Barrier, .detail = isa::kBarrierGroup | isa::kBarrierUavs});
    code_.Jump(fusedBegin_);
    code_.Place(end);
}

void Translator::UseFusedImage(isa::Surface& surface, uint32_t slot, bool writes) const {
    // Component numbers that match kWritten (y) and kRead (z). Reads become typed UAV accesses
    // too, because an image that is read in one pass is written in the next.
    const uint32_t component = writes ? 1 : 2;
    surface.access = isa::Access::Typed;
    // The second value names a register and its component in one number: register 7 with component
    // 2 gives 7 * 4 + 2 = 30.
    surface.entry = {static_cast<uint16_t>(kUavEntry + slot),
                     static_cast<uint16_t>(fused_.index.base << 2 | component)};
}

}  // namespace host::compiler
