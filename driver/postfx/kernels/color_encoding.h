// Pieces of shaders that bring colours into another form. Each works on the register `color`.
#pragma once

#include <string_view>

namespace postfx {

// For views that write what they get into a texture that is read as sRGB.
inline constexpr std::string_view kEncodeSrgb = R"(
    mul dark.xyz, color.xyzx, l(12.92)
    log bright.xyz, color.xyzx
    mul bright.xyz, bright.xyzx, l(0.41666667)
    exp bright.xyz, bright.xyzx
    mad bright.xyz, bright.xyzx, l(1.055, 1.055, 1.055, 0.0), l(-0.055, -0.055, -0.055, 0.0)
    lt isDark.xyz, color.xyzx, l(0.0031308, 0.0031308, 0.0031308, 0.0)
    movc color.xyz, isDark.xyzx, dark.xyzx, bright.xyzx
)";

}  // namespace postfx
