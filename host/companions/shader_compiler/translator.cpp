/*
 * Turns the statements of a shader into instructions, in one walk that the constructor makes. Each
 * statement goes to the first group of methods that accepts it; control flow, calls and the needs
 * of single stages are handled here. blocks_ holds the open Ifs, Loops and Switches with the
 * labels of their jumps, and a label may be used before it is placed. Some code has no statement
 * of its own: thread numbers at the start, system values before a vertex is finished, tessellation
 * factors at the end.
 */
#include "host/companions/shader_compiler/translator.h"

#include <algorithm>
#include <bit>

namespace host::compiler {

using namespace tokens;

namespace {

// Where the tessellator looks for each factor.
struct FactorRow {
    SystemName name;
    uint8_t slot, component;
};

// A shader has the factors of one kind of patch, so the kinds can share slots: the edges of quads
// and triangles lie in slot 0 and what is inside them in slot 1, while a line has both of its
// factors in slot 0.
constexpr FactorRow kFactors[] = {
    {SystemName::QuadEdgeU0, 0, 0},     {SystemName::QuadEdgeV0, 0, 1},     {SystemName::QuadEdgeU1, 0, 2},
    {SystemName::QuadEdgeV1, 0, 3},     {SystemName::QuadInsideU, 1, 0},    {SystemName::QuadInsideV, 1, 1},
    {SystemName::TriangleEdgeU0, 0, 0}, {SystemName::TriangleEdgeV0, 0, 1}, {SystemName::TriangleEdgeW0, 0, 2},
    {SystemName::TriangleInside, 1, 0}, {SystemName::LineDensity, 0, 0},    {SystemName::LineDetail, 0, 1},
};

// The limit is for the registers of all indexable arrays together.
constexpr uint32_t kMostArrays = 4096;

// Relies on the order of the enumeration. HsDecls lies outside the range, since it opens no phase.
bool OpensPhase(Opcode opcode) {
    return opcode >= Opcode::HsControlPointPhase && opcode <= Opcode::HsJoinPhase;
}

}  // namespace

// Lasting temporaries begin behind those that the shader declares and a fixed number that is set
// aside for single statements.
Translator::Translator(const TokenShader& shader, const Declarations& declarations, const Plan& plan)
    : shader_(shader),
      declarations_(declarations),
      plan_(plan),
      nextTemporary_(declarations.temporaries + kStatementTemporaries) {
    const auto writesDistances = [](const StageRegister& output) {
        return output.MaskOf(SystemName::ClipDistance) || output.MaskOf(SystemName::CullDistance);
    };
    // Without clip and cull distances, the vertices of a geometry shader need less room before
    // their own outputs. This has to be settled before the walk, because CopySystemValues counts
    // the outputs from vertexHeader_.
    if (shader.program == Program::Geometry && std::ranges::none_of(declarations.outputs, writesDistances))
        vertexHeader_ = kShortVertexHeader;
    // Comes before the first statement, as any of them may read the thread numbers.
    if (shader.program == Program::Compute) BeginCompute();

    for (; at_ < shader.statements.size(); ++at_) {
        Translate(shader.statements[at_]);
        // Moves that a statement has put off go behind all of its instructions, but before the
        // next statement, which may read what they write.
        for (const auto& [to, from] : movesAfterwards_) code_.Add(isa::Op::Move, isa::Type::Uint, to, {from});
        movesAfterwards_.clear();
        // The scratch registers of a statement are free again from here. A value that is needed
        // for longer has to come from LastingTemporary.
        statementTemporaries_ = 0;
    }
    EndPhase();
    if (!blocks_.empty()) throw CompileError("a block isn't closed");
    // A call makes the entry for its label even if the function comes later. By now each one must
    // have been placed, or its calls would lead nowhere.
    for (const auto* labels : {&labels_, &functions_})
        for (const auto& [number, label] : *labels)
            if (label.IsMissing()) throw CompileError("function " + std::to_string(number) + " is called and missing");
    // Opens a phase of its own, so EndPhase must have closed the last one of the shader before.
    if (shader.program == Program::Hull) WriteTessellationFactors();
}

void Translator::Translate(const Statement& statement) {
    if (statement.row->IsDeclaration()) {
        if (statement.Is(Opcode::DclIndexableTemp)) {
            // The arrays lie one behind the other: one with 16 registers moves the start of the
            // next by 16.
            arrays_[statement.Number(0)] = nextArray_;
            // Compares with what is left, because adding a huge count to nextArray_ could wrap
            // around.
            if (statement.Number(1) > kMostArrays - nextArray_) throw CompileError("the arrays are too large");
            nextArray_ += statement.Number(1);
        }
        const bool countsInstances =
            statement.Is(Opcode::DclHsForkPhaseInstanceCount) || statement.Is(Opcode::DclHsJoinPhaseInstanceCount);
        // The declaration stands inside its phase, so it belongs to the newest entry and replaces
        // the single lane that BeginPhase has set.
        if (countsInstances && !phases_.empty()) phases_.back().lanes = static_cast<uint16_t>(statement.Number());
        return;
    }
    // The first method that answers true has dealt with the statement, and the rest aren't asked.
    if (TranslateArithmetic(statement) || TranslateTexture(statement) || TranslateFlow(statement) ||
        TranslateMemory(statement) || TranslateAtomic(statement) || TranslateStage(statement))
        return;
    throw CompileError("the instruction " + std::string(statement.row->text) + " isn't supported");
}

void Translator::Emit(isa::Instruction instruction, const Statement& statement) {
    for (uint32_t i = 0; i < statement.row->results; ++i) instruction.to[i] = Result(statement.operands[i]);
    instruction.saturate = kSaturate.In(statement.token);
    // With no place for either result, the instruction is left out. So this method suits only
    // instructions that do nothing beyond their results.
    if (instruction.to[0] || instruction.to[1]) code_.Add(instruction);
}

// --- flow

isa::Condition Translator::ConditionOf(const Statement& statement) {
    return kTestNonZero.In(statement.token) ? isa::Condition::IfNotZero : isa::Condition::IfZero;
}

// Searches from the inside out and passes over Ifs. In a Switch within a Loop, a Break finds the
// Switch, while a Continue asks for loops only and finds the Loop.
Translator::Block& Translator::Innermost(bool loopOnly) {
    for (auto block = blocks_.rbegin(); block != blocks_.rend(); ++block)
        if (block->kind == Opcode::Loop || (block->kind == Opcode::Switch && !loopOnly)) return *block;
    throw CompileError("there is nothing to leave");
}

bool Translator::TranslateFlow(const Statement& statement) {
    const auto& operands = statement.operands;
    // The innermost block must be of the kind that the statement closes: an EndLoop while an If is
    // still open is an error.
    const auto innermost = [&](Opcode kind) -> Block& {
        if (blocks_.empty() || blocks_.back().kind != kind)
            throw CompileError(std::string(statement.row->text) + " closes nothing");
        return blocks_.back();
    };
    constexpr auto kJump = isa::Op::Jump;
    switch (statement.Opcode()) {
        case Opcode::Nop:
        case Opcode::CustomData:
        case Opcode::HsDecls:
            return true;

        case Opcode::If: {
            const isa::Operand value = Source(operands[0]);
            // The jump leads past the branch, so it is taken in the opposite case of the one in
            // which the branch runs.
            const bool runsIfZero = ConditionOf(statement) == isa::Condition::IfZero;
            blocks_.push_back({.kind = Opcode::If});
            code_.Jump(blocks_.back().otherwise, kJump, runsIfZero ? isa::Condition::IfNotZero : isa::Condition::IfZero,
                       value);
            return true;
        }
        case Opcode::Else:
            // This jump takes the first branch over the second one, so it has to be emitted before
            // the start of the second is placed.
            code_.Jump(innermost(Opcode::If).end);
            code_.Place(blocks_.back().otherwise);
            // The label has its place now. An empty one lets EndIf place `otherwise` without
            // asking whether there was an Else.
            blocks_.back().otherwise = {};
            return true;
        case Opcode::EndIf:
            // Without an Else, the jump of the If is still waiting and leads here. With one, it is
            // the jump at the end of the first branch that does, through `end`.
            code_.Place(innermost(Opcode::If).otherwise);
            code_.Place(blocks_.back().end);
            blocks_.pop_back();
            return true;

        case Opcode::Loop:
            blocks_.push_back({.kind = Opcode::Loop});
            code_.Place(blocks_.back().begin);
            return true;
        case Opcode::EndLoop:  // lanes that continue wait here for the others
            code_.Place(innermost(Opcode::Loop).continues);
            // This jump has no condition, so only a break or a return leads out of the loop.
            code_.Jump(blocks_.back().begin);
            code_.Place(blocks_.back().end);
            blocks_.pop_back();
            return true;
        case Opcode::Break:
            code_.Jump(Innermost(false).end);
            return true;
        case Opcode::BreakIf:
            code_.Jump(Innermost(false).end, kJump, ConditionOf(statement), Source(operands[0]));
            return true;
        case Opcode::Continue:
            code_.Jump(Innermost(true).continues);
            return true;
        case Opcode::ContinueIf:
            code_.Jump(Innermost(true).continues, kJump, ConditionOf(statement), Source(operands[0]));
            return true;

        case Opcode::Switch:
            BeginSwitch(statement);
            return true;
        case Opcode::Case:
            // No jump is added here, so a case without a Break runs on into the next one.
            // BeginSwitch has already made sure that the operand is a literal, and has used it as
            // the same key.
            code_.Place(innermost(Opcode::Switch).cases[operands[0].value[0]]);
            return true;
        case Opcode::Default:
            code_.Place(innermost(Opcode::Switch).otherwise);
            return true;
        case Opcode::EndSwitch:
            code_.Place(innermost(Opcode::Switch).end);
            blocks_.pop_back();
            return true;

        case Opcode::Label:
            // Functions stand behind the main code or a phase, which ends at the first Label. For
            // the Labels after that, inFunction_ is set and EndPhase does nothing.
            EndPhase();
            inFunction_ = true;
            // Labels and the functions of interfaces are numbered separately, so a number may
            // occur in both without a clash.
            code_.Place((operands[0].type == OperandType::Label ? labels_ : functions_)[operands[0].Last().base]);
            return true;
        case Opcode::Call:
            code_.Jump(labels_[operands[0].Last().base], isa::Op::Call);
            return true;
        case Opcode::CallIf:
            // The condition is the first operand here and the label the second, unlike in Call.
            code_.Jump(labels_[operands[1].Last().base], isa::Op::Call, ConditionOf(statement), Source(operands[0]));
            return true;
        case Opcode::InterfaceCall:
            CallInterface(statement);
            return true;
        case Opcode::Ret:
            ReturnIf(isa::Condition::Always, {});
            return true;
        case Opcode::RetC:
            ReturnIf(ConditionOf(statement), Source(operands[0]));
            return true;
        default:
            // With false, the statement goes on to the groups that come after this one.
            if (!OpensPhase(statement.Opcode())) return false;
            BeginPhase(statement);
            return true;
    }
}

// All cases are tested before the first one runs.
void Translator::BeginSwitch(const Statement& statement) {
    // Looks ahead to the matching EndSwitch and emits a comparison and a jump for each case. The
    // labels are placed later, when the walk reaches the cases themselves.
    Block block{.kind = Opcode::Switch};
    const isa::Operand value = Source(statement.operands[0]);
    const isa::Operand same = Temporary();
    bool hasDefault = false;
    uint32_t depth = 1;
    for (size_t i = at_ + 1; i < shader_.statements.size() && depth; ++i) {
        const Statement& inner = shader_.statements[i];
        if (inner.Is(Opcode::Switch)) ++depth;
        if (inner.Is(Opcode::EndSwitch)) --depth;
        // Cases of a nested switch lie at depth 2 or deeper and are left to the BeginSwitch of
        // that one.
        if (depth != 1) continue;
        hasDefault |= inner.Is(Opcode::Default);
        if (!inner.Is(Opcode::Case)) continue;
        if (!inner.operands[0].IsImmediate()) throw CompileError("a case is no literal");
        const uint32_t tested = inner.operands[0].value[0];
        code_.Add(isa::Op::Equal, isa::Type::Uint, Written(same, 1), {value, code_.Literal(tested)});
        // Lanes that match are gone after this jump, so `same` can be written again for the next
        // case.
        code_.Jump(block.cases[tested], isa::Op::Jump, isa::Condition::IfNotZero, same);
    }
    // Lanes that matched no case go to the default, wherever it stands among the cases, or past
    // the whole switch.
    code_.Jump(hasDefault ? block.otherwise : block.end);
    blocks_.push_back(std::move(block));
}

// The first vector of an interface says which function table was chosen for it.
void Translator::CallInterface(const Statement& statement) {
    const RegisterIndex &first = statement.operands[0].index[0], &element = statement.operands[0].index[1];
    const auto interface = declarations_.interfaces.find(first.base);
    if (interface == declarations_.interfaces.end()) throw CompileError("an undeclared interface is called");

    isa::Operand chosen;
    chosen.file = isa::File::Table;
    chosen.second.base = kInterfaceEntry;
    chosen.index = IndexOf(element, first.base);
    // The entries lie two vectors apart, so both parts of the index are doubled: the register by
    // adding it to itself, the base further down. With 5 in the register and a base of 3, this
    // reads at 10 + 6 = 16, twice 8.
    if (element.isRelative) {
        const isa::Operand twice = Temporary();
        const isa::Operand index =
            Register(isa::File::Temporary, chosen.index.Register(), Replicate(chosen.index.Component()));
        code_.Add(isa::Op::Add, isa::Type::Uint, Written(twice, 1), {index, index});
        // The number of the register and that of the component share one field, with the component
        // in the low two bits. They stay 0 for x, the only component written above.
        chosen.index.relative = static_cast<uint16_t>(twice.index.base << 2);
    }
    chosen.index.base = static_cast<uint16_t>(chosen.index.base * 2);

    const isa::Operand table = LastingTemporary(), same = LastingTemporary();  // the functions have temporaries too
    code_.Add(isa::Op::Move, isa::Type::Uint, Written(table, 1), {chosen});
    // Lanes may have chosen different tables, so each table that the interface allows is compared
    // in turn, and only the lanes that chose it make the call. A lane that matches none calls
    // nothing.
    for (const uint32_t number : interface->second.tables) {
        const auto methods = declarations_.functionTables.find(number);
        const uint32_t method = statement.numbers[0];
        if (methods == declarations_.functionTables.end() || method >= methods->second.size())
            throw CompileError("an interface calls a method that it lacks");
        code_.Add(isa::Op::Equal, isa::Type::Uint, Written(same, 1), {table, code_.Literal(number)});
        code_.Jump(functions_[methods->second[method]], isa::Op::Call, isa::Condition::IfNotZero, same);
    }
}

// Lanes in a function go back to their caller. In the main code or a phase they jump to end_
// instead, since EndPhase may put code there that has to run for them too.
void Translator::ReturnIf(isa::Condition condition, isa::Operand value) {
    const size_t next = at_ + 1;
    const bool isLast = next == shader_.statements.size() || shader_.statements[next].Is(Opcode::Label) ||
                        OpensPhase(shader_.statements[next].Opcode());
    // The end comes right behind this statement, so lanes get there with or without the condition,
    // and no jump is needed.
    if (!inFunction_ && isLast) return;
    if (!inFunction_) return code_.Jump(end_, isa::Op::Jump, condition, value);
    code_.Add(isa::Op::Return, isa::Type::Uint, {}, {value}).when = condition;
}

// Behind the main function, or that of a hull shader's phase.
void Translator::EndPhase() {
    if (inFunction_) return;
    const bool isVertex = shader_.program == Program::Vertex || shader_.program == Program::Domain;
    const bool isBeforePhases = shader_.program == Program::Hull && phases_.empty();
    // Before its first phase, a hull shader has no code that would need an end.
    if (isBeforePhases) return;
    // Lanes that returned early arrive here, before the system values are copied, so their
    // vertices are completed as well.
    code_.Place(end_);
    if (isVertex) CopySystemValues();
    if (IsFused()) RepeatFused();
    code_.Add(isa::Op::End, isa::Type::Uint, {}, {});
    // The next phase of a hull shader needs a label of its own, as this one has been placed.
    end_ = {};
}

// --- stages

bool Translator::TranslateStage(const Statement& statement) {
    const Opcode opcode = statement.Opcode();
    // Opcodes without an operand mean stream 0.
    const uint32_t stream = statement.operands.empty() ? 0 : statement.operands[0].Last().base & 3;
    const bool emits = opcode == Opcode::Emit || opcode == Opcode::EmitStream || opcode == Opcode::EmitThenCut ||
                       opcode == Opcode::EmitThenCutStream;
    const bool cuts = opcode == Opcode::Cut || opcode == Opcode::CutStream || opcode == Opcode::EmitThenCut ||
                      opcode == Opcode::EmitThenCutStream;
    if (emits) {
        // Emit hands over the registers as they are at that moment, so the system values have to
        // be in place before it.
        CopySystemValues();
        code_.Add({.op = isa::Op::Emit, .detail = static_cast<uint8_t>(stream)});
    }
    // Comes after the emit, so that for the combined opcodes the last vertex still belongs to the
    // strip that is ended.
    if (cuts) code_.Add({.op = isa::Op::Cut, .detail = static_cast<uint8_t>(stream)});
    if (emits || cuts) return true;

    if (opcode == Opcode::Discard) {
        code_.Add(isa::Op::Discard, isa::Type::Uint, {}, {Source(statement.operands[0])}).when = ConditionOf(statement);
        used_.discards = true;
        return true;
    }
    if (opcode == Opcode::Sync) {
        const auto flags = static_cast<uint8_t>(kSyncFlags.In(statement.token));
        // The flags are handed on unchanged, which works only while these bits are equal on both
        // sides.
        static_assert(int{isa::kBarrierGroup} == kSyncThreads && int{isa::kBarrierShared} == kSyncShared);
        static_assert(int{isa::kBarrierUavs} == kSyncUavGroup && int{isa::kBarrierGlobal} == kSyncUavGlobal);
        code_.Add({.op = isa::Op::Barrier, .detail = flags});
        // Only waiting for the other threads of the group is noted; flags that concern memory
        // alone don't count.
        used_.usesBarrier |= flags & isa::kBarrierGroup;
        return true;
    }
    return false;
}

// The walker's constant data holds the size of the group in its second register.
void Translator::BeginCompute() {
    if (IsFused()) return BeginFused();
    // Other shaders do without both numbers and are spared the divisions.
    if (!declarations_.Has(OperandType::ThreadIdInGroup) && !declarations_.Has(OperandType::ThreadId)) return;
    constexpr uint8_t kX = 1, kY = 2, kZ = 4, kXyz = 7;
    const isa::Operand size = Register(isa::File::Push, kGroupSizeVector);
    const isa::Operand lane = Swizzled(System(isa::SystemValue::LaneInGroup), Replicate(0));
    const isa::Operand row = Temporary();
    // Later statements read this one, so it has to last, while `row` is needed only until the
    // second division.
    threadInGroup_ = LastingTemporary();
    // Divide puts the quotient into its first result and the remainder into the second. In a group
    // of 4 by 2 by 3, lane 13 gives 13 / 4 = 3 with the remainder x = 1, and then 3 / 2 gives z =
    // 1 with the remainder y = 1.
    code_.Add(isa::Op::Divide, isa::Type::Uint, Written(row, kX), {lane, size}).to[1] = Written(threadInGroup_, kX);
    code_
        .Add(isa::Op::Divide, isa::Type::Uint, Written(threadInGroup_, kZ),
             {Swizzled(row, Replicate(0)), Swizzled(size, Replicate(1))})
        .to[1] = Written(threadInGroup_, kY);
    if (declarations_.Has(OperandType::ThreadId)) {
        thread_ = LastingTemporary();
        // The number of the group times its size, plus the place within it: in group 2 with a size
        // of 4, x = 1 becomes 9.
        code_.Add(isa::Op::MultiplyAdd, isa::Type::Uint, Written(thread_, kXyz),
                  {System(isa::SystemValue::ThreadGroupId), size, threadInGroup_});
    }
    // The constructor resets this only after a statement, so the scratch register used here is
    // given back by hand.
    statementTemporaries_ = 0;
}

void Translator::BeginPhase(const Statement& statement) {
    // Has to come first, while inFunction_ and phases_ still describe the phase before.
    EndPhase();
    inFunction_ = false;
    phase_ = statement.Opcode();
    const bool writesControlPoints = phase_ == Opcode::HsControlPointPhase;
    // This keeps the phase that writes control points at the front of phases_, even if the shader
    // has none.
    if (!writesControlPoints && phases_.empty()) CopyControlPoints();
    // A control point phase gets a lane for each output point. Others begin with one lane, which a
    // declaration of instances can raise.
    phases_.push_back({.start = code_.Position(),
                       .lanes = static_cast<uint16_t>(writesControlPoints ? declarations_.outputControlPoints : 1),
                       .writesControlPoints = writesControlPoints});
}

// A hull shader without a phase for its control points passes them on.
void Translator::CopyControlPoints() {
    phases_.push_back({.start = code_.Position(),
                       .lanes = static_cast<uint16_t>(declarations_.outputControlPoints),
                       .writesControlPoints = true});
    // Each lane stands for one control point and copies the input point of the same number.
    const isa::Operand number = LastingTemporary();
    code_.Add(isa::Op::Move, isa::Type::Uint, Written(number, 1), {System(isa::SystemValue::ControlPointId)});
    for (uint32_t i = 0; i < kRegisters; ++i) {
        const uint8_t mask = declarations_.outputs[i].mask;
        if (!mask) continue;
        isa::Operand point = Register(isa::File::Input, i);
        // The second index of an input chooses the control point; here it comes from x of
        // `number`.
        point.second.relative = static_cast<uint16_t>(number.index.base << 2);
        code_.Add(isa::Op::Move, isa::Type::Uint, Written(Register(isa::File::Output, i), mask), {point});
    }
    // EndPhase was called before this phase was opened and won't see it, so it needs its own End.
    code_.Add(isa::Op::End, isa::Type::Uint, {}, {});
}

// The last phase of a hull shader.
void Translator::WriteTessellationFactors() {
    // A shader without any phase still has to pass on its control points before the factors.
    if (phases_.empty()) CopyControlPoints();
    phases_.push_back({.start = code_.Position(), .lanes = 1});
    const isa::Operand largest = code_.Literal(std::bit_cast<uint32_t>(declarations_.maximumTessFactor));
    const isa::Operand scale = code_.Literal(std::bit_cast<uint32_t>(plan_.tessellationScale));
    const isa::Operand scaled = LastingTemporary(), isTooLarge = LastingTemporary();
    const bool isScaled = plan_.tessellationScale != 1.0f;
    for (const auto& [name, slot, component] : kFactors) {
        for (uint32_t i = 0; i < kRegisters; ++i) {
            const uint8_t mask = declarations_.patchConstants[i].MaskOf(name);
            if (!mask) continue;
            // A factor is a single component, and the lowest bit of the mask gives its number:
            // 0b0100 leads to 2, which is z.
            const auto written = static_cast<uint32_t>(std::countr_zero(mask));
            const isa::Operand value = Register(isa::File::Patch, kPatchHeader + i, Replicate(written));
            const isa::Operand factor = isScaled ? scaled : value;
            // The intermediate values use the same component as the final place, so they can be
            // read without a swizzle.
            const auto only = static_cast<uint8_t>(1 << component);
            // Scaling comes before the limit. With a scale of 0.5 and a maximum of 16, a factor of
            // 40 becomes 20 and is cut to 16, while 24 becomes 12 and stays.
            if (isScaled) code_.Add(isa::Op::Multiply, isa::Type::Float, Written(scaled, only), {value, scale});
            // What is no number stays as it is: then there is no patch.
            code_.Add(isa::Op::Less, isa::Type::Float, Written(isTooLarge, only), {largest, factor});
            code_.Add(isa::Op::Select, isa::Type::Float, Written(Register(isa::File::Patch, slot), only),
                      {isTooLarge, largest, factor});
        }
    }
    code_.Add(isa::Op::End, isa::Type::Uint, {}, {});
}

// What the pipeline reads of a vertex has its own place.
void Translator::CopySystemValues() {
    // Masks for slot 0: the slice goes to y and the viewport to z. Slot 1 takes the position. The
    // values are copied, so the shader's own outputs, which begin at vertexHeader_, keep them too.
    constexpr uint8_t kSlice = 2, kViewport = 4;
    uint32_t distanceSlot = kDistanceSlots;
    for (uint32_t i = 0; i < kRegisters; ++i) {
        const StageRegister& output = declarations_.outputs[i];
        const isa::Operand value = Register(isa::File::Output, vertexHeader_ + i);
        const auto copy = [&](uint32_t slot, uint8_t mask, isa::Operand from) {
            if (mask)
                code_.Add(isa::Op::Move, isa::Type::Uint, Written(Register(isa::File::Output, slot), mask), {from});
        };
        const auto copyIndex = [&](SystemName name, uint8_t to) {
            const uint8_t mask = output.MaskOf(name);
            // The shader may hold the index in any component. Repeating it in all four lets the
            // fixed component of slot 0 pick it up.
            if (mask) copy(0, to, Swizzled(value, Replicate(static_cast<uint32_t>(std::countr_zero(mask)))));
        };
        copy(1, output.MaskOf(SystemName::Position), value);
        copyIndex(SystemName::RenderTargetArrayIndex, kSlice);
        copyIndex(SystemName::ViewportArrayIndex, kViewport);
        const uint8_t distances = output.MaskOf(SystemName::ClipDistance) | output.MaskOf(SystemName::CullDistance);
        // Clip and cull distances from one register go over together and keep their components.
        // The slot advances only for registers that have some: if these are 3 and 5, they take the
        // first and the second slot.
        if (distances) copy(distanceSlot++, distances, value);
    }
}

}  // namespace host::compiler
