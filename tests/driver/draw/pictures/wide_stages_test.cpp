// Stages that hand on as much as they may, beside others that hand on little: there is room for all of it.
#include "tests/driver/draw/pictures/drawing_test.h"

#include <algorithm>
#include <array>
#include <bit>

namespace {

// Strings random shader stages together as text and checks that a value survives the whole chain.
// Each stage reads the last register of the one before, adds its own last register number and
// returns its width, which the next stage needs to find that register. The vertex shader comes
// first because it starts `sum_` anew; tessellation and geometry, if chosen, add to it in that
// order. The pixel shader puts out what arrives, and the whole target must show `sum_`.
std::string N(UINT number) {
    return std::to_string(number);
}

// Registers `first` to `end` get a value plus their own number.
std::string Outputs(UINT first, UINT end) {
    std::string text;
    for (UINT r = first; r < end; ++r) text += "\n dcl_output o" + N(r) + ".xyzw";
    return text;
}
std::string Write(UINT first, UINT end, const std::string& value) {
    std::string text;
    // The number goes into x alone, so the sum is followed in x and the other components pass
    // unchanged.
    for (UINT r = first; r < end; ++r) text += "\n add o" + N(r) + ", " + value + ", l(" + N(r) + ".0, 0, 0, 0)";
    return text;
}

class WideStages : public DrawingTest {
protected:
    // A nonzero UpTo(2) gives `most` outright, so the full width comes up far more often than the
    // widths below it.
    UINT AnyWidth(UINT least, UINT most) { return UpTo(2) ? most : least + UpTo(most - least + 1); }

    // Each of these reads the last register of the stage before, which has `width` of them, and returns its own width.
    // What arrives in the last register grows by `sum_`.
    UINT SetVertexShader() {
        // At least 2, because o0 is the position and the next stage must find a counted value in
        // the last register.
        const UINT own = AnyWidth(2, 32);
        device.VsSetShader(device.Create(ShaderFromText(
            "vs_5_0\n dcl_input v0.xyzw\n dcl_temps 1\n dcl_output_siv o0.xyzw, position" + Outputs(1, own) +
            "\n mov o0, v0\n mov r0, l(0, 0, 0, 0)" + Write(1, own, "r0") + "\n ret")));
        sum_ = own - 1;
        return own;
    }

    // `points_` become what a patch consists of.
    UINT SetTessellation(UINT width) {
        // A register has four components, which leaves 992 registers for all points put out
        // together: 32 points may have 31 each, 31 points the full 32.
        constexpr UINT kMostOfPatch = 3968 / 4;
        const std::string domain = "\n dcl_tessellator_domain domain_tri";
        points_ = AnyWidth(1, 32);
        const UINT made = AnyWidth(1, 32), each = AnyWidth(1, std::min(32u, kMostOfPatch / made));
        // The fork phase below starts at register 4, so 5 is the least that leaves it one to
        // write.
        const UINT constants = AnyWidth(5, 32), own = AnyWidth(2, 32);
        const std::string last = "v[" + N(points_ - 1) + "][" + N(width - 1) + "].xxxx";
        // Each point put out reads the same last point of the input, so all of them carry equal
        // values.
        std::string hull = "hs_5_0\n hs_decls\n dcl_input_control_point_count " + N(points_) +
                           "\n dcl_output_control_point_count " + N(made) + domain +
                           "\n dcl_tessellator_partitioning partitioning_integer"
                           "\n dcl_tessellator_output_primitive output_triangle_cw\n hs_control_point_phase"
                           "\n dcl_input v[" +
                           N(points_) + "][" + N(width - 1) + "].xyzw" + Outputs(0, each) + Write(0, each, last) +
                           "\n ret";
        hull += kWholeTriangle;
        hull += "\n hs_fork_phase\n dcl_temps 1" + Outputs(4, constants) + "\n mov r0, l(0, 0, 0, 0)" +
                Write(4, constants, "r0") + "\n ret";
        device.HsSetShader(device.Create(ShaderFromText(hull)));

        const std::string point = "vicp[" + N(made - 1) + "][" + N(each - 1) + "]", constant = "vpc" + N(constants - 1);
        // The position comes from the place in the domain alone: the corners land on (-1, 1), (3,
        // 1) and (-1, -3), one triangle over the whole target.
        device.DsSetShader(device.Create(ShaderFromText(
            "ds_5_0\n dcl_input_control_point_count " + N(made) + domain + "\n dcl_input vDomain.xyz\n dcl_input " +
            point + ".xyzw\n dcl_input " + constant + ".xyzw\n dcl_temps 1\n dcl_output_siv o0.xyzw, position" +
            Outputs(1, own) + "\n mad o0.x, vDomain.y, l(4.0), l(-1.0)\n mad o0.y, vDomain.z, l(-4.0), l(1.0)" +
            "\n mov o0.zw, l(0, 0, 0, 1.0)\n add r0, " + point + ", " + constant + Write(1, own, "r0") + "\n ret")));
        // With 4 arriving, `each` 3, `constants` 6 and `own` 2, the last register holds (4 + 2) +
        // 5 + 1 = 12.
        sum_ += each - 1 + constants - 1 + own - 1;
        return own;
    }

    UINT SetGeometryShader(UINT width) {
        // Vertices times registers must stay within 256. Even 32 registers leave 8 vertices, more
        // than the three emitted.
        constexpr UINT kMostOfAll = 1024 / 4;
        const UINT own = AnyWidth(2, 32);
        const std::string last = "[" + N(width - 1) + "]";
        std::string text = "gs_5_0\n dcl_input_siv v[3][0].xyzw, position\n dcl_input v[3]" + last +
                           ".xyzw\n dcl_inputprimitive triangle\n dcl_stream m0\n dcl_outputtopology trianglestrip" +
                           "\n dcl_output_siv o0.xyzw, position" + Outputs(1, own) + "\n dcl_maxout " +
                           N(kMostOfAll / own);
        for (UINT i = 0; i < 3; ++i)
            text += "\n mov o0, v[" + N(i) + "][0]" + Write(1, own, "v[0]" + last) + "\n emit_stream m0";
        device.GsSetShader(device.Create(ShaderFromText(text + "\n ret")));
        sum_ += own - 1;
        return own;
    }

    UINT sum_ = 0, points_ = 3;
};
ON_EVERY_ADAPTER(WideStages);

TEST_P(WideStages, HaveRoom) {
    Drawing drawing(device, 4, 4, {.format = DXGI_FORMAT_R32_FLOAT, .bind = kTarget});
    // A patch may take up to 32 points. The first three make the triangle for rounds without
    // tessellation; the domain shader reads no position.
    std::vector<Vertex> vertices(32);
    std::ranges::copy(std::array<Vertex, 3>{{{-1, 1}, {3, 1}, {-1, -3}}}, vertices.begin());
    drawing.SetVertices(vertices);
    for (int round = 0; round < 25; ++round) {
        UINT width = SetVertexShader();
        // Stages stay bound from the round before, so they are taken off before new ones are
        // chosen.
        points_ = 3;
        device.HsSetShader({});
        device.DsSetShader({});
        device.GsSetShader({});
        const bool isTessellated = UpTo(3), hasGeometry = UpTo(2);
        if (isTessellated) width = SetTessellation(width);
        if (hasGeometry) width = SetGeometryShader(width);
        const std::string last = "v" + N(width - 1);
        // Constant interpolation hands the value on unrounded, which the exact comparison below
        // needs.
        device.PsSetShader(device.Create(ShaderFromText("ps_5_0\n dcl_input_ps constant " + last +
                                                        ".xyzw\n dcl_output o0.xyzw\n mov o0, " + last + "\n ret")));
        // The patch topologies are numbered in a row, so `points_` - 1 steps from one point to the
        // right one.
        device.IaSetTopology(isTessellated ? D3D10_DDI_PRIMITIVE_TOPOLOGY(
                                                 D3D11_DDI_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST + points_ - 1)
                                           : D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
        device.Draw(points_, 0);
        ASSERT_THAT(drawing.Picture(), testing::Each(std::bit_cast<uint32_t>(static_cast<float>(sum_))))
            << "round " << round << (isTessellated ? ", tessellated" : "") << (hasGeometry ? ", with geometry" : "");
    }
}

}  // namespace
