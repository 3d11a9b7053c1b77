// What blending does to the target whatever the pixels are, for those who could do less work then: all from the
// application's description.
#pragma once

#include "ddi/pipeline_records.h"
#include "driver/core/state/pipeline_facts.h"

namespace CORE {

// The description as it counts: each target with its own entry, values inside their enumerations, and no blending where
// the source simply replaces what is there.
struct BlendDescription {
    explicit BlendDescription(const D3D11_1_DDI_BLEND_DESC& given);

    std::array<D3D11_1_DDI_RENDER_TARGET_BLEND_DESC, kRenderTargets> targets;
    bool alphaToCoverage;
};

// What becomes of one target's colour, or of its alpha.
enum class BlendOutcome : uint8_t {
    Depends = 0,
    Replaces = 1,          // the source stands there afterwards
    Keeps = 2,             // the target stays as it is,
    KeepsAtAlphaZero = 3,  // or does so for this source alpha
    KeepsAtAlphaOne = 4,
};

struct BlendOutcomes {
    BlendOutcome color{};
    BlendOutcome alpha{};

    friend bool operator==(const BlendOutcomes&, const BlendOutcomes&) = default;
};

// Source values for which a pixel leaves its target alone or only replaces it. A pixel shader that knows its own result
// early can leave such pixels out.
enum class BlendReduction : uint8_t {
    None = 0,
    KeepsAtAlphaZeroReplacesAtOne = 1,
    KeepsAtAlphaOneReplacesAtZero = 2,
    KeepsAtAlphaZero = 3,
    ReplacesAtAlphaOne = 4,
    KeepsAtBlackWithAlpha = 5,
    KeepsAtWhite = 6,
    KeepsAtBlackAndAlphaZero = 7,
    KeepsAtWhiteAndAlphaOne = 8,
    KeepsAtAlphaZeroOrBlack = 9,
    KeepsAtBlackAndAlphaOne = 10,
    KeepsAtBlack = 11,
};

struct BlendAnalysis {
    struct Target {
        BlendOutcomes outcomes{};           // whatever the blend factor is
        BlendOutcomes outcomesAtFactor0{};  // when all of it is 0,
        BlendOutcomes outcomesAtFactor1{};  // or 1
    };
    std::array<Target, kRenderTargets> targets{};
    std::array<uint8_t, kRenderTargets> reductions{};  // BlendReduction
    bool keepsTarget0AtOneAlpha = false;               // both its colour and its alpha, for the same source alpha
    bool isOrderIndependent = false;                   // pixels may be blended in any order
    bool isAdditive = false;                           // every target just adds what is drawn
};

// Reductions, and whether all just adds, interest some adapters alone.
BlendAnalysis Analyse(const BlendDescription& description, bool forReductions);

}  // namespace CORE
