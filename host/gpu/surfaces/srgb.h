// The curve of sRGB, for components from 0 to 1.
#pragma once

#include <cmath>

namespace host {

inline double ToSrgb(double linear) {
    if (linear < 0.0031308) return linear * 12.92;
    return linear < 1 ? 1.055 * std::pow(linear, 1 / 2.4) - 0.055 : 1;
}

inline double FromSrgb(double encoded) {
    return encoded <= 0.04045 ? encoded / 12.92 : std::pow((encoded + 0.055) / 1.055, 2.4);
}

}  // namespace host
