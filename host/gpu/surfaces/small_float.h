// Floats of 5 exponent bits: those of 16 bits have a sign, those of 11 and 10 don't.
#pragma once

#include <cstdint>

namespace host {

// Rounded towards zero.
uint32_t ToSmallFloat(float value, uint32_t bits);
float FromSmallFloat(uint32_t value, uint32_t bits);

}  // namespace host
