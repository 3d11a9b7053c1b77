/*
 * Puts together a compute shader that mixes a pixel with its four direct neighbours. For each
 * channel the least and the greatest of the five values give a weight of 0 or less, and the sum is
 * divided by all weights together. Alpha is stored as it was loaded.
 */
#include "driver/postfx/kernels/sharpening_kernels.h"

#include "driver/postfx/kernels/color_encoding.h"

namespace postfx {

// Colours count as at most 1, or the formula would blur what is brighter. Beyond the border they are 0, which leaves
// the pixels there as they are.
std::string Sharpen(SharpenedStore store) {
    constexpr std::string_view kBegin = R"(
        cs_5_0
        dcl_constantbuffer cb0[1], immediateIndexed
        dcl_resource_texture2d (float,float,float,float) t0
        dcl_uav_typed_texture2d (float,float,float,float) u0
        dcl_input vThreadID.xy
        dcl_thread_group 32, 32, 1

        mov pixel.xy, vThreadID.xyxx
        mov pixel.zw, l(0)
        mov at.zw, l(0)
        ld color, pixel, t0
        mov_sat least.xyz, color.xyzx
        mov most.xyz, least.xyzx
        mov sum.xyz, l(0.0)
    )";
    constexpr std::string_view kAddNeighbour = R"(
        ld neighbour.xyz, at, t0
        mov_sat neighbour.xyz, neighbour.xyzx
        min least.xyz, least.xyzx, neighbour.xyzx
        max most.xyz, most.xyzx, neighbour.xyzx
        add sum.xyz, sum.xyzx, neighbour.xyzx
    )";
    // Up to a strength of 1 the weight stays above -0.2, so the last divisor, 1 + 4 * weight,
    // stays above 0.2. In an even area of 0.5 the result is (0.5 + 2 * weight) / (1 + 4 * weight)
    // = 0.5. Where most is 1 the weight is 0 and the pixel keeps its colour.
    constexpr std::string_view kWeigh = R"(
        // weight = least / (most + 1/256) * (most^3 - 1) * (0.125 + 0.075 * strength)
        add divisor.xyz, most.xyzx, l(0.00390625)
        div weight.xyz, least.xyzx, divisor.xyzx
        mul cube.xyz, most.xyzx, most.xyzx
        mad cube.xyz, cube.xyzx, most.xyzx, l(-1.0)
        mul weight.xyz, weight.xyzx, cube.xyzx
        mad strength.x, cb0[0].x, l(0.075), l(0.125)
        mul weight.xyz, weight.xyzx, strength.x
        mad color.xyz, weight.xyzx, sum.xyzx, color.xyzx
        mad divisor.xyz, weight.xyzx, l(4.0), l(1.0)
        div color.xyz, color.xyzx, divisor.xyzx
    )";
    std::string text(kBegin);
    // The step stands without a line end, which kAddNeighbour begins with.
    for (const std::string_view step : {"l(-1, 0, 0, 0)", "l(1, 0, 0, 0)", "l(0, -1, 0, 0)", "l(0, 1, 0, 0)"})
        text.append("iadd at.xy, pixel.xyxx, ").append(step).append(kAddNeighbour);
    text += kWeigh;
    if (store == SharpenedStore::Srgb) text += kEncodeSrgb;
    return text.append("store_uav_typed u0.xyzw, pixel, color\nret\n");
}

}  // namespace postfx
