#include "driver/postfx/kernels/anti_aliasing_kernels.h"

#include "driver/postfx/kernels/color_encoding.h"

#include <string_view>

// Resources, the same in every shader:
//     t0  the picture                         u0  the picture, to write it
//     u1  edges: a texel has two pixels beside each other, four bits each, the left one's lowest
//     u2  corners: pixels where a horizontal and a vertical edge meet, x from bit 18 on, y in the lowest bits
//     u3  quads of 2 x 2 pixels that have items, x from bit 16 on, y in the lowest bits
//     u4  items: the link to the next one of the same quad, and a colour
//     u5  the link to the first item of each quad, all ones without any
//     u6  the control buffer
// A link is an item's number, bit 26 for items of lines, and the pixel of the quad from bit 30 on.
//
// The sides of a pixel are numbered clockwise from the right one: 0 right, 1 below, 2 left, 3 above. An edge's bit in
// u1 is 1 << side.

namespace postfx {
namespace {

std::string Join(std::initializer_list<std::string_view> pieces) {
    std::string text;
    for (const std::string_view piece : pieces) text += piece;
    return text;
}

// The steps from a pixel to its neighbours, by side.
constexpr std::string_view kSides = R"(
    dcl_immediateConstantBuffer { { 1, 0, 0, 0 }, { 0, 1, 0, 0 }, { -1, 0, 0, 0 }, { 0, -1, 0, 0 } }
)";

// --- colours of items ----------------------------------------------------------------------------------------------

// As floats of 16 bits without their sign and lowest bits, and of colours up to two without the highest bit: eleven
// bits for red and green, ten for blue.
constexpr std::string_view kPackUpToTwo = R"(
    max color.xyz, color.xyzx, l(0.0)
    min color.xyz, color.xyzx, l(1.9999999)
    f32tof16 bits.xyz, color.xyzx
    iadd bits.xyz, bits.xyzx, l(4, 4, 8, 0)   // rounds
    umin bits.xyz, bits.xyzx, l(0x3FFF)
    ushr bits.xyz, bits.xyzx, l(3, 3, 4, 0)
)";
constexpr std::string_view kPackFloat = R"(
    max color.xyz, color.xyzx, l(0.0)
    min color.xyz, color.xyzx, l(64512.0)
    f32tof16 bits.xyz, color.xyzx
    iadd bits.xyz, bits.xyzx, l(8, 8, 16, 0)  // rounds
    ushr bits.xyz, bits.xyzx, l(4, 4, 5, 0)
)";
constexpr std::string_view kUnpackUpToTwo = R"(
    ishl bits.xyz, bits.xyzx, l(3, 3, 4, 0)
    f16tof32 color.xyz, bits.xyzx
)";
constexpr std::string_view kUnpackFloat = R"(
    ishl bits.xyz, bits.xyzx, l(4, 4, 5, 0)
    f16tof32 color.xyz, bits.xyzx
)";

// --- edges ---------------------------------------------------------------------------------------------------------

// How bright the picture is at a place. Beyond its border it goes on as it ends.
std::string ReadBrightness(std::string_view to, std::string_view place) {
    return Join({"imax at.xy, ", place, R"(, l(0)
                 imin at.xy, at.xyxx, last.xyxx
                 ld color.xyz, at, t0
                 sqrt color.xyz, color.xyzx
                 dp3 )",
                 to, ", color.xyzx, l(0.299, 0.587, 0.114, 0.0)\n"});
}

constexpr std::string_view kEdgesBegin = R"(
    cs_5_0
    dcl_resource_texture2d (float,float,float,float) t0
    dcl_uav_typed_texture2d (uint,uint,uint,uint) u1
    dcl_uav_structured u2, 4
    dcl_uav_typed_texture2d (uint,uint,uint,uint) u5
    dcl_uav_raw u6
    dcl_input vThreadIDInGroupFlattened
    dcl_input vThreadIDInGroup.xy
    dcl_input vThreadGroupID.xy
    dcl_tgsm_structured g0, 16, 256  // how much each pixel differs from its right neighbour
    dcl_tgsm_structured g1, 16, 256  // and from the one below
    dcl_thread_group 16, 16, 1

    // Every thread has a block of 2 x 2 pixels. Those of the outer ring are another group's, and only looked at here.
    imad pixel.xy, vThreadGroupID.xyxx, l(14), vThreadIDInGroup.xyxx
    iadd pixel.xy, pixel.xyxx, l(-1)
    ishl pixel.xy, pixel.xyxx, l(1)
    resinfo_uint last.xy, l(0), t0
    iadd last.xy, last.xyxx, l(-1)
    mov at.zw, l(0)
)";

constexpr std::string_view kEdgesEnd = R"(
    // In the order of the block's pixels: two above, two below.
    add toRight.xy, upper.yzyy, -upper.xyxx
    add toRight.zw, middle.yyyz, -middle.xxxy
    mov toRight, |toRight|
    add toBelow.xy, middle.xyxx, -upper.xyxx
    add toBelow.zw, lower.xxxy, -middle.xxxy
    mov toBelow, |toBelow|
    store_structured g0.xyzw, vThreadIDInGroupFlattened.x, l(0), toRight
    store_structured g1.xyzw, vThreadIDInGroupFlattened.x, l(0), toBelow
    sync_g_t

    iadd ring.xy, vThreadIDInGroup.xyxx, l(-1)
    uge ring.xy, ring.xyxx, l(14)
    or ring.x, ring.x, ring.y
    if_nz ring.x
        ret
    endif

    // An edge is a difference that stands out, also from those right before and behind it.
    iadd neighbour, vThreadIDInGroupFlattened.x, l(1, 16, -1, -16)
    ld_structured before, neighbour.z, l(0), g0.xyzw
    ld_structured behind, neighbour.x, l(0), g0.xyzw
    mov toLeft.xz, before.yyww
    mov toLeft.yw, toRight.xxzz
    mov next.xz, toRight.yyww
    mov next.yw, behind.xxzz
    max strongest, toLeft, next
    mad right, strongest, l(-0.15), toRight
    max strongest, before, toRight
    mad left, strongest, l(-0.15), toLeft

    ld_structured before, neighbour.w, l(0), g1.xyzw
    ld_structured behind, neighbour.y, l(0), g1.xyzw
    mov toAbove.xy, before.zwzz
    mov toAbove.zw, toBelow.xxxy
    mov next.xy, toBelow.zwzz
    mov next.zw, behind.xxxy
    max strongest, toAbove, next
    mad below, strongest, l(-0.15), toBelow
    max strongest, before, toBelow
    mad above, strongest, l(-0.15), toAbove

    lt right, l(0.07), right
    lt below, l(0.07), below
    lt left, l(0.07), left
    lt above, l(0.07), above
    and edges, right, l(1)
    bfi edges, l(1), l(1), below, edges
    bfi edges, l(1), l(2), left, edges
    bfi edges, l(1), l(3), above, edges

    // A picture of odd width ends within a texel. Lines end there too.
    ieq isLast.x, pixel.x, last.x
    movc edges.yw, isLast.xxxx, l(0), edges

    ishr quad.xy, pixel.xyxx, l(1)
    mov quad.zw, pixel.yyyy
    bfi row.xy, l(4), l(4), edges.ywyy, edges.xzxx
    store_uav_typed u1.xyzw, quad.xzzz, row.x
    iadd quad.w, quad.w, l(1)
    store_uav_typed u1.xyzw, quad.xwww, row.y

    // Only pixels beside a difference can get items.
    max strongest, toRight, toLeft
    max strongest, strongest, toBelow
    max strongest, strongest, toAbove
    max strongest.xy, strongest.xyxx, strongest.zwzz
    max strongest.x, strongest.x, strongest.y
    if_z strongest.x
        ret
    endif
    store_uav_typed u5.xyzw, quad.xyyy, l(0xFFFFFFFF)

    // Pixels where edges of both directions meet.
    bfi row.x, l(8), l(8), row.y, row.x
    mov number.x, l(0)
    loop
        and both.xy, row.x, l(5, 10, 0, 0)
        movc both.x, both.x, both.y, l(0)
        if_nz both.x
            and at.x, number.x, l(1)
            ushr at.y, number.x, l(1)
            iadd at.xy, at.xyxx, pixel.xyxx
            imm_atomic_iadd place.x, u6, l(16), l(1)
            bfi at.x, l(14), l(18), at.x, at.y
            store_structured u2.x, place.x, l(0), at.x
        endif
        ushr row.x, row.x, l(4)
        iadd number.x, number.x, l(1)
        breakc_z row.x
    endloop
    ret
)";

}  // namespace

std::string FindEdges() {
    std::string text(kEdgesBegin);
    for (const std::string_view row : {"upper", "middle", "lower"}) {
        text += "mov place.xy, pixel.xyxx\n";
        for (const std::string_view column : {".x", ".y", ".z"})
            text += ReadBrightness(Join({row, column}), "place.xyxx") + "iadd place.x, place.x, l(1)\n";
        text += "iadd pixel.y, pixel.y, l(1)\n";
    }
    return text.append("iadd pixel.y, pixel.y, l(-3)\n").append(kEdgesEnd);
}

// --- sizes of dispatches -------------------------------------------------------------------------------------------

std::string CountWork() {
    return R"(
        cs_5_0
        dcl_uav_structured u2, 4
        dcl_uav_structured u3, 4
        dcl_uav_raw u6
        dcl_input vThreadGroupID.xy
        dcl_thread_group 1, 1, 1
        mov work.yz, l(1)

        ieq isNext.x, vThreadGroupID.x, l(1)
        if_nz isNext.x
            ld_raw work.w, l(16), u6.x
            bufinfo room.x, u2
            umin work.w, work.w, room.x
            iadd work.x, work.w, l(127)
            ushr work.x, work.x, l(7)
            store_raw u6.xyzw, l(0), work
        endif

        ieq isNext.x, vThreadGroupID.y, l(1)
        if_nz isNext.x
            ld_raw work.w, l(32), u6.x
            bufinfo room.x, u3
            umin work.w, work.w, room.x
            iadd work.y, work.w, l(31)
            ushr work.y, work.y, l(5)
            mov work.x, l(1)
            store_raw u6.xyzw, l(0), work
            store_raw u6.x, l(16), l(0)
            store_raw u6.x, l(32), l(0)
            store_raw u6.x, l(48), l(0)
        endif
        ret
    )";
}

// --- lines ---------------------------------------------------------------------------------------------------------

namespace {

// A line waits as its first pixel, in the form of a corner, and as numbers of two bits: the side of the pixels that it
// runs along, and the one that it leaves them by. A number behind them is its length, or 0 if it has to be followed.
constexpr std::string_view kLinesBegin = R"(
    dcl_resource_texture2d (float,float,float,float) t0
    dcl_uav_typed_texture2d (uint,uint,uint,uint) u1
    dcl_uav_structured u2, 4
    dcl_uav_structured u3, 4
    dcl_uav_structured u4, 8
    dcl_uav_typed_texture2d (uint,uint,uint,uint) u5
    dcl_uav_raw u6
    dcl_input vThreadID.x
    dcl_input vThreadIDInGroupFlattened
    dcl_tgsm_raw g0, 4                // how many lines wait
    dcl_tgsm_structured g1, 8, 768    // a thread adds four at most
    dcl_thread_group 128, 1, 1

    mov pixel.zw, l(0)
    mov at.zw, l(0)
    resinfo_uint last.xy, l(0), t0
    iadd last.xy, last.xyxx, l(-1)
    store_raw g0.x, l(0), l(0)
    sync_g_t
    ld_raw count.x, l(12), u6.x
    ult isThere.x, vThreadID.x, count.x
    if_nz isThere.x
        ld_structured corner.x, vThreadID.x, l(0), u2.x
        ushr pixel.x, corner.x, l(18)
        and pixel.y, corner.x, l(0x3FFF)
        ushr at.x, pixel.x, l(1)
        mov at.y, pixel.y
        ld_uav_typed edges.x, at, u1.x
        and at.x, pixel.x, l(1)
        ishl at.x, at.x, l(2)
        ubfe edges.x, l(4), at.x, edges.x

        // A step: one line comes along a side of this pixel, another leaves on the opposite side of the next one, to the
        // right or below. That one may be a little weaker.
        mov isStep.x, l(0)
        mov across.x, l(0)
        loop
            ushr hasEdge.x, edges.x, across.x
            and hasEdge.x, hasEdge.x, l(1)
            if_nz hasEdge.x
                xor side.x, across.x, l(1)
                xor side.y, across.x, l(3)
                iadd next.xy, pixel.xyxx, icb[across.x + 0].xyxx
                iadd first.xy, next.xyxx, icb[side.y + 0].xyxx
                iadd second.xy, next.xyxx, icb[side.x + 0].xyxx
)";

constexpr std::string_view kLinesFollow = R"(
                add brightness.yz, brightness.yyzz, -brightness.xxxx
                lt goesOn.xy, l(0.0525), |brightness.yzyy|
                ushr hasEdge.xy, edges.x, side.xyxx
                and hasEdge.xy, hasEdge.xyxx, l(1)
                and hasEdge.xy, hasEdge.xyxx, goesOn.xyxx
                movc side.x, hasEdge.x, side.x, side.y
                or hasEdge.x, hasEdge.x, hasEdge.y
                if_nz hasEdge.x
                    mov isStep.x, l(1)
                    xor opposite.x, side.x, l(2)
                    xor opposite.y, across.x, l(2)
                    imm_atomic_iadd place.x, g0, l(0), l(2)
                    bfi line.x, l(14), l(18), pixel.x, pixel.y
                    bfi line.y, l(2), l(2), opposite.y, side.x
                    store_structured g1.xy, place.x, l(0), line.xyxx
                    iadd place.x, place.x, l(1)
                    bfi line.x, l(14), l(18), next.x, next.y
                    bfi line.y, l(2), l(2), across.x, opposite.x
                    store_structured g1.xy, place.x, l(0), line.xyxx
                endif
            endif
            iadd across.x, across.x, l(1)
            ieq isLast.x, across.x, l(2)
            breakc_nz isLast.x
        endloop

        // The end of a thin line, or a pixel alone: as if short lines ran along all of its edges.
        countbits length.x, edges.x
        iadd length.x, length.x, l(-2)
        movc length.x, isStep.x, l(0), length.x
        if_nz length.x
            mov side.x, l(0)
            loop
                ushr hasEdge.x, edges.x, side.x
                and hasEdge.x, hasEdge.x, l(1)
                if_nz hasEdge.x
                    imm_atomic_iadd place.x, g0, l(0), l(1)
                    bfi line.x, l(14), l(18), pixel.x, pixel.y
                    bfi line.y, l(2), l(2), side.x, side.x
                    bfi line.y, l(2), l(4), length.x, line.y
                    store_structured g1.xy, place.x, l(0), line.xyxx
                endif
                iadd side.x, side.x, l(1)
                ieq isLast.x, side.x, l(4)
                breakc_nz isLast.x
            endloop
        endif
    endif
    sync_g_t

    ld_raw count.x, l(0), g0.x
    mov place.x, vThreadIDInGroupFlattened.x
    loop
        uge isLast.x, place.x, count.x
        breakc_nz isLast.x
        ld_structured line.xy, place.x, l(0), g1.xyxx
        ushr pixel.x, line.x, l(18)
        and pixel.y, line.x, l(0x3FFF)
        ubfe side.xyz, l(2), l(0, 2, 4, 0), line.y
        mov length.x, side.z
        if_z side.z
            mov at.xy, pixel.xyxx
            loop
                iadd length.x, length.x, l(1)
                iadd at.xy, at.xyxx, icb[side.y + 0].xyxx
                ishr texel.x, at.x, l(1)
                mov texel.yzw, at.yyzw
                ld_uav_typed edges.x, texel, u1.x
                and texel.x, at.x, l(1)
                ishl texel.x, texel.x, l(2)
                xor side.w, side.y, l(2)
                iadd texel.xy, texel.xxxx, side.xwxx
                ubfe hasEdge.xy, l(1), texel.xyxx, edges.x
                breakc_z hasEdge.x
                if_nz hasEdge.y
                    // Another line comes from this side. If it goes on beyond, it crosses this one.
                    iadd texel.xy, at.xyxx, icb[side.x + 0].xyxx
                    and side.w, texel.x, l(1)
                    ishr texel.x, texel.x, l(1)
                    ld_uav_typed edges.x, texel, u1.x
                    ishl side.w, side.w, l(2)
                    xor texel.x, side.y, l(2)
                    iadd texel.x, texel.x, side.w
                    ubfe hasEdge.y, l(1), texel.x, edges.x
                endif
                breakc_nz hasEdge.y
                uge isLast.x, length.x, l(86)
                breakc_nz isLast.x
            endloop
        endif

        // The true line passes through the middle of the step, and reaches that of this one.
        utof reach.x, length.x
        mad reach.x, reach.x, l(0.5), l(0.22)
        mov distance.x, l(0.5)
        loop
            div cover.x, distance.x, reach.x
            mad cover.x, cover.x, l(-0.445), l(0.445)  // half a pixel at the step, less 0.11 of it
            ge isLast.x, l(0.0), cover.x
            breakc_nz isLast.x
            ld color.xyz, pixel, t0
            iadd at.xy, pixel.xyxx, icb[side.x + 0].xyxx
            ld beyond.xyz, at, t0
            add beyond.xyz, beyond.xyzx, -color.xyzx
            mad color.xyz, beyond.xyzx, cover.x, color.xyzx
)";

constexpr std::string_view kLinesEnd = R"(
            bfi item.y, l(11), l(11), bits.y, bits.x
            bfi item.y, l(10), l(22), bits.z, item.y

            imm_atomic_iadd number.x, u6, l(48), l(1)
            bufinfo room.x, u4
            ult isThere.x, number.x, room.x
            if_nz isThere.x
                ushr quad.xy, pixel.xyxx, l(1)
                mov quad.zw, l(0)
                and link.xy, pixel.xyxx, l(1)
                bfi link.x, l(1), l(1), link.y, link.x
                ishl link.x, link.x, l(30)
                ieq isLine.x, side.z, l(0)
                bfi link.x, l(1), l(26), isLine.x, link.x
                or link.x, link.x, number.x
                imm_atomic_exch item.x, u5, quad, link.x
                store_structured u4.xy, number.x, l(0), item.xyxx
                ieq isFirst.x, item.x, l(0xFFFFFFFF)
                if_nz isFirst.x
                    imm_atomic_iadd number.x, u6, l(32), l(1)
                    bfi quad.x, l(16), l(16), quad.x, quad.y
                    store_structured u3.x, number.x, l(0), quad.x
                endif
            endif
            iadd pixel.xy, pixel.xyxx, icb[side.y + 0].xyxx
            add distance.x, distance.x, l(1.0)
        endloop
        iadd place.x, place.x, l(128)
    endloop
    ret
)";

}  // namespace

std::string BlendLines(ColorRange range) {
    return Join({"cs_5_0", kSides, kLinesBegin, ReadBrightness("brightness.x", "next.xyxx"),
                 ReadBrightness("brightness.y", "first.xyxx"), ReadBrightness("brightness.z", "second.xyxx"),
                 kLinesFollow, range == ColorRange::Float ? kPackFloat : kPackUpToTwo, kLinesEnd});
}

// --- blended pixels ------------------------------------------------------------------------------------------------

namespace {

constexpr std::string_view kColorsBegin = R"(
    dcl_uav_structured u3, 4
    dcl_uav_structured u4, 8
    dcl_uav_typed_texture2d (uint,uint,uint,uint) u5
    dcl_uav_raw u6
    dcl_input vThreadID.xy
    dcl_thread_group 4, 32, 1  // the pixels of 32 quads

    ld_raw count.x, l(12), u6.x
    uge isBehind.x, vThreadID.y, count.x
    if_nz isBehind.x
        ret
    endif
    ld_structured quad.x, vThreadID.y, l(0), u3.x
    and quad.y, quad.x, l(0xFFFF)
    ushr quad.x, quad.x, l(16)
    mov quad.zw, l(0)
    ld_uav_typed link.x, quad, u5.x

    mov sum, l(0.0)  // of colours, and of their weights
    mov length.x, l(0)
    loop
        ieq isLast.x, link.x, l(0xFFFFFFFF)
        breakc_nz isLast.x
        and number.x, link.x, l(0x3FFFFFF)
        ld_structured item.xy, number.x, l(0), u4.xyxx
        ushr number.y, link.x, l(30)
        ieq isMine.x, number.y, vThreadID.x
        if_nz isMine.x
            and isLine.x, link.x, l(0x4000000)
            movc weight.x, isLine.x, l(1.8), l(0.8)
            ubfe bits.xyz, l(11, 11, 10, 0), l(0, 11, 22, 0), item.y
)";

constexpr std::string_view kColorsMiddle = R"(
            mad sum.xyz, color.xyzx, weight.x, sum.xyzx
            add sum.w, sum.w, weight.x
        endif
        mov link.x, item.x
        iadd length.x, length.x, l(1)
        uge isLast.x, length.x, l(32)
        breakc_nz isLast.x
    endloop
    eq isBehind.x, sum.w, l(0.0)
    if_nz isBehind.x
        ret
    endif

    div color.xyz, sum.xyzx, sum.w
    and pixel.x, vThreadID.x, l(1)
    ushr pixel.y, vThreadID.x, l(1)
    imad pixel.xy, quad.xyxx, l(2), pixel.xyxx
    mov pixel.zw, l(0)
)";

constexpr std::string_view kKeepAlpha = R"(
    ld_uav_typed color.w, pixel, u0.w
    store_uav_typed u0.xyzw, pixel, color
    ret
)";

constexpr std::string_view kStorePacked = R"(
    mov_sat color.xyz, color.xyzx
    mad color.xyz, color.xyzx, l(1023.0), l(0.5)
    ftou bits.xyz, color.xyzx
    ld_uav_typed word.x, pixel, u0.x
    bfi word.x, l(10), l(0), bits.x, word.x
    bfi word.x, l(10), l(10), bits.y, word.x
    bfi word.x, l(10), l(20), bits.z, word.x
    store_uav_typed u0.xyzw, pixel, word.x
    ret
)";

}  // namespace

std::string StoreColors(ColorStore store) {
    const bool isPacked = store == ColorStore::Packed;
    return Join({"cs_5_0\ndcl_uav_typed_texture2d ", isPacked ? "(uint,uint,uint,uint)" : "(float,float,float,float)",
                 " u0\n", kColorsBegin, store == ColorStore::Float ? kUnpackFloat : kUnpackUpToTwo, kColorsMiddle,
                 store == ColorStore::Srgb ? kEncodeSrgb : "", isPacked ? kStorePacked : kKeepAlpha});
}

}  // namespace postfx
