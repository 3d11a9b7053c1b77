/*
 * Builds the text of three pixel shaders from shared pieces. The first piece samples the picture
 * into `color`, the ones between change it, and the last puts it out, so their order is the order
 * of the work. Alpha passes through, as the pieces between write xyz alone.
 */
#include "driver/postfx/kernels/color_kernels.h"

#include <string_view>

namespace postfx {

namespace {

constexpr std::string_view kBegin = R"(
    ps_4_0
    dcl_constantbuffer cb0[2], immediateIndexed
    dcl_sampler s0, mode_default
    dcl_sampler s1, mode_default
    dcl_resource_texture2d (float,float,float,float) t0
    dcl_resource_texture3d (float,float,float,float) t1
    dcl_input_ps linear v1.xy
    dcl_output o0.xyzw
    sample color, v1.xyxx, t0, s0
)";

// The sum of the four neighbours is taken from the pixel, which counts the more.
constexpr std::string_view kFilter = R"(
    mul step, cb0[0].xyxy, l(1.0, 0.0, 0.0, 1.0)
    add place, v1.xyxy, step
    sample sum, place.xyxx, t0, s0
    sample neighbour, place.zwzz, t0, s0
    add sum.xyz, sum.xyzx, neighbour.xyzx
    add place, v1.xyxy, -step
    sample neighbour, place.xyxx, t0, s0
    add sum.xyz, sum.xyzx, neighbour.xyzx
    sample neighbour, place.zwzz, t0, s0
    add sum.xyz, sum.xyzx, neighbour.xyzx
    mul color.xyz, color.xyzx, cb0[1].xxxx
    mad_sat color.xyz, sum.xyzx, -cb0[1].yyyy, color.xyzx
)";

constexpr std::string_view kLookUp = R"(
    sample found, entry.xyzx, t1, s1
    mov color.xyz, found.xyzx
)";

constexpr std::string_view kEnd = R"(
    mov o0, color
    ret
)";

}  // namespace

std::string LookUpColors() {
    // With 32 entries, a scale of 31/32 and an offset of 1/64, 0 lands on 1/64 and 1 on 63/64, the
    // centres of the outer entries.
    constexpr std::string_view kFind = "mad entry.xyz, color.xyzx, cb0[0].xxxx, cb0[0].yyyy";
    return std::string(kBegin).append(kFind).append(kLookUp).append(kEnd);
}

std::string FilterPicture() {
    return std::string(kBegin).append(kFilter).append(kEnd);
}

std::string FilterAndLookUp() {
    // kFilter has clamped the colour to 0 to 1 before this. The line break that ends this
    // instruction is the first character of kLookUp.
    constexpr std::string_view kFind = "mad entry.xyz, color.xyzx, cb0[1].zzzz, cb0[1].wwww";
    return std::string(kBegin).append(kFilter).append(kFind).append(kLookUp).append(kEnd);
}

}  // namespace postfx
