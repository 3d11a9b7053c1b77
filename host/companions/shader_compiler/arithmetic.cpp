// Instructions that compute their results from their operands, component by component.
#include "host/companions/shader_compiler/plan.h"

#include <algorithm>

namespace host::compiler {

using namespace tokens;
using isa::Op;
using isa::Type;

namespace {

// Pairs a shader opcode with the GPU's operation and the type that it works in. The detail tells
// apart rows that are otherwise equal, such as coarse and fine derivatives.
struct ArithmeticRow {
    Opcode opcode;
    Op op;
    Type type;
    uint8_t detail = 0;
};

// The first row with an opcode wins, so each opcode should stand here once. Signed and unsigned
// forms often share an operation and differ in type alone: IShr and UShr are both ShiftRight, as
// Int and as Uint. An opcode without a row is not arithmetic to any function below.
constexpr ArithmeticRow kArithmetic[] = {
    {Opcode::Add, Op::Add, Type::Float},
    {Opcode::And, Op::And, Type::Uint},
    {Opcode::DerivativeX, Op::DerivativeX, Type::Float},
    {Opcode::DerivativeY, Op::DerivativeY, Type::Float},
    {Opcode::Div, Op::Divide, Type::Float},
    {Opcode::Dp2, Op::Dot2, Type::Float},
    {Opcode::Dp3, Op::Dot3, Type::Float},
    {Opcode::Dp4, Op::Dot4, Type::Float},
    {Opcode::Eq, Op::Equal, Type::Float},
    {Opcode::Exp, Op::Exp2, Type::Float},
    {Opcode::Frc, Op::Fraction, Type::Float},
    {Opcode::FloatToInt, Op::FromFloat, Type::Int},
    {Opcode::FloatToUint, Op::FromFloat, Type::Uint},
    {Opcode::Ge, Op::GreaterEqual, Type::Float},
    {Opcode::IAdd, Op::Add, Type::Int},
    {Opcode::IEq, Op::Equal, Type::Int},
    {Opcode::IGe, Op::GreaterEqual, Type::Int},
    {Opcode::ILt, Op::Less, Type::Int},
    {Opcode::IMad, Op::MultiplyAdd, Type::Int},
    {Opcode::IMax, Op::Maximum, Type::Int},
    {Opcode::IMin, Op::Minimum, Type::Int},
    {Opcode::IMul, Op::MultiplyWide, Type::Int},
    {Opcode::INe, Op::NotEqual, Type::Int},
    {Opcode::INeg, Op::Move, Type::Int},
    {Opcode::IShl, Op::ShiftLeft, Type::Uint},
    {Opcode::IShr, Op::ShiftRight, Type::Int},
    {Opcode::IntToFloat, Op::FromInt, Type::Float},
    {Opcode::Log, Op::Log2, Type::Float},
    {Opcode::Lt, Op::Less, Type::Float},
    {Opcode::Mad, Op::MultiplyAdd, Type::Float},
    {Opcode::Min, Op::Minimum, Type::Float},
    {Opcode::Max, Op::Maximum, Type::Float},
    {Opcode::Mov, Op::Move, Type::Float},
    {Opcode::MovC, Op::Select, Type::Float},
    {Opcode::Mul, Op::Multiply, Type::Float},
    {Opcode::Ne, Op::NotEqual, Type::Float},
    {Opcode::Not, Op::Not, Type::Uint},
    {Opcode::Or, Op::Or, Type::Uint},
    {Opcode::RoundNe, Op::RoundNearest, Type::Float},
    {Opcode::RoundNi, Op::RoundDown, Type::Float},
    {Opcode::RoundPi, Op::RoundUp, Type::Float},
    {Opcode::RoundZ, Op::RoundToZero, Type::Float},
    {Opcode::Rsq, Op::ReciprocalRoot, Type::Float},
    {Opcode::Sqrt, Op::Root, Type::Float},
    {Opcode::SinCos, Op::SineCosine, Type::Float},
    {Opcode::UDiv, Op::Divide, Type::Uint},
    {Opcode::ULt, Op::Less, Type::Uint},
    {Opcode::UGe, Op::GreaterEqual, Type::Uint},
    {Opcode::UMul, Op::MultiplyWide, Type::Uint},
    {Opcode::UMad, Op::MultiplyAdd, Type::Uint},
    {Opcode::UMax, Op::Maximum, Type::Uint},
    {Opcode::UMin, Op::Minimum, Type::Uint},
    {Opcode::UShr, Op::ShiftRight, Type::Uint},
    {Opcode::UintToFloat, Op::FromUint, Type::Float},
    {Opcode::Xor, Op::Xor, Type::Uint},
    {Opcode::DerivativeXCoarse, Op::DerivativeX, Type::Float},
    {Opcode::DerivativeXFine, Op::DerivativeX, Type::Float, 1},
    {Opcode::DerivativeYCoarse, Op::DerivativeY, Type::Float},
    {Opcode::DerivativeYFine, Op::DerivativeY, Type::Float, 1},
    {Opcode::Rcp, Op::Reciprocal, Type::Float},
    {Opcode::FloatToHalf, Op::ToHalf, Type::Float},
    {Opcode::HalfToFloat, Op::FromHalf, Type::Float},
    {Opcode::UAddC, Op::AddCarry, Type::Uint},
    {Opcode::USubB, Op::SubtractBorrow, Type::Uint},
    {Opcode::CountBits, Op::CountBits, Type::Uint},
    {Opcode::FirstBitHi, Op::HighestBit, Type::Uint},
    {Opcode::FirstBitLo, Op::LowestBit, Type::Uint},
    {Opcode::FirstBitSHi, Op::HighestBit, Type::Int},
    {Opcode::UBfe, Op::ExtractBits, Type::Uint},
    {Opcode::IBfe, Op::ExtractBits, Type::Int},
    {Opcode::Bfi, Op::InsertBits, Type::Uint},
    {Opcode::BfRev, Op::ReverseBits, Type::Uint},
    {Opcode::SwapC, Op::SwapIf, Type::Float},
    {Opcode::DAdd, Op::Add, Type::Double},
    {Opcode::DMax, Op::Maximum, Type::Double},
    {Opcode::DMin, Op::Minimum, Type::Double},
    {Opcode::DMul, Op::Multiply, Type::Double},
    {Opcode::DEq, Op::Equal, Type::Double},
    {Opcode::DGe, Op::GreaterEqual, Type::Double},
    {Opcode::DLt, Op::Less, Type::Double},
    {Opcode::DNe, Op::NotEqual, Type::Double},
    {Opcode::DMov, Op::Move, Type::Double},
    {Opcode::DMovC, Op::Select, Type::Double},
    {Opcode::DoubleToFloat, Op::FromDouble, Type::Float},
    {Opcode::FloatToDouble, Op::FromFloat, Type::Double},
    {Opcode::EvalSnapped, Op::AttributeAtOffset, Type::Int},
    {Opcode::EvalSampleIndex, Op::AttributeAtSample, Type::Uint},
    {Opcode::EvalCentroid, Op::AttributeAtCentroid, Type::Float},
    {Opcode::DDiv, Op::Divide, Type::Double},
    {Opcode::DFma, Op::MultiplyAdd, Type::Double},
    {Opcode::DRcp, Op::Reciprocal, Type::Double},
    {Opcode::Msad, Op::MaskedDistance, Type::Uint},
    {Opcode::DoubleToInt, Op::FromDouble, Type::Int},
    {Opcode::DoubleToUint, Op::FromDouble, Type::Uint},
    {Opcode::IntToDouble, Op::FromInt, Type::Double},
    {Opcode::UintToDouble, Op::FromUint, Type::Double},
    {Opcode::CheckAccessFullyMapped, Op::Move, Type::Uint},  // the status is all ones already
};

// Results of doubles that are none themselves.
constexpr bool HasNarrowResult(const ArithmeticRow& row) {
    // The range test needs the comparisons to stand together in isa::Op, from Equal to
    // GreaterEqual. DEq is narrow by it, and DoubleToFloat by its operation; DAdd and
    // FloatToDouble yield doubles and are not.
    const bool compares = row.op >= Op::Equal && row.op <= Op::GreaterEqual;
    return row.op == Op::FromDouble || (row.type == Type::Double && compares);
}

}  // namespace

// Searches the same table as TranslateArithmetic, so a true answer here means that the translation
// takes the statement.
bool IsArithmetic(Opcode opcode) {
    return std::ranges::find(kArithmetic, opcode, &ArithmeticRow::opcode) != std::end(kArithmetic);
}

// Tells whether each component of the result depends only on the same component of the sources.
// Doubles fail because each value fills two components, and dot products because they join several
// into one.
bool IsComponentwise(Opcode opcode) {
    const auto row = std::ranges::find(kArithmetic, opcode, &ArithmeticRow::opcode);
    // DoubleToFloat and its kin have the type of their result in the table, so the test for
    // Type::Double misses them and the operation has to be asked as well.
    if (row == std::end(kArithmetic) || row->type == Type::Double || row->op == Op::FromDouble) return false;
    return row->op != Op::Dot2 && row->op != Op::Dot3 && row->op != Op::Dot4;
}

bool Translator::TranslateArithmetic(const Statement& statement) {
    const auto row = std::ranges::find(kArithmetic, statement.Opcode(), &ArithmeticRow::opcode);
    // False means that nothing was emitted, so the caller can try another translation.
    if (row == std::end(kArithmetic)) return false;

    isa::Instruction instruction{.op = row->op, .type = row->type, .detail = row->detail};
    // A statement's operands list the results first and the sources behind them. With two results
    // and two sources, from[0] comes from operands[2] and from[1] from operands[3]. The type in
    // which a source is read can differ from the row's type, as in conversions, so isa::SourceType
    // derives it from the operation too.
    for (uint32_t i = 0; i < statement.row->sources; ++i)
        instruction.from[i] =
            Source(statement.operands[statement.row->results + i], isa::SourceType(row->op, row->type));
    // INeg is a Move in the table, and the negation is added here. Flipping the bit instead of
    // setting it lets a source that is negated already come out positive.
    if (statement.Is(Opcode::INeg)) instruction.from[0].modifiers ^= isa::kNegative;
    // The flag gathers over all statements, so one that pulls attributes is enough to keep it set.
    // The range needs the attribute operations to be neighbours in isa::Op, from
    // AttributeAtCentroid to AttributeAtOffset.
    used_.pullsAttributes |= row->op >= Op::AttributeAtCentroid && row->op <= Op::AttributeAtOffset;
    if (HasNarrowResult(*row))
        EmitNarrow(instruction, statement);
    else
        Emit(instruction, statement);
    return true;
}

// The GPU answers for the first pair in x and for the second in y; the shader wants them in the components that it
// writes.
void Translator::EmitNarrow(isa::Instruction instruction, const Statement& statement) {
    // A mask with bit 0 for x and bit 1 for y.
    constexpr uint8_t kXy = 3;
    // The shader may write other components than x and y, such as z and w, so the answers go
    // through a temporary first.
    const isa::Operand pairs = Temporary(), result = Result(statement.operands[0]);
    instruction.to[0] = Written(pairs, kXy);
    // Saturation belongs to the instruction that computes; the move behind it only copies bits as
    // Uint.
    instruction.saturate = kSaturate.In(statement.token);
    code_.Add(instruction);
    // Two bits per component choose the source, 0 for x and 1 for y. If the shader writes y and w,
    // y takes pair 0 and w takes pair 1, which gives 1 << 6 = 64. If it writes all four, the pairs
    // alternate 0, 1, 0, 1 and give 4 + 64 = 68. Components that aren't written keep 0, which has
    // no effect.
    uint8_t swizzle = 0;
    uint32_t pair = 0;
    for (uint32_t i = 0; i < 4; ++i)
        if (result.components >> i & 1) swizzle |= static_cast<uint8_t>((pair++ & 1) << 2 * i);
    // Uint keeps the bits as they are, whether they hold a float, an integer or the outcome of a
    // comparison.
    code_.Add(isa::Op::Move, isa::Type::Uint, result, {Swizzled(pairs, swizzle)});
}

}  // namespace host::compiler
