/*
 * Calculates arithmetic instructions for all lanes at once. Calculate sends dot products and
 * doubles to functions of their own, since these combine components; everything else runs one
 * component at a time as a Work. For a Work, the functions by type are tried in turn until one
 * knows the op, and each says by its result whether it did. Lanes hold raw 32-bit values, which
 * Each and EachPair reinterpret as the type that a function wants and BitsOf turns back.
 * NeededComponents tells which source components have to be there beforehand.
 */
#include "host/gpu/cores/arithmetic.h"

#include "host/gpu/surfaces/small_float.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace host {
namespace {

using isa::Op;
using isa::Type;

// One component of an instruction.
struct Work {
    // Lanes of up to four sources; how many are read depends on the op.
    std::array<const Lanes*, 4> from;
    Lanes& to;
    // For ops with two results, such as the cosine beside the sine. Others leave it alone.
    Lanes& second;
};

template <class Result>
uint32_t BitsOf(Result result) {
    // A comparison that holds gives all ones, so its result can serve as a mask for And and as a
    // test for Select.
    if constexpr (std::is_same_v<Result, bool>)
        return result ? ~0u : 0;
    else
        return std::bit_cast<uint32_t>(result);
}

// Each lane's result from the first one, two or three sources.
template <class Value, class Function>
void Each(const Work& work, Function function) {
    // Reinterprets the bits without converting: 0x3F800000 read as float is 1.0.
    const auto at = [&](int source, uint32_t lane) { return std::bit_cast<Value>((*work.from[source])[lane]); };
    for (uint32_t lane = 0; lane < kLanes; ++lane) {
        // The function's number of parameters decides how many sources are read.
        if constexpr (std::is_invocable_v<Function, Value>)
            work.to[lane] = BitsOf(function(at(0, lane)));
        else if constexpr (std::is_invocable_v<Function, Value, Value>)
            work.to[lane] = BitsOf(function(at(0, lane), at(1, lane)));
        else
            work.to[lane] = BitsOf(function(at(0, lane), at(1, lane), at(2, lane)));
    }
}

// The same for two results.
template <class Value, class Function>
void EachPair(const Work& work, Function function) {
    for (uint32_t lane = 0; lane < kLanes; ++lane) {
        // Both sources are read before either result is written. The first of the pair goes to
        // work.to, the other to work.second.
        const auto [first, second] =
            function(std::bit_cast<Value>((*work.from[0])[lane]), std::bit_cast<Value>((*work.from[1])[lane]));
        work.to[lane] = BitsOf(first);
        work.second[lane] = BitsOf(second);
    }
}

// To the nearest in range, towards zero.
int32_t ToInt(double value) {
    // Casting NaN or a number out of range is undefined in C++, hence the test and the clamp. The
    // limits are doubles because a float cannot hold 2147483647. So 3e9 gives 2147483647, and -1.7
    // gives -1.
    return std::isnan(value) ? 0 : static_cast<int32_t>(std::clamp(value, -2147483648.0, 2147483647.0));
}
uint32_t ToUint(double value) {
    // Negative numbers end at 0: -1.5 gives 0, and 5e9 gives 4294967295.
    return std::isnan(value) ? 0 : static_cast<uint32_t>(std::clamp(value, 0.0, 4294967295.0));
}

uint32_t ReverseBits(uint32_t value) {
    // Swaps neighbouring bits, then pairs, then groups of four, and at last the bytes: 1 becomes
    // 2, 8, 0x80 and 0x80000000.
    value = (value >> 1 & 0x55555555) | (value & 0x55555555) << 1;
    value = (value >> 2 & 0x33333333) | (value & 0x33333333) << 2;
    value = (value >> 4 & 0x0F0F0F0F) | (value & 0x0F0F0F0F) << 4;
    return __builtin_bswap32(value);
}

uint32_t HighestBit(uint32_t value) {
    // Counted from the top, unlike LowestBit: 0x00010000 gives 15. All ones stand for no bit
    // found.
    return value ? static_cast<uint32_t>(std::countl_zero(value)) : ~0u;
}

constexpr uint32_t LowBits(uint32_t width) {
    // A width of 32 would shift by the whole size of the type, which is undefined; InsertBits
    // masks its width to 31 first.
    return (1u << width) - 1;  // of at most 31
}

uint32_t MaskedDistance(uint32_t reference, uint32_t source, uint32_t sum) {
    for (int byte = 0; byte < 4; ++byte) {
        const auto a = static_cast<int32_t>(reference >> 8 * byte & 0xFF);
        const auto b = static_cast<int32_t>(source >> 8 * byte & 0xFF);
        // Bytes that are 0 in the reference don't count. Reference 0x0A05 and source 0x010203 with
        // a sum of 10 add 2 and 8 and skip the third byte, which makes 20.
        if (a) sum += static_cast<uint32_t>(std::abs(a - b));
    }
    return sum;
}

// --- by type ---------------------------------------------------------------------------------------------------------

bool CalculateFloat(Op op, const Work& work) {
    using F = float;
    // An op without a case isn't an error yet: Move and Select, for example, go on to
    // CalculateBits.
    switch (op) {
        case Op::Add:
            Each<F>(work, [](F a, F b) { return a + b; });
            return true;
        case Op::Multiply:
            Each<F>(work, [](F a, F b) { return a * b; });
            return true;
        case Op::MultiplyAdd:
            Each<F>(work, [](F a, F b, F c) { return a * b + c; });
            return true;
        case Op::Divide:
            Each<F>(work, [](F a, F b) { return a / b; });
            return true;
        case Op::Minimum:
            // Gives the other number when one is NaN: b is tested outright, and with a NaN in a
            // the comparison fails and b is taken. The result is NaN if both are.
            Each<F>(work, [](F a, F b) { return b != b ? a : a < b ? a : b; });
            return true;
        case Op::Maximum:
            // Treats NaN as Minimum does.
            Each<F>(work, [](F a, F b) { return b != b ? a : a > b ? a : b; });
            return true;
        case Op::Equal:
            // False if either number is NaN, even for a NaN with itself; NotEqual is true then.
            Each<F>(work, [](F a, F b) { return a == b; });
            return true;
        case Op::NotEqual:
            Each<F>(work, [](F a, F b) { return a != b; });
            return true;
        case Op::Less:
            Each<F>(work, [](F a, F b) { return a < b; });
            return true;
        case Op::GreaterEqual:
            Each<F>(work, [](F a, F b) { return a >= b; });
            return true;
        case Op::Reciprocal:
            Each<F>(work, [](F a) { return 1 / a; });
            return true;
        case Op::ReciprocalRoot:
            Each<F>(work, [](F a) { return 1 / std::sqrt(a); });
            return true;
        case Op::Root:
            Each<F>(work, [](F a) { return std::sqrt(a); });
            return true;
        case Op::Exp2:
            Each<F>(work, [](F a) { return std::exp2(a); });
            return true;
        case Op::Log2:
            Each<F>(work, [](F a) { return std::log2(a); });
            return true;
        case Op::SineCosine:
            // A loop of its own, since one source gives two results, while EachPair passes two
            // sources.
            for (uint32_t lane = 0; lane < kLanes; ++lane) {
                const float angle = work.from[0]->Number(lane);
                work.to.Set(lane, std::sin(angle));
                work.second.Set(lane, std::cos(angle));
            }
            return true;
        case Op::Fraction:
            // Measured from the next whole number below, so -0.25 gives 0.75.
            Each<F>(work, [](F a) { return a - std::floor(a); });
            return true;
        case Op::RoundNearest:
            // Follows the rounding mode in force; by default, halves go to the even neighbour: 2.5
            // gives 2 and 3.5 gives 4.
            Each<F>(work, [](F a) { return std::nearbyint(a); });
            return true;
        case Op::RoundDown:
            Each<F>(work, [](F a) { return std::floor(a); });
            return true;
        case Op::RoundUp:
            Each<F>(work, [](F a) { return std::ceil(a); });
            return true;
        case Op::RoundToZero:
            Each<F>(work, [](F a) { return std::trunc(a); });
            return true;
        default:
            return false;
    }
}

// What differs between signed and unsigned numbers.
template <class Integer>
bool CalculateInteger(Op op, const Work& work) {
    using I = Integer;
    using Wide = std::conditional_t<std::is_signed_v<I>, int64_t, uint64_t>;
    // Add, Multiply, Equal and the like are missing here because their bits come out the same for
    // both kinds; CalculateBits has them.
    switch (op) {
        case Op::MultiplyWide:
            EachPair<I>(work, [](I a, I b) {
                // Widened before multiplying, or the upper half would be lost. The sign matters
                // there: 0xFFFFFFFF times 2 has the upper half 1 when unsigned, but 0xFFFFFFFF
                // when signed. The upper half is the first result.
                const auto product = static_cast<uint64_t>(Wide{a} * b);
                return std::pair(static_cast<uint32_t>(product >> 32), static_cast<uint32_t>(product));
            });
            return true;
        case Op::Divide:
            // Quotient, then remainder, both unsigned whatever Integer is: 7 by 2 gives 3 and 1. A
            // divisor of 0 gives all ones for both instead of a trap on the host.
            EachPair<uint32_t>(
                work, [](uint32_t a, uint32_t b) { return b ? std::pair(a / b, a % b) : std::pair(~0u, ~0u); });
            return true;
        case Op::Minimum:
            Each<I>(work, [](I a, I b) { return std::min(a, b); });
            return true;
        case Op::Maximum:
            Each<I>(work, [](I a, I b) { return std::max(a, b); });
            return true;
        case Op::Less:
            Each<I>(work, [](I a, I b) { return a < b; });
            return true;
        case Op::GreaterEqual:
            Each<I>(work, [](I a, I b) { return a >= b; });
            return true;
        case Op::ShiftRight:
            // Fills with the sign for signed numbers and with zeros for unsigned: 0xFFFFFFF8 by 1
            // gives 0xFFFFFFFC or 0x7FFFFFFC. The mask keeps the shift below 32, beyond which C++
            // leaves it undefined.
            Each<I>(work, [](I a, I b) { return a >> (b & 31); });
            return true;
        case Op::HighestBit:
            // A negative number is inverted, so that the search finds the first bit unlike the
            // sign: -256 becomes 255 and gives 24. Both 0 and -1 give all ones.
            Each<I>(work, [](I a) { return HighestBit(a < 0 ? ~static_cast<uint32_t>(a) : static_cast<uint32_t>(a)); });
            return true;
        case Op::ExtractBits:
            Each<I>(work, [](I width, I offset, I value) {
                const uint32_t bits = width & 31, at = offset & 31;
                // Width 0 would need a shift by 32 below.
                if (!bits) return I{0};
                const uint32_t unused = 32 - std::min(bits + at, 32u);
                return static_cast<I>(static_cast<I>(static_cast<uint32_t>(value) << unused) >> (unused + at));
            });
            return true;
        default:
            return false;
    }
}

// What is the same for all 32-bit numbers, or has a type of its own.
bool CalculateBits(Op op, const Work& work) {
    using U = uint32_t;
    switch (op) {
        case Op::Move:
            // Copies bits for floats too, so a NaN keeps its exact pattern.
            work.to = *work.from[0];
            return true;
        case Op::Select:
            // Any bit set counts as true, not just all ones.
            Each<U>(work, [](U test, U a, U b) { return test ? a : b; });
            return true;
        case Op::SwapIf:
            // Three sources and two results fit neither Each nor EachPair. A test of 0 passes
            // sources 1 and 2 on in order, anything else exchanges them.
            for (uint32_t lane = 0; lane < kLanes; ++lane) {
                const bool swaps = (*work.from[0])[lane];
                work.to[lane] = (*work.from[swaps ? 2 : 1])[lane];
                work.second[lane] = (*work.from[swaps ? 1 : 2])[lane];
            }
            return true;
        case Op::Add:
            // Wraps modulo 2^32, which suits signed and unsigned numbers alike and, in U, is
            // defined behaviour.
            Each<U>(work, [](U a, U b) { return a + b; });
            return true;
        case Op::Multiply:
            Each<U>(work, [](U a, U b) { return a * b; });
            return true;
        case Op::MultiplyAdd:
            Each<U>(work, [](U a, U b, U c) { return a * b + c; });
            return true;
        case Op::Equal:
            Each<U>(work, [](U a, U b) { return a == b; });
            return true;
        case Op::NotEqual:
            Each<U>(work, [](U a, U b) { return a != b; });
            return true;
        case Op::And:
            Each<U>(work, [](U a, U b) { return a & b; });
            return true;
        case Op::Or:
            Each<U>(work, [](U a, U b) { return a | b; });
            return true;
        case Op::Xor:
            Each<U>(work, [](U a, U b) { return a ^ b; });
            return true;
        case Op::Not:
            Each<U>(work, [](U a) { return ~a; });
            return true;
        case Op::ShiftLeft:
            Each<U>(work, [](U a, U b) { return a << (b & 31); });
            return true;
        case Op::AddCarry:
            // A sum that wrapped is smaller than either number: 0xFFFFFFFF + 1 gives 0 and carry
            // 1. U{} makes the carry a 1, where BitsOf would turn a bool into all ones.
            EachPair<U>(work, [](U a, U b) { return std::pair(a + b, U{a + b < a}); });
            return true;
        case Op::SubtractBorrow:
            // 1 - 2 gives 0xFFFFFFFF and borrow 1.
            EachPair<U>(work, [](U a, U b) { return std::pair(a - b, U{a < b}); });
            return true;
        case Op::CountBits:
            Each<U>(work, [](U a) { return std::popcount(a); });
            return true;
        case Op::LowestBit:
            // Counted from the bottom: 8 gives 3. Zero gives all ones, as in HighestBit.
            Each<U>(work, [](U a) { return a ? static_cast<U>(std::countr_zero(a)) : ~0u; });
            return true;
        case Op::ReverseBits:
            Each<U>(work, ReverseBits);
            return true;
        case Op::InsertBits:
            for (uint32_t lane = 0; lane < kLanes; ++lane) {
                const uint32_t width = (*work.from[0])[lane] & 31, offset = (*work.from[1])[lane] & 31;
                const uint32_t mask = LowBits(width) << offset;
                // Bits under the mask come from source 2, the others from source 3: width 4 at
                // offset 8 puts 5 into 0xFFFFFFFF as 0xFFFFF5FF. With width 0 the mask is empty
                // and source 3 passes unchanged.
                work.to[lane] = ((*work.from[2])[lane] << offset & mask) | ((*work.from[3])[lane] & ~mask);
            }
            return true;
        case Op::MaskedDistance:
            Each<U>(work, MaskedDistance);
            return true;
        case Op::FromHalf:
            // The upper half of the source lane is ignored.
            Each<U>(work, [](U a) { return FromSmallFloat(a & 0xFFFF, 16); });
            return true;
        case Op::ToHalf:
            Each<float>(work, [](float a) { return ToSmallFloat(a, 16); });
            return true;
        default:
            return false;
    }
}

bool Convert(Op op, Type type, const Work& work) {
    // The op names the type converted from, and the instruction's type is the one converted to.
    // Other combinations return false.
    const bool toFloat = type == Type::Float;
    switch (op) {
        case Op::FromFloat:
            if (type == Type::Int) Each<float>(work, [](float a) { return ToInt(a); });
            if (type == Type::Uint) Each<float>(work, [](float a) { return ToUint(a); });
            return type == Type::Int || type == Type::Uint;
        case Op::FromInt:
            // Whole numbers beyond 2^24 may not fit a float exactly and are rounded.
            if (toFloat) Each<int32_t>(work, [](int32_t a) { return static_cast<float>(a); });
            return toFloat;
        case Op::FromUint:
            if (toFloat) Each<uint32_t>(work, [](uint32_t a) { return static_cast<float>(a); });
            return toFloat;
        default:
            return false;
    }
}

// --- dot products ----------------------------------------------------------------------------------------------------

uint32_t DotComponents(Op op) {
    // 0 says that the op is no dot product, which lets callers use the count as a test.
    return op == Op::Dot2 ? 2 : op == Op::Dot3 ? 3 : op == Op::Dot4 ? 4 : 0;
}

void CalculateDot(const SourceLanes& from, uint32_t count, LaneRegister& to) {
    Lanes sum;
    for (uint32_t lane = 0; lane < kLanes; ++lane) {
        float total = from[0][0]->Number(lane) * from[1][0]->Number(lane);
        for (uint32_t i = 1; i < count; ++i) total += from[0][i]->Number(lane) * from[1][i]->Number(lane);
        sum.Set(lane, total);
    }
    // Each component gets the same sum, whichever ones were asked for.
    to.components.fill(sum);
}

// --- doubles ---------------------------------------------------------------------------------------------------------

double DoubleAt(const std::array<const Lanes*, 4>& source, uint32_t pair, uint32_t lane) {
    // Pair 0 is in components 0 and 1, pair 1 in 2 and 3, with the lower half first: 1.0 is 0,
    // then 0x3FF00000.
    return std::bit_cast<double>((*source[2 * pair])[lane] | uint64_t{(*source[2 * pair + 1])[lane]} << 32);
}

void SetDouble(LaneRegister& to, uint32_t pair, uint32_t lane, double value) {
    // The reverse of DoubleAt, with the same order of halves.
    const auto bits = std::bit_cast<uint64_t>(value);
    to[2 * pair][lane] = static_cast<uint32_t>(bits);
    to[2 * pair + 1][lane] = static_cast<uint32_t>(bits >> 32);
}

double CalculateDouble(Op op, double a, double b, double c) {
    switch (op) {
        case Op::Move:
            return a;
        case Op::Add:
            return a + b;
        case Op::Multiply:
            return a * b;
        case Op::MultiplyAdd:
            // Rounds once, after the addition, and not after the product as well.
            return std::fma(a, b, c);
        case Op::Divide:
            return a / b;
        case Op::Minimum:
            // Like the float version, fmin and fmax prefer a number to NaN.
            return std::fmin(a, b);
        case Op::Maximum:
            return std::fmax(a, b);
        case Op::Reciprocal:
            return 1 / a;
        default:
            // There is no way to report an unknown op from here, so it shows as NaN.
            return std::numeric_limits<double>::quiet_NaN();
    }
}

// Of a pair of sources, in the component of the same number.
bool CompareDouble(Op op, double a, double b, uint32_t& result) {
    // Leaves result alone when it returns false, so that the caller can go on to CalculateDouble.
    switch (op) {
        case Op::Equal:
            result = BitsOf(a == b);
            return true;
        case Op::NotEqual:
            result = BitsOf(a != b);
            return true;
        case Op::Less:
            result = BitsOf(a < b);
            return true;
        case Op::GreaterEqual:
            result = BitsOf(a >= b);
            return true;
        default:
            return false;
    }
}

void CalculateDoubles(const isa::Instruction& instruction, const SourceLanes& from, ResultLanes& to) {
    const Op op = instruction.op;
    for (uint32_t pair = 0; pair < 2; ++pair) {
        for (uint32_t lane = 0; lane < kLanes; ++lane) {
            // Sources of 32 bits, and Select's test, take one component for each pair: component 0
            // for the first, 1 for the second.
            const uint32_t first = (*from[0][pair])[lane];
            if (op == Op::FromFloat) {
                SetDouble(to[0], pair, lane, std::bit_cast<float>(first));
            } else if (op == Op::FromInt) {
                SetDouble(to[0], pair, lane, static_cast<int32_t>(first));
            } else if (op == Op::FromUint) {
                SetDouble(to[0], pair, lane, first);
            } else if (op == Op::Select) {
                // Select's test is the 32-bit value, while its two choices are doubles.
                SetDouble(to[0], pair, lane, DoubleAt(from[first ? 1 : 2], pair, lane));
            } else {
                // Sources 1 and 2 are read even for ops such as Move that don't use them, so their
                // pointers have to lead to lanes.
                const double a = DoubleAt(from[0], pair, lane), b = DoubleAt(from[1], pair, lane);
                // A comparison gives 32 bits, written straight to component 0 or 1; other results
                // are doubles and fill two components.
                if (!CompareDouble(op, a, b, to[0][pair][lane]))
                    SetDouble(to[0], pair, lane, CalculateDouble(op, a, b, DoubleAt(from[2], pair, lane)));
            }
        }
    }
}

void ConvertDoubles(Type type, const SourceLanes& from, LaneRegister& to) {
    for (uint32_t pair = 0; pair < 2; ++pair) {
        for (uint32_t lane = 0; lane < kLanes; ++lane) {
            const double value = DoubleAt(from[0], pair, lane);
            // Two doubles shrink to two components, 0 and 1; the other two are not written.
            // Integers are clamped as from floats, and NaN gives 0.
            to[pair][lane] = type == Type::Int    ? static_cast<uint32_t>(ToInt(value))
                             : type == Type::Uint ? ToUint(value)
                                                  : std::bit_cast<uint32_t>(static_cast<float>(value));
        }
    }
}

}  // namespace

uint32_t NeededComponents(const isa::Instruction& instruction, uint32_t results) {
    // Depends on the op and not on the results: Dot3 needs 0b111 even if a single component is
    // kept.
    if (const uint32_t count = DotComponents(instruction.op)) return (1u << count) - 1;
    const bool hasDoubles = instruction.type == Type::Double || instruction.op == Op::FromDouble;
    // Two doubles take up all four components. Elsewhere, each result comes from the source
    // component of the same number.
    return hasDoubles ? 0xF : results;
}

bool Calculate(const isa::Instruction& instruction, const SourceLanes& from, uint32_t components, ResultLanes& to) {
    const auto [op, type] = std::pair(instruction.op, instruction.type);
    // Relies on the order of the enumeration: an op that is to be handled here must not stand
    // behind ToHalf.
    if (op > Op::ToHalf) return false;
    if (const uint32_t count = DotComponents(op)) {
        CalculateDot(from, count, to[0]);
        return true;
    }
    // Asked before the type, which for this op is that of the result.
    if (op == Op::FromDouble) {
        ConvertDoubles(type, from, to[0]);
        return true;
    }
    if (type == Type::Double) {
        CalculateDoubles(instruction, from, to);
        return true;
    }
    for (uint32_t i = 0; i < 4; ++i) {
        // Components not asked for keep what they held.
        if (!(components >> i & 1)) continue;
        const Work work{{from[0][i], from[1][i], from[2][i], from[3][i]}, to[0][i], to[1][i]};
        // The first function that knows the op wins, so the order matters: a float Add has to end
        // in CalculateFloat, before CalculateBits would add the raw bits. An Add of type Int
        // passes CalculateInteger and ends in CalculateBits.
        const bool done = (type == Type::Float && CalculateFloat(op, work)) || Convert(op, type, work) ||
                          (type == Type::Int && CalculateInteger<int32_t>(op, work)) ||
                          (type == Type::Uint && CalculateInteger<uint32_t>(op, work)) || CalculateBits(op, work);
        // No function knows the op with this type. If no component was asked for, this isn't
        // reached and the result is true.
        if (!done) return false;
    }
    return true;
}

}  // namespace host
