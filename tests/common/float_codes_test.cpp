/*
 * Converts every code to a float and back, and expects the same code again.
 */
#include "driver/common/float_codes.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

TEST(FloatCodes, ComeBackAsTheyWere) {
    constexpr uint32_t kNotFinite = 0x7C00;
    for (uint32_t code = 0; code <= 0xFFFF; ++code) {
        // Both infinities, 0x7C00 and 0xFC00, have no bits in 0x3FF and are still tested.
        if ((code & kNotFinite) == kNotFinite && code & 0x3FF) continue;  // not a number has many codes
        ASSERT_EQ(FloatToHalf(HalfToFloat(code)), code);
    }
    for (int code = 0; code <= 0xFF; ++code)
        ASSERT_EQ(std::lround(LinearToSrgb(SrgbToLinear(static_cast<float>(code) / 0xFF)) * 0xFF), code);
}

}  // namespace
