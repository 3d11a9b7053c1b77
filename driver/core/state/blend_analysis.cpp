/*
 * Works out what blending does to a render target for particular source colours and alphas, above
 * all when it leaves the target as it was or replaces it. A BlendDescription first brings each
 * target into a plain form, and Analyse relies on that. Outcomes come from comparing factors
 * symbolically, separately for colour and alpha and for a blend factor that is unknown, 0 or 1.
 * Reductions come from calculating with sample numbers in Sums, and only on request. Nothing is
 * shared between calls, so the results depend on the arguments alone.
 */
#include "driver/core/state/blend_analysis.h"

#include <algorithm>
#include <initializer_list>
#include <limits>
#include <span>

namespace CORE {
namespace {

using TargetDesc = D3D11_1_DDI_RENDER_TARGET_BLEND_DESC;
using Factor = D3D10_DDI_BLEND;
using Operation = D3D10_DDI_BLEND_OP;

constexpr uint32_t kColorChannels = 7, kAlphaChannel = 8;

struct Equation {
    Factor source, target;
    Operation operation;

    friend bool operator==(const Equation&, const Equation&) = default;
};
Equation ColorOf(const TargetDesc& target) {
    return {target.SrcBlend, target.DestBlend, target.BlendOp};
}
Equation AlphaOf(const TargetDesc& target) {
    return {target.SrcBlendAlpha, target.DestBlendAlpha, target.BlendOpAlpha};
}

bool IsOneOf(auto value, std::initializer_list<decltype(value)> values) {
    return std::ranges::find(values, value) != values.end();
}

// Values that the runtime doesn't know blend like 0.
template <class Value>
Value Known(Value value, Value last) {
    // Only the upper end is tested, so a smaller value passes unchanged even if it has no name.
    return value <= last ? value : Value{};
}

// Whether blending writes the plain source, as ONE, ZERO and ADD do: s * 1 + t * 0 = s. Channels
// that the mask leaves out don't count, so an empty mask passes too.
bool OnlyReplaces(const TargetDesc& target) {
    constexpr Equation kReplace = {D3D10_DDI_BLEND_ONE, D3D10_DDI_BLEND_ZERO, D3D10_DDI_BLEND_OP_ADD};
    return (!(target.RenderTargetWriteMask & kAlphaChannel) || AlphaOf(target) == kReplace) &&
           (!(target.RenderTargetWriteMask & kColorChannels) || ColorOf(target) == kReplace);
}

TargetDesc AsItCounts(TargetDesc target) {
    for (Factor TargetDesc::* factor :
         {&TargetDesc::SrcBlend, &TargetDesc::DestBlend, &TargetDesc::SrcBlendAlpha, &TargetDesc::DestBlendAlpha})
        target.*factor = Known(target.*factor, D3D10_DDI_BLEND_INV_SRC1_ALPHA);
    target.BlendOp = Known(target.BlendOp, D3D10_DDI_BLEND_OP_MAX);
    target.BlendOpAlpha = Known(target.BlendOpAlpha, D3D10_DDI_BLEND_OP_MAX);
    target.LogicOp = Known(target.LogicOp, D3D11_1_DDI_LOGIC_OP_OR_INVERTED);
    // Comes after the factors and operations are cleaned, since OnlyReplaces compares them.
    // Blending that merely replaces counts as disabled from here on, and Analyse skips it.
    target.BlendEnable = target.BlendEnable && !OnlyReplaces(target);
    return target;
}

// --- outcomes ------------------------------------------------------------------------------------------------------

enum class BlendFactorIs { Unknown, Zero, One };

Equation Assuming(BlendFactorIs blendFactor, Equation equation) {
    if (blendFactor == BlendFactorIs::Unknown) return equation;
    const bool isOne = blendFactor == BlendFactorIs::One;
    for (Factor* factor : {&equation.source, &equation.target}) {
        // The result is ZERO or ONE, which the next test can't match, so a factor is never swapped
        // twice. With a blend factor of 1, BLEND_FACTOR and INV_BLEND_FACTOR become ONE and ZERO,
        // which replaces the target.
        if (*factor == D3D10_DDI_BLEND_BLEND_FACTOR) *factor = isOne ? D3D10_DDI_BLEND_ONE : D3D10_DDI_BLEND_ZERO;
        if (*factor == D3D10_DDI_BLEND_INV_BLEND_FACTOR) *factor = isOne ? D3D10_DDI_BLEND_ZERO : D3D10_DDI_BLEND_ONE;
    }
    return equation;
}

// Finds results that hold whatever the source alpha is. The caller lists in ones the factors that
// equal 1 in its channels, since SRC_ALPHA_SAT does so for alpha but not for colour.
BlendOutcome OutcomeAtAnyAlpha(const Equation& equation, std::initializer_list<Factor> ones) {
    const auto& [source, target, operation] = equation;
    // MIN and MAX ignore the factors, so even ONE with ZERO says nothing about their result.
    if (!IsOneOf(operation, {D3D10_DDI_BLEND_OP_ADD, D3D10_DDI_BLEND_OP_SUBTRACT, D3D10_DDI_BLEND_OP_REV_SUBTRACT}))
        return BlendOutcome::Depends;
    // SUBTRACT is source minus target, and s - 0 = s still replaces. REV_SUBTRACT would give -s.
    // For keeping the target, below, the two change places.
    if (IsOneOf(source, ones) && target == D3D10_DDI_BLEND_ZERO && operation != D3D10_DDI_BLEND_OP_REV_SUBTRACT)
        return BlendOutcome::Replaces;
    if (IsOneOf(target, ones) && source == D3D10_DDI_BLEND_ZERO && operation != D3D10_DDI_BLEND_OP_SUBTRACT)
        return BlendOutcome::Keeps;
    return BlendOutcome::Depends;
}

// The target must enter with a plus sign: t + 0 and t - 0 keep it, but SUBTRACT gives 0 - t.
bool CanKeep(const Equation& equation) {
    return IsOneOf(equation.operation, {D3D10_DDI_BLEND_OP_ADD, D3D10_DDI_BLEND_OP_REV_SUBTRACT});
}

BlendOutcome ColorOutcome(const TargetDesc& description, BlendFactorIs blendFactor) {
    // Colour that isn't written stays as it is, whatever the equation says.
    if (!(description.RenderTargetWriteMask & kColorChannels)) return BlendOutcome::Keeps;
    const Equation equation = Assuming(blendFactor, ColorOf(description));
    const BlendOutcome always = OutcomeAtAnyAlpha(equation, {D3D10_DDI_BLEND_ONE});
    if (always != BlendOutcome::Depends || !CanKeep(equation)) return always;
    const auto& [source, target, _] = equation;
    // ZERO with ONE was settled above, so at least one factor here depends on alpha. For SRC_ALPHA
    // with INV_SRC_ALPHA, alpha 0 gives s * 0 + t * 1 = t.
    if (IsOneOf(source, {D3D10_DDI_BLEND_ZERO, D3D10_DDI_BLEND_SRC_ALPHA}) &&
        IsOneOf(target, {D3D10_DDI_BLEND_ONE, D3D10_DDI_BLEND_INV_SRC_ALPHA}))
        return BlendOutcome::KeepsAtAlphaZero;
    // The mirrored case: INV_SRC_ALPHA with SRC_ALPHA gives s * 0 + t * 1 = t at alpha 1.
    if (IsOneOf(source, {D3D10_DDI_BLEND_ZERO, D3D10_DDI_BLEND_INV_SRC_ALPHA}) &&
        IsOneOf(target, {D3D10_DDI_BLEND_ONE, D3D10_DDI_BLEND_SRC_ALPHA}))
        return BlendOutcome::KeepsAtAlphaOne;
    return BlendOutcome::Depends;
}

BlendOutcome AlphaOutcome(const TargetDesc& description, BlendFactorIs blendFactor) {
    constexpr Equation kProduct = {D3D10_DDI_BLEND_DEST_ALPHA, D3D10_DDI_BLEND_ZERO, D3D10_DDI_BLEND_OP_ADD};
    if (!(description.RenderTargetWriteMask & kAlphaChannel)) return BlendOutcome::Keeps;
    const Equation equation = Assuming(blendFactor, AlphaOf(description));
    const BlendOutcome always = OutcomeAtAnyAlpha(equation, {D3D10_DDI_BLEND_ONE, D3D10_DDI_BLEND_SRC_ALPHA_SAT});
    if (always != BlendOutcome::Depends || !CanKeep(equation)) return always;
    const auto& [source, target, _] = equation;
    // The source factor needs no test: the value it scales is the source alpha, which is 0 here.
    // Colour has no such shortcut, as its source may be anything at alpha 0.
    if (IsOneOf(target, {D3D10_DDI_BLEND_ONE, D3D10_DDI_BLEND_INV_SRC_ALPHA, D3D10_DDI_BLEND_SRC_ALPHA_SAT}))
        return BlendOutcome::KeepsAtAlphaZero;  // there is nothing to add then
    // At alpha 1 the source adds 1 itself, so its factor has to be 0. ZERO with SRC_ALPHA gives 1
    // * 0 + t * 1 = t.
    if (IsOneOf(source, {D3D10_DDI_BLEND_ZERO, D3D10_DDI_BLEND_INV_SRC_ALPHA}) &&
        IsOneOf(target, {D3D10_DDI_BLEND_ONE, D3D10_DDI_BLEND_SRC_ALPHA, D3D10_DDI_BLEND_SRC_ALPHA_SAT}))
        return BlendOutcome::KeepsAtAlphaOne;
    // The product needs its own test because its target factor is ZERO: the source term alone
    // gives 1 * t = t at alpha 1.
    return AlphaOf(description) == kProduct ? BlendOutcome::KeepsAtAlphaOne : BlendOutcome::Depends;
}

BlendOutcomes OutcomesOf(const TargetDesc& target, BlendFactorIs blendFactor) {
    return {ColorOutcome(target, blendFactor), AlphaOutcome(target, blendFactor)};
}

// --- reductions ----------------------------------------------------------------------------------------------------

// Blending in numbers: the source's colour and alpha are 2 unless they are assumed to be 0 or 1, and the target's are 3
// and 5. What no assumption makes known is no number, and equals nothing.
class Sums {
public:
    // Distinct small integers, so that comparing floats is exact and an unassumed source doesn't
    // pass for the target. Colour 2 times DEST_COLOR is 6, not 3, but colour 1 gives 3, the target
    // itself.
    static constexpr float kSource = 2, kTargetColor = 3, kTargetAlpha = 5;

    Sums(const TargetDesc& target, float color, float alpha)
        : color_(color),
          alpha_(alpha),
          isAlphaWritten_(target.RenderTargetWriteMask & kAlphaChannel),
          colorSource_(color * ValueOf(target.SrcBlend)),
          colorTarget_(kTargetColor * ValueOf(target.DestBlend)),
          alphaSource_(alpha * ValueOf(target.SrcBlendAlpha)),
          alphaTarget_(kTargetAlpha * ValueOf(target.DestBlendAlpha)) {}

    bool ColorKeeps() const { return colorSource_ == 0 && colorTarget_ == kTargetColor; }
    // The second way is a product in the source term: white with DEST_COLOR and ZERO gives 1 * 3 =
    // 3 and adds 3 * 0.
    bool ColorKeepsEitherWay() const { return ColorKeeps() || (colorTarget_ == 0 && colorSource_ == kTargetColor); }
    // Alpha that isn't written counts as kept. The colour tests make no such exception.
    bool AlphaKeeps() const { return !isAlphaWritten_ || (alphaSource_ == 0 && alphaTarget_ == kTargetAlpha); }
    bool AlphaKeepsEitherWay() const { return AlphaKeeps() || (alphaTarget_ == 0 && alphaSource_ == kTargetAlpha); }
    bool Keep() const { return ColorKeeps() && AlphaKeeps(); }

    // For sums made with colour kSource, as it expects that number back. The argument must be the
    // alpha they were made with.
    bool Replace(float alpha) const {
        return colorSource_ == kSource && alphaSource_ == alpha && colorTarget_ == 0 && alphaTarget_ == 0;
    }

private:
    float ValueOf(Factor factor) const {
        switch (factor) {
            case D3D10_DDI_BLEND_ZERO:
                return 0;
            case D3D10_DDI_BLEND_ONE:
                return 1;
            case D3D10_DDI_BLEND_SRC_COLOR:
                return color_;
            case D3D10_DDI_BLEND_INV_SRC_COLOR:
                return 1 - color_;
            case D3D10_DDI_BLEND_SRC_ALPHA:
                return alpha_;
            case D3D10_DDI_BLEND_INV_SRC_ALPHA:
                return 1 - alpha_;
            case D3D10_DDI_BLEND_DEST_ALPHA:
                return kTargetAlpha;
            case D3D10_DDI_BLEND_INV_DEST_ALPHA:
                return 1 - kTargetAlpha;
            case D3D10_DDI_BLEND_DEST_COLOR:
                return kTargetColor;
            case D3D10_DDI_BLEND_INV_DEST_COLOR:
                return 1 - kTargetColor;
            default:
                // The blend factor, the second source and SRC_ALPHA_SAT end here. NaN survives
                // even a product with 0, so every comparison with such a term fails and no
                // reduction rests on it.
                return std::numeric_limits<float>::quiet_NaN();
        }
    }

    // These must stay declared before the terms: members are initialised in order of declaration,
    // and ValueOf reads both while the terms are calculated.
    float color_, alpha_;
    bool isAlphaWritten_;
    float colorSource_, colorTarget_, alphaSource_, alphaTarget_;
};

bool UsesFactor(const TargetDesc& target, std::initializer_list<Factor> factors) {
    return IsOneOf(target.SrcBlend, factors) || IsOneOf(target.DestBlend, factors) ||
           IsOneOf(target.SrcBlendAlpha, factors) || IsOneOf(target.DestBlendAlpha, factors);
}

bool AddsUp(const TargetDesc& target) {
    return target.BlendEnable && target.BlendOp == D3D10_DDI_BLEND_OP_ADD &&
           target.BlendOpAlpha == D3D10_DDI_BLEND_OP_ADD;
}

// Tries the reductions in turn, and the first that fits wins, so a case that implies a later one
// has to stand before it.
BlendReduction ReductionOf(const TargetDesc& target) {
    // Sums describes two terms that are added, so other operations and disabled blending have no
    // reduction.
    if (!AddsUp(target)) return BlendReduction::None;
    constexpr float kAny = Sums::kSource;
    const Sums atAlpha0(target, kAny, 0), atAlpha1(target, kAny, 1), atBlack(target, 0, kAny), atWhite(target, 1, kAny);
    const Sums atBlackAndAlpha0(target, 0, 0), atBlackAndAlpha1(target, 0, 1), atWhiteAndAlpha1(target, 1, 1);

    // Ordinary transparency: colour SRC_ALPHA and INV_SRC_ALPHA, alpha ONE and INV_SRC_ALPHA.
    // Alpha 0 gives colour 0 + 3 and alpha 0 + 5, the target; alpha 1 gives 2 + 0 and 1 + 0, the
    // source.
    if (atAlpha0.Keep() && atAlpha1.Replace(1)) return BlendReduction::KeepsAtAlphaZeroReplacesAtOne;
    if (atAlpha1.ColorKeeps() && atAlpha1.AlphaKeepsEitherWay() && atAlpha0.Replace(0))
        return BlendReduction::KeepsAtAlphaOneReplacesAtZero;
    // Colour SRC_ALPHA with ONE gets here if alpha isn't written: the source term is 0 at alpha 0
    // as well as for black.
    if (atAlpha0.Keep() && atBlack.Keep()) return BlendReduction::KeepsAtAlphaZeroOrBlack;
    if (atAlpha0.Keep()) return BlendReduction::KeepsAtAlphaZero;
    if (atBlack.Keep()) {
        // Black may keep the target while a factor still reads alpha, as with INV_SRC_ALPHA and
        // ONE. All four factors are looked at, including those of alpha that isn't written.
        const bool usesAlpha = UsesFactor(
            target, {D3D10_DDI_BLEND_SRC_ALPHA, D3D10_DDI_BLEND_INV_SRC_ALPHA, D3D10_DDI_BLEND_SRC_ALPHA_SAT});
        return usesAlpha ? BlendReduction::KeepsAtBlackWithAlpha : BlendReduction::KeepsAtBlack;
    }
    if (atWhite.ColorKeepsEitherWay() && atWhite.AlphaKeeps()) return BlendReduction::KeepsAtWhite;
    // Four times ONE ends here if alpha is written: black alone would still add its alpha of 2, so
    // both must be 0.
    if (atBlackAndAlpha0.Keep()) return BlendReduction::KeepsAtBlackAndAlphaZero;
    if (atWhiteAndAlpha1.ColorKeepsEitherWay() && atWhiteAndAlpha1.AlphaKeepsEitherWay())
        return BlendReduction::KeepsAtWhiteAndAlphaOne;
    if (atBlackAndAlpha1.ColorKeeps() && atBlackAndAlpha1.AlphaKeepsEitherWay())
        return BlendReduction::KeepsAtBlackAndAlphaOne;
    if (atAlpha1.Replace(1)) return BlendReduction::ReplacesAtAlphaOne;
    return BlendReduction::None;
}

std::array<uint8_t, kRenderTargets> ReductionsOf(const BlendDescription& description) {
    std::array<uint8_t, kRenderTargets> reductions{};
    for (uint32_t i = 0; i < kRenderTargets; ++i)
        reductions[i] = static_cast<uint8_t>(ReductionOf(description.targets[i]));

    // The second source is target 1's output.
    const bool usesSecondAlpha = std::ranges::any_of(description.targets, [](const TargetDesc& target) {
        return AddsUp(target) && UsesFactor(target, {D3D10_DDI_BLEND_SRC1_ALPHA, D3D10_DDI_BLEND_INV_SRC1_ALPHA});
    });
    // Target 1's own blending may not read alpha, but another target's second-source factor does,
    // so its reduction must be the one that takes alpha into account.
    if (usesSecondAlpha && reductions[1] == static_cast<uint8_t>(BlendReduction::KeepsAtBlack))
        reductions[1] = static_cast<uint8_t>(BlendReduction::KeepsAtBlackWithAlpha);
    return reductions;
}

// --- the rest ------------------------------------------------------------------------------------------------------

// For which source alpha these factors keep the target.
BlendOutcome KeepsAt(Factor source, Factor target) {
    // ZERO with ONE keeps the target at any alpha and fits both tests; being first, this one takes
    // it.
    if (IsOneOf(source, {D3D10_DDI_BLEND_ZERO, D3D10_DDI_BLEND_ONE, D3D10_DDI_BLEND_SRC_ALPHA}) &&
        IsOneOf(target, {D3D10_DDI_BLEND_ONE, D3D10_DDI_BLEND_INV_SRC_ALPHA}))
        return BlendOutcome::KeepsAtAlphaZero;
    if (IsOneOf(source, {D3D10_DDI_BLEND_ZERO, D3D10_DDI_BLEND_INV_SRC_ALPHA}) &&
        IsOneOf(target, {D3D10_DDI_BLEND_ONE, D3D10_DDI_BLEND_SRC_ALPHA}))
        return BlendOutcome::KeepsAtAlphaOne;
    return BlendOutcome::Depends;
}

// Whether a single source alpha keeps both colour and alpha. If colour needs 0 and alpha needs 1,
// the answer is no.
bool KeepsAtOneAlpha(const TargetDesc& target) {
    if (!AddsUp(target)) return false;
    const BlendOutcome color = KeepsAt(target.SrcBlend, target.DestBlend);
    return color != BlendOutcome::Depends && color == KeepsAt(target.SrcBlendAlpha, target.DestBlendAlpha);
}

// The order is source and target for colour, then source and target for alpha.
bool HasFactors(const TargetDesc& target, std::array<Factor, 4> factors) {
    return factors == std::array{target.SrcBlend, target.DestBlend, target.SrcBlendAlpha, target.DestBlendAlpha};
}

constexpr std::array kAllOne = {D3D10_DDI_BLEND_ONE, D3D10_DDI_BLEND_ONE, D3D10_DDI_BLEND_ONE, D3D10_DDI_BLEND_ONE};

// With SUBTRACT, drawing a and then b gives b - (a - t), which changes if they swap.
bool Commutes(Operation operation) {
    return IsOneOf(operation, {D3D10_DDI_BLEND_OP_ADD, D3D10_DDI_BLEND_OP_MIN, D3D10_DDI_BLEND_OP_MAX});
}

bool IsInAnyOrder(const TargetDesc& target) {
    const bool isSum =
        target.BlendEnable && Commutes(target.BlendOp) && Commutes(target.BlendOpAlpha) && HasFactors(target, kAllOne);
    // Two spellings of one product, under addition: t * s comes from either the target term or the
    // source term, and factors can be multiplied in any order.
    const bool isProduct = HasFactors(target, {D3D10_DDI_BLEND_ZERO, D3D10_DDI_BLEND_SRC_COLOR, D3D10_DDI_BLEND_ZERO,
                                               D3D10_DDI_BLEND_SRC_ALPHA}) ||
                           HasFactors(target, {D3D10_DDI_BLEND_DEST_COLOR, D3D10_DDI_BLEND_ZERO,
                                               D3D10_DDI_BLEND_DEST_ALPHA, D3D10_DDI_BLEND_ZERO});
    return isSum || isProduct;
}

}  // namespace

BlendDescription::BlendDescription(const D3D11_1_DDI_BLEND_DESC& given)
    : alphaToCoverage(given.AlphaToCoverageEnable & 1) {
    // Without independent blending, target 0's description serves all targets, so the analysis
    // never has to ask which kind it was.
    for (uint32_t i = 0; i < kRenderTargets; ++i)
        targets[i] = AsItCounts(given.RenderTarget[given.IndependentBlendEnable ? i : 0]);
}

BlendAnalysis Analyse(const BlendDescription& description, bool forReductions) {
    BlendAnalysis analysis;
    for (uint32_t i = 0; i < kRenderTargets; ++i) {
        const TargetDesc& target = description.targets[i];
        // Such targets keep the default outcomes of BlendAnalysis.
        if (!target.BlendEnable || description.alphaToCoverage) continue;
        // The blend factor is set apart from the description, so the outcomes for 0 and 1 are
        // worked out beforehand along with the one that assumes nothing.
        analysis.targets[i] = {OutcomesOf(target, BlendFactorIs::Unknown), OutcomesOf(target, BlendFactorIs::Zero),
                               OutcomesOf(target, BlendFactorIs::One)};
    }
    analysis.keepsTarget0AtOneAlpha = KeepsAtOneAlpha(description.targets[0]);
    // One target that fails the test makes this false for the whole description.
    analysis.isOrderIndependent = std::ranges::all_of(description.targets, IsInAnyOrder);
    // The caller who doesn't ask for reductions gets defaults for them and for isAdditive.
    if (!forReductions) return analysis;
    analysis.reductions = ReductionsOf(description);
    // Stricter than isOrderIndependent: MIN, MAX and products don't pass.
    analysis.isAdditive = std::ranges::all_of(
        description.targets, [](const TargetDesc& target) { return AddsUp(target) && HasFactors(target, kAllOne); });
    return analysis;
}

}  // namespace CORE
