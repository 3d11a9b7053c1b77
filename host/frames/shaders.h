// The scene's shaders. All read the same constants (SceneConstants).
#pragma once

#include <string_view>

namespace shaders {

// A globe of radius 1 that turns.
inline constexpr std::string_view kPlanetVertex = R"(
    vs_4_0
    dcl_constantbuffer cb0[12], immediateIndexed
    dcl_input v0.xyz                 // place on the globe, and its normal
    dcl_input v1.xy                  // place on the map
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyz
    dcl_output o2.xy
    dcl_temps 1
    dp3 r0.x, v0.xyzx, cb0[4].xyzx
    dp3 r0.y, v0.xyzx, cb0[5].xyzx
    dp3 r0.z, v0.xyzx, cb0[6].xyzx
    mov r0.w, l(1.0)
    dp4 o0.x, r0.xyzw, cb0[0].xyzw
    dp4 o0.y, r0.xyzw, cb0[1].xyzw
    dp4 o0.z, r0.xyzw, cb0[2].xyzw
    dp4 o0.w, r0.xyzw, cb0[3].xyzw
    mov o1.xyz, r0.xyzx
    mov o2.xy, v1.xyxx
    ret
)";

// Day and night, clouds, the sun's reflection on the water, lights of towns, and air towards the edge.
inline constexpr std::string_view kPlanetPixel = R"(
    ps_4_0
    dcl_constantbuffer cb0[12], immediateIndexed
    dcl_sampler s0, mode_default
    dcl_resource_texture2d (float,float,float,float) t0   // colour; water
    dcl_resource_texture2d (float,float,float,float) t1   // clouds; towns
    dcl_input_ps linear v1.xyz
    dcl_input_ps linear v2.xy
    dcl_output o0.xyzw
    dcl_temps 6

    dp3 r0.w, v1.xyzx, v1.xyzx
    rsq r0.w, r0.w
    mul r0.xyz, v1.xyzx, r0.wwww                 // r0 normal
    add r1.xyz, cb0[8].xyzx, -r0.xyzx
    dp3 r1.w, r1.xyzx, r1.xyzx
    rsq r1.w, r1.w
    mul r1.xyz, r1.xyzx, r1.wwww                 // r1 towards the camera
    dp3 r0.w, r0.xyzx, cb0[7].xyzx               // height of the sun

    sample r2.xyzw, v2.xyxx, t0.xyzw, s0
    add r3.xy, v2.xyxx, cb0[11].xyxx             // clouds drift
    sample r3.x, r3.xyxx, t1.xyzw, s0
    sample r3.y, v2.xyxx, t1.xyzw, s0

    add r4.xyz, l(0.9, 0.93, 1.0, 0.0), -r2.xyzx
    mad r4.xyz, r3.xxxx, r4.xyzx, r2.xyzx        // clouds over land and water

    mad_sat r4.w, r0.w, l(2.2), l(0.25)          // dusk is soft
    mul r4.w, r4.w, r4.w
    add_sat r5.x, r0.w, l(0.12)
    mul r5.x, r5.x, r4.w
    mad r5.x, r5.x, l(1.25), l(0.012)            // daylight
    mul r4.xyz, r4.xyzx, r5.xxxx

    add r5.xyz, r1.xyzx, cb0[7].xyzx
    dp3 r5.w, r5.xyzx, r5.xyzx
    rsq r5.w, r5.w
    mul r5.xyz, r5.xyzx, r5.wwww
    dp3_sat r5.x, r5.xyzx, r0.xyzx
    log r5.x, r5.x
    mul r5.x, r5.x, l(48.0)
    exp r5.x, r5.x
    add r5.y, l(1.0), -r3.x
    mul r5.y, r5.y, r2.w
    mul r5.x, r5.x, r5.y
    mul r5.x, r5.x, r4.w
    mad r4.xyz, r5.xxxx, l(0.9, 0.8, 0.6, 0.0), r4.xyzx

    add r5.y, l(1.0), -r4.w
    mul r5.y, r5.y, r5.y
    add r5.z, l(1.0), -r3.x
    mul r5.y, r5.y, r5.z
    mul r5.y, r5.y, r3.y
    mad r4.xyz, r5.yyyy, l(1.0, 0.62, 0.25, 0.0), r4.xyzx

    dp3_sat r5.x, r0.xyzx, r1.xyzx
    add r5.x, l(1.0), -r5.x
    mul r5.y, r5.x, r5.x
    mul r5.x, r5.x, r5.y
    mul r5.x, r5.x, r4.w
    mad r4.xyz, r5.xxxx, l(0.25, 0.5, 1.0, 0.0), r4.xyzx

    mov o0.xyz, r4.xyzx
    mov o0.w, l(1.0)
    ret
)";

// One of the many rocks of the ring, which turns about itself on its way around the globe.
inline constexpr std::string_view kRockVertex = R"(
    vs_4_0
    dcl_constantbuffer cb0[12], immediateIndexed
    dcl_input v0.xyz                 // place on the rock
    dcl_input v1.xyzw                // of the instance: distance, angle, height, size
    dcl_input v2.xyzw                // its turn, how fast it turns, how fast it travels, brightness
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyz
    dcl_temps 4

    mad r0.x, cb0[7].w, v2.y, v2.x
    sincos r0.x, r0.y, r0.x
    mul r1.x, v0.x, r0.y                         // about one axis,
    mad r1.x, v0.z, r0.x, r1.x
    mul r1.z, v0.z, r0.y
    mad r1.z, v0.x, -r0.x, r1.z
    mul r1.y, v0.y, r0.y                         // and about another
    mad r1.y, r1.z, r0.x, r1.y
    mul r1.z, r1.z, r0.y
    mad r1.z, v0.y, -r0.x, r1.z                  // r1 normal

    mad r0.x, cb0[7].w, v2.z, v1.y
    sincos r0.x, r0.y, r0.x
    mul r2.x, r0.y, v1.x
    mov r2.y, v1.z
    mul r2.z, r0.x, v1.x
    mad r2.xyz, r1.xyzx, v1.wwww, r2.xyzx        // r2 place
    mov r2.w, l(1.0)
    dp4 o0.x, r2.xyzw, cb0[0].xyzw
    dp4 o0.y, r2.xyzw, cb0[1].xyzw
    dp4 o0.z, r2.xyzw, cb0[2].xyzw
    dp4 o0.w, r2.xyzw, cb0[3].xyzw

    dp3 r0.x, r2.xyzx, cb0[7].xyzx               // behind the globe lies its shadow
    mad r3.xyz, -r0.xxxx, cb0[7].xyzx, r2.xyzx
    dp3 r0.y, r3.xyzx, r3.xyzx
    add r0.y, r0.y, l(-0.94)
    mul_sat r0.y, r0.y, l(9.0)
    lt r0.x, l(0.0), r0.x
    movc r0.y, r0.x, l(1.0), r0.y

    dp3 r0.x, r1.xyzx, r1.xyzx
    rsq r0.x, r0.x
    dp3 r0.z, r1.xyzx, cb0[7].xyzx
    mul_sat r0.x, r0.x, r0.z
    mul r0.x, r0.x, r0.y
    mad r0.x, r0.x, v2.w, l(0.01)
    mul o1.xyz, r0.xxxx, l(1.0, 0.85, 0.68, 0.0)
    ret
)";

// Stars lie behind everything, however far that is.
inline constexpr std::string_view kStarVertex = R"(
    vs_4_0
    dcl_constantbuffer cb0[12], immediateIndexed
    dcl_input v0.xyzw                // direction, brightness
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyz
    dcl_temps 1
    dp3 r0.x, v0.xyzx, cb0[0].xyzx
    dp3 r0.y, v0.xyzx, cb0[1].xyzx
    dp3 r0.w, v0.xyzx, cb0[3].xyzx
    mul r0.z, r0.w, l(0.9999)
    mov o0.xyzw, r0.xyzw
    mul o1.xyz, v0.wwww, l(0.8, 0.9, 1.0, 0.0)
    ret
)";

// What vertices have worked out.
inline constexpr std::string_view kColorPixel = R"(
    ps_4_0
    dcl_input_ps linear v1.xyz
    dcl_output o0.xyzw
    mov o0.xyz, v1.xyzx
    mov o0.w, l(1.0)
    ret
)";

// A square in front of the camera, around the globe. It comes from nothing but the numbers of its corners.
inline constexpr std::string_view kAirVertex = R"(
    vs_4_0
    dcl_constantbuffer cb0[12], immediateIndexed
    dcl_input_sgv v0.x, vertex_id
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xy
    dcl_temps 2
    and r0.x, v0.x, l(1)
    ushr r0.y, v0.x, l(1)
    utof r0.xy, r0.xyxx
    mad r0.xy, r0.xyxx, l(2.8, -2.8, 0.0, 0.0), l(-1.4, 1.4, 0.0, 0.0)
    mul r1.xyz, r0.xxxx, cb0[9].xyzx
    mad r1.xyz, r0.yyyy, cb0[10].xyzx, r1.xyzx
    mov r1.w, l(1.0)
    dp4 o0.x, r1.xyzw, cb0[0].xyzw
    dp4 o0.y, r1.xyzw, cb0[1].xyzw
    dp4 o0.z, r1.xyzw, cb0[2].xyzw
    dp4 o0.w, r1.xyzw, cb0[3].xyzw
    mov o1.xy, r0.xyxx
    ret
)";

// Air that the sun shines through, thinner and thinner away from the globe.
inline constexpr std::string_view kAirPixel = R"(
    ps_4_0
    dcl_constantbuffer cb0[12], immediateIndexed
    dcl_input_ps linear v1.xy
    dcl_output o0.xyzw
    dcl_temps 2
    dp2 r0.x, v1.xyxx, v1.xyxx
    sqrt r0.y, r0.x
    add r0.z, l(1.4), -r0.y
    mul_sat r0.z, r0.z, l(2.7)
    mul r0.w, r0.z, r0.z
    mul r0.z, r0.z, r0.w                         // thickness
    mul r1.xyz, v1.xxxx, cb0[9].xyzx
    mad r1.xyz, v1.yyyy, cb0[10].xyzx, r1.xyzx
    dp3 r0.x, r1.xyzx, cb0[7].xyzx
    div r0.x, r0.x, r0.y
    mad_sat r0.x, r0.x, l(0.6), l(0.4)           // more on the side of the sun
    mul r0.x, r0.x, r0.z
    mul o0.xyz, r0.xxxx, l(0.16, 0.34, 0.75, 0.0)
    mov o0.w, l(1.0)
    ret
)";

}  // namespace shaders
