// Colors as clears take them, and as textures of the usual format hold them.
#pragma once

#include <array>
#include <cstdint>

using Color = std::array<float, 4>;

inline constexpr Color kRed = {1, 0, 0, 1}, kGreen = {0, 1, 0, 1};
inline constexpr uint32_t kRedTexel = 0xFF0000FF, kGreenTexel = 0xFF00FF00;
