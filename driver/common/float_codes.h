// Colours as the GPU's smaller number formats hold them, for passes that write a format's bits themselves.
#pragma once

#include <cstdint>

// Cuts off what does not fit, as render targets do: the largest finite number stands for all above it.
uint32_t FloatToHalf(float value);
float HalfToFloat(uint32_t code);

// From linear light to the sRGB curve and back; both 0 to 1.
float LinearToSrgb(float value);
float SrgbToLinear(float value);
