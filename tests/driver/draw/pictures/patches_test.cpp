// Tessellated patches, whatever their domain, their partitioning and the factors of each.
#include "tests/driver/draw/pictures/drawing_test.h"

#include <algorithm>
#include <array>
#include <limits>

namespace {

// Draws four quad or triangle patches, one in each quarter of the target, and checks which pixels
// they cover and how often. PatchDomain describes what differs between the domains; HullShader and
// SetShaders turn it into shaders that leave the corners alone and take the tessellation factors
// from constants. A random round varies partitioning, winding, culling and factors, none of which
// may change the covered area unless the patch is culled or left out. A second test looks at how a
// quad is cut into two triangles.
constexpr UINT kSide = 32, kPatches = 4;

struct PatchDomain {
    const char* name;
    UINT points;
    // Their order is also that of the floats in the constants, and RandomFactors relies on the
    // first ones being edges to spoil one.
    std::vector<const char*> factors;  // edges first
    size_t edges;
    std::string_view placing;
};

// The points of a quad are upper left, upper right, lower left and lower right: the shader goes
// along x by U in both rows, then between the rows by V. That of a triangle weighs its three
// points by the domain's coordinates.
const std::array<PatchDomain, 2> kDomains = {{
    {"quad",
     4,
     {"finalQuadUeq0EdgeTessFactor", "finalQuadVeq0EdgeTessFactor", "finalQuadUeq1EdgeTessFactor",
      "finalQuadVeq1EdgeTessFactor", "finalQuadUInsideTessFactor", "finalQuadVInsideTessFactor"},
     4,
     R"(
        dcl_input vDomain.xy
        dcl_input vicp[4][0].xyzw
        dcl_output_siv o0.xyzw, position
        dcl_temps 3
        add r0, -vicp[0][0], vicp[1][0]
        mad r0, vDomain.xxxx, r0, vicp[0][0]
        add r1, -vicp[2][0], vicp[3][0]
        mad r1, vDomain.xxxx, r1, vicp[2][0]
        add r2, -r0, r1
        mad o0, vDomain.yyyy, r2, r0
        ret)"},
    {"tri",
     3,
     {"finalTriUeq0EdgeTessFactor", "finalTriVeq0EdgeTessFactor", "finalTriWeq0EdgeTessFactor",
      "finalTriInsideTessFactor"},
     3,
     R"(
        dcl_input vDomain.xyz
        dcl_input vicp[3][0].xyzw
        dcl_output_siv o0.xyzw, position
        dcl_temps 1
        mul r0, vDomain.xxxx, vicp[0][0]
        mad r0, vDomain.yyyy, vicp[1][0], r0
        mad o0, vDomain.zzzz, vicp[2][0], r0
        ret)"},
}};

// Two rows of constants for each patch hold its factors.
host::Shader HullShader(const PatchDomain& domain, const char* partitioning, const char* winding) {
    const std::string points = std::to_string(domain.points);
    std::string text = "hs_5_0\n hs_decls\n dcl_input_control_point_count " + points +
                       "\n dcl_output_control_point_count " + points + "\n dcl_tessellator_domain domain_" +
                       domain.name + "\n dcl_tessellator_partitioning partitioning_" + partitioning +
                       "\n dcl_tessellator_output_primitive output_triangle_" + winding +
                       "\n dcl_constantbuffer cb2[8], dynamicIndexed";
    // One fork phase for each factor. Factor i of patch p is in row 2 * p + i / 4: factor 5 of
    // patch 3 comes from cb2[7].y, in the last of the eight rows.
    for (size_t i = 0; i < domain.factors.size(); ++i) {
        const std::string output = "o" + std::to_string(i) + ".x, ";
        text += "\n hs_fork_phase\n dcl_input vPrim\n dcl_temps 1\n dcl_output_siv " + output + domain.factors[i] +
                "\n ishl r0.x, vPrim, l(1)\n mov " + output + "cb2[r0.x + " + std::to_string(i / 4) + "]." +
                "xyzw"[i % 4] + "\n ret";
    }
    host::Shader hull = ShaderFromText(text);
    hull.outputs = ShaderFromText(kPassPosition).outputs;  // control points are passed on
    return hull;
}

class Patches : public DrawingTest {
protected:
    void SetShaders(const PatchDomain& domain, const char* partitioning, const char* winding) {
        device.HsSetShader(device.Create(HullShader(domain, partitioning, winding)));
        device.DsSetShader(device.Create(
            ShaderFromText("ds_5_0\n dcl_input_control_point_count " + std::to_string(domain.points) +
                           "\n dcl_tessellator_domain domain_" + domain.name + std::string(domain.placing))));
        // The topologies for patches follow each other by number of points, so 3 points are two
        // after the first.
        device.IaSetTopology(
            D3D10_DDI_PRIMITIVE_TOPOLOGY(D3D11_DDI_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST + domain.points - 1));
    }

    // One that is not positive, or no number, at any edge leaves the patch out.
    std::array<float, 8> RandomFactors(const PatchDomain& domain, bool isShown) {
        constexpr float kNothing[] = {0, -1, std::numeric_limits<float>::quiet_NaN()};
        // Eight floats fill the two rows of a patch; a quad reads six of them and a triangle four.
        std::array<float, 8> factors{};
        // From 0.5 to 64.5 or to 6.5, half of the time each, so that small factors are frequent
        // and the upper limit of 64 is passed now and then.
        std::ranges::generate(factors, [&] { return 0.5f + Fraction(1024) * (UpTo(2) ? 64.0f : 6.0f); });
        // Has to be an edge, as a factor for the inside doesn't take the patch away.
        if (!isShown) factors[UpTo(domain.edges)] = OneOf(kNothing);
        return factors;
    }
};
ON_EVERY_ADAPTER(Patches);

// Colours add up, so that all that is drawn twice, or not at all, shows. Each patch has a quarter of the target; those
// of triangles leave its lower right half free.
TEST_P(Patches, CoverTheirPlaceOnce) {
    constexpr int kRounds = 20;
    constexpr const char* kPartitionings[] = {"integer", "pow2", "fractional_odd", "fractional_even"};
    constexpr std::array<float, 4> kBlack{};
    Drawing drawing(device, kSide, kSide);
    D3D11_1_DDI_BLEND_DESC adding = host::kDefaultBlend;
    adding.RenderTarget[0].BlendEnable = TRUE;
    // What is already in the target stays and the new colour is added to it.
    adding.RenderTarget[0].DestBlend = adding.RenderTarget[0].DestBlendAlpha = D3D10_DDI_BLEND_ONE;
    device.SetBlendState(device.Create(adding), kBlack.data(), ~0u);
    // About 1 / 255, which adds 1 to each byte of a texel: drawn once gives 0x01010101, drawn
    // twice would give 0x02020202.
    drawing.SetShaders(kPassPosition, "ps_5_0\n dcl_output o0.xyzw\n mov o0, l(0.00392157)\n ret");
    std::vector<Vertex> corners;
    for (int round = 0; round < kRounds; ++round) {
        const PatchDomain& domain = kDomains[UpTo(kDomains.size())];
        const char* const partitioning = OneOf(kPartitionings);
        const bool isClockwise = UpTo(2), isCulled = UpTo(4) == 0;
        SCOPED_TRACE(testing::Message() << "round " << round << ", " << domain.name << ", " << partitioning);
        SetShaders(domain, partitioning, isClockwise ? "cw" : "ccw");
        D3DWDDM2_0DDI_RASTERIZER_DESC oneSide = host::kDefaultRasterizer;
        // Clockwise triangles are front faces here. To be seen, clockwise ones need the back
        // culled and the others the front; isCulled turns this round, so that nothing may appear.
        oneSide.CullMode = isClockwise != isCulled ? D3D10_DDI_CULL_BACK : D3D10_DDI_CULL_FRONT;
        device.SetRasterizerState(device.Create(oneSide));

        std::array<bool, kPatches> isShown{};
        std::vector<std::array<float, 8>> factors;
        corners.clear();
        for (UINT patch = 0; patch < kPatches; ++patch) {
            isShown[patch] = UpTo(4) != 0;
            factors.push_back(RandomFactors(domain, isShown[patch]));
            const UINT column = patch % 2, row = patch / 2;
            const auto left = static_cast<float>(column) - 1, top = 1 - static_cast<float>(row);
            // Patch 3 has column 1 and row 1, so it goes from (0, 0) to (1, -1). A triangle takes
            // the first three places, which leaves out the lower right one.
            const Vertex places[] = {{left, top}, {left + 1, top}, {left, top - 1}, {left + 1, top - 1}};
            corners.insert(corners.end(), places, places + domain.points);
        }
        // Four patches of eight floats are exactly the eight rows that the hull shader declares.
        const auto constants = CreateBuffer(device, factors, kConstants);
        device.HsSetConstantBuffers(2, 1, &constants, nullptr, nullptr);
        drawing.SetVertices(corners);
        // Needed in each round, since blending would add to the picture of the last one.
        device.ClearRenderTargetView(drawing.view, kBlack.data());
        device.Draw(kPatches * domain.points, 0);

        const Pixels picture = drawing.Picture();
        for (UINT i = 0; i < picture.size(); ++i) {
            // The sum of a pixel's distances from the left and upper sides of its quarter,
            // measured at its centre. Pixel (20, 3) has 4 + 3 + 1 = 8, below 16, and so lies
            // inside the triangle of patch 1.
            const UINT x = i % kSide, y = i / kSide, half = kSide / 2, diagonal = x % half + y % half + 1;
            // These centres lie exactly on the slanted side, where coverage hangs on rounding.
            if (domain.points == 3 && diagonal == half) continue;  // its edge
            const bool isInside = domain.points == 4 || diagonal < half;
            const bool isDrawn = isInside && !isCulled && isShown[y / half * 2 + x / half];
            ASSERT_EQ(picture[i], isDrawn ? 0x01010101 : 0) << x << ", " << y;
        }
    }
}

// Of a quad whose last corner lies within the triangle of the others, that triangle alone is seen.
TEST_P(Patches, AreCutBetweenTheirMiddleCorners) {
    Drawing drawing(device, kSide, kSide);
    drawing.SetShaders(kPassPosition, kWhitePixels);
    SetShaders(kDomains[0], "integer", "cw");
    // Factors of 1 leave the quad undivided, as two triangles. The two unnamed floats are 0 and
    // belong to no factor.
    constexpr std::array<float, 8> kWhole = {1, 1, 1, 1, 1, 1};
    const auto constants = CreateBuffer(device, std::vector{kWhole}, kConstants);
    device.HsSetConstantBuffers(2, 1, &constants, nullptr, nullptr);
    // The last corner lies inside the triangle of the first three. Cut between corners 1 and 2,
    // the other triangle falls within that one and adds nothing; cut between 0 and 3, a gap would
    // remain around corner 3 towards the long side.
    drawing.SetVertices({{-1, 1}, {1, 1}, {-1, -1}, {-0.5f, 0.5f}});
    device.Draw(4, 0);
    const Pixels picture = drawing.Picture();
    for (UINT i = 0; i < picture.size(); ++i) {
        // The long side runs from the upper right to the lower left of the target, where x + y + 1
        // is 32 at the centres of pixels.
        const UINT diagonal = i % kSide + i / kSide + 1;
        if (diagonal == kSide) continue;  // its edge
        ASSERT_EQ(picture[i] != 0, diagonal < kSide) << i % kSide << ", " << i / kSide;
    }
}

}  // namespace
