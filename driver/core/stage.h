// The shader stages in the order that tokens, tables and state words use.
#pragma once

#include "driver/core/family.h"

#include <bit>

namespace CORE {

enum class Stage : uint8_t { Pixel, Vertex, Geometry, Hull, Domain, Compute };

inline constexpr uint32_t kGraphicsStages = 5;
inline constexpr uint32_t kStages = 6;

// A set of stages, one bit each.
using StageMask = uint32_t;
constexpr StageMask MaskOf(Stage stage) {
    return 1u << static_cast<uint32_t>(stage);
}
inline constexpr StageMask kAllGraphicsStages = (1u << kGraphicsStages) - 1;
inline constexpr StageMask kAllStages = (1u << kStages) - 1;

// Between vertices and pixels. Most draws do without them.
inline constexpr StageMask kInnerStages = MaskOf(Stage::Geometry) | MaskOf(Stage::Hull) | MaskOf(Stage::Domain);

template <class Visitor>
[[gnu::always_inline]] constexpr void ForEachStage(StageMask stages, Visitor&& visit) {
    for (; stages != 0; stages &= stages - 1) visit(Stage{static_cast<uint8_t>(std::countr_zero(stages))});
}

}  // namespace CORE
