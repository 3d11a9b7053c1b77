// The compute shaders that sharpen a picture: the less contrast there is around a pixel, the more.
#pragma once

#include <cstdint>
#include <string>

namespace postfx {

inline constexpr uint32_t kSharpeningPixelsPerGroup = 32;

enum class SharpenedStore : uint8_t { Plain, Srgb };

// From t0 into u0. The first constant is the strength, from 0 to 1.
std::string Sharpen(SharpenedStore store);

}  // namespace postfx
