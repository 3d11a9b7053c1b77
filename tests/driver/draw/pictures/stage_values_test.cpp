// What shaders tell the rasterizer beside places and colours, and what it tells them.
#include "tests/colors.h"
#include "tests/driver/draw/pictures/drawing_test.h"

#include <bit>
#include <map>
#include <numeric>

namespace {

// Draws tiny pictures whose pixels show what a shader stage was told or what it decided, and
// compares them with rows of characters. Draw clears the target to red, draws six vertices that
// the test has set before, and has Rows turn the result into text, so a dot is a pixel left alone.
// SamplesOf serves the tests about multisampling: it draws into a single pixel and then spreads
// its samples over a row of pixels to read them.
class StageValues : public DrawingTest {
protected:
    static constexpr UINT kSide = 8;

    // White pixels as #, red ones as dots.
    static std::string Rows(const Pixels& picture) {
        std::string rows;
        for (const uint32_t pixel : picture) {
            rows += pixel == 0xFFFFFFFF ? '#' : pixel == kRedTexel ? '.' : '?';
            // Eight characters and a space make 9, so a space follows each full row, the last one
            // included. The expected texts end in a space for that reason.
            if (rows.size() % (kSide + 1) == kSide) rows += ' ';
        }
        return rows;
    }

    std::string Draw(Drawing& drawing, std::string_view vertexShader, std::string_view pixelShader) {
        device.ClearRenderTargetView(drawing.view, kRed.data());
        drawing.SetShaders(vertexShader, pixelShader);
        device.Draw(6, 0);
        return Rows(drawing.Picture());
    }

    // Red, as this leaves it in the samples of a pixel that was black.
    std::vector<float> SamplesOf(UINT samples, const std::string& pixelShader) {
        const auto texture = device.Create(
            host::Texture{.format = DXGI_FORMAT_R32_FLOAT, .bind = kTarget | kSampled, .samples = samples});
        const auto target = device.Create(host::RenderTargetView{texture});
        const auto view = device.Create(host::ShaderResourceView{texture});
        Drawing drawing(device, samples, 1, {.format = DXGI_FORMAT_R32_FLOAT, .bind = kTarget});
        drawing.SetRectangle(-1, 1, 1, -1);
        constexpr std::array<float, 4> kBlack{};
        device.ClearRenderTargetView(target, kBlack.data());
        // Puts the multisampled pixel in the place of the drawing's own target for the first draw.
        // The rectangle serves both draws.
        device.SetRenderTargets(&target, 1, 7, {}, nullptr, nullptr, 0, 0, 0, 0);
        drawing.SetShaders(kPassPosition, "ps_5_0\n dcl_output o0.xyzw\n " + pixelShader + "\n ret");
        device.Draw(6, 0);

        // The texture must cease to be the target before it is bound for reading, as it cannot be
        // both at once.
        drawing.SetTarget({});
        device.PsSetShaderResources(0, 1, &view);
        // Pixel n shows sample n: the position 2.5 is cut to 2 and picks sample 2.
        drawing.SetShaders(kPassPosition, R"(
            ps_5_0
            dcl_resource_texture2dms (float,float,float,float) t0
            dcl_input_ps_siv linear noperspective v0.x, position
            dcl_output o0.xyzw
            dcl_temps 1
            ftou r0.x, v0.x
            ldms o0, l(0, 0, 0, 0), t0, r0.x
            ret)");
        device.Draw(6, 0);
        std::vector<float> reds;
        for (const uint32_t red : drawing.Picture()) reds.push_back(std::bit_cast<float>(red));
        return reds;
    }

    void SetRasterizerState(const D3DWDDM2_0DDI_RASTERIZER_DESC& state) {
        device.SetRasterizerState(device.Create(state));
    }
};
ON_EVERY_ADAPTER(StageValues);

// Each triangle goes to a slice, a viewport and a scissor of its own.
TEST_P(StageValues, ChooseSliceAndViewport) {
    constexpr UINT kSlices = 3;
    Drawing drawing(device, kSide, 2, {.bind = kTarget, .slices = kSlices});
    const auto copy = device.Create(host::Texture{.width = kSide, .height = 2, .usage = kStaging, .slices = kSlices});
    // Viewport 1 spans columns 2 to 5 and its scissor leaves only the lower row; viewport 2 is
    // full, but its scissor leaves columns 5 and 6 of the upper row. This gives the patterns
    // expected below.
    constexpr D3D10_DDI_VIEWPORT kViewports[] = {{0, 0, 8, 2, 0, 1}, {2, 0, 4, 2, 0, 1}, {0, 0, 8, 2, 0, 1}};
    constexpr D3D10_DDI_RECT kScissors[] = {{0, 0, 8, 2}, {0, 1, 8, 2}, {5, 0, 7, 1}};
    device.SetViewports(kSlices, 13, kViewports);
    device.SetScissorRects(kSlices, 13, kScissors);
    D3DWDDM2_0DDI_RASTERIZER_DESC scissor = host::kDefaultRasterizer;
    scissor.ScissorEnable = TRUE;
    SetRasterizerState(scissor);
    drawing.SetShaders(kPassPosition, kWhitePixels);
    drawing.SetVertices({{-1, 1}, {3, 1}, {-1, -3}, {-1, 1}, {3, 1}, {-1, -3}, {-1, 1}, {3, 1}, {-1, -3}});
    std::string shader = R"(
        gs_5_0
        dcl_input_siv v[3][0].xyzw, position
        dcl_input vPrim
        dcl_inputprimitive triangle
        dcl_stream m0
        dcl_outputtopology trianglestrip
        dcl_output_siv o0.xyzw, position
        dcl_output_siv o1.x, rendertarget_array_index
        dcl_output_siv o2.x, viewport_array_index
        dcl_maxout 3)";
    // The outputs are undefined after an emit, so slice and viewport are written again for each
    // vertex. vPrim is 0, 1 and 2 for the three equal triangles.
    for (const char vertex : {'0', '1', '2'})
        shader += std::string("\n mov o0, v[") + vertex + "][0]\n mov o1.x, vPrim\n mov o2.x, vPrim\n emit_stream m0";
    const auto choosing = device.Create(ShaderFromText(shader + "\n ret"));
    // Without a geometry shader all three triangles go to slice 0 and viewport 0.
    for (const auto& [geometry, expected] :
         {std::pair{choosing, "######## ######## ........ ..####.. .....##. ........ "},
          std::pair{D3D10DDI_HSHADER{}, "######## ######## ........ ........ ........ ........ "}}) {
        device.GsSetShader(geometry);
        device.ClearRenderTargetView(drawing.view, kRed.data());
        device.Draw(9, 0);
        device.ResourceCopy(copy, drawing.target);
        device.Finish();
        std::string slices;
        for (UINT slice = 0; slice < kSlices; ++slice) slices += Rows(device.Contents(copy, 0, slice));
        EXPECT_EQ(slices, expected);
    }
}

TEST_P(StageValues, CutByDistances) {
    Drawing drawing(device, kSide, 1);
    drawing.SetRectangle(-1, 1, 1, -1);
    const auto draw = [&](const std::string& kind, const std::string& distance) {
        return Draw(drawing,
                    "vs_5_0\n dcl_input v0.xyzw\n dcl_output_siv o0.xyzw, position\n dcl_output_siv o1.xy, " + kind +
                        "\n mov o0, v0\n mov o1.y, l(1.0)\n add o1.x, v0.x, l(" + distance + ")\n ret",
                    kWhitePixels);
    };
    // The distance is x + 0.25. It is -0.125 at the centre of pixel 2 and 0.125 at that of pixel
    // 3, so three pixels are cut off.
    EXPECT_EQ(draw("clip_distance", "0.25"), "...##### ");
    // Culling drops a triangle only if the distance is negative at all its corners. Both triangles
    // have a corner at x = 1, so they stay whole.
    EXPECT_EQ(draw("cull_distance", "0.25"), "######## ");
    EXPECT_EQ(draw("clip_distance", "-5.0"), "........ ");
    EXPECT_EQ(draw("cull_distance", "-5.0"), "........ ");
}

TEST_P(StageValues, DecideOnPixels) {
    Drawing drawing(device, kSide, 1);
    const auto depth = device.Create(host::DepthStencilView{
        device.Create(host::Texture{.width = kSide, .height = 1, .format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth})});
    drawing.SetTarget(depth);
    drawing.SetRectangle(-1, 1, 1, -1, 0.9f);
    const auto draw = [&](const std::string& body, float farthest = 1) {
        device.ClearDepthStencilView(depth, D3D10_DDI_CLEAR_DEPTH, farthest, 0);
        return Draw(drawing, kPassPosition, "ps_5_0\n dcl_output o0.xyzw\n dcl_temps 1\n " + body + "\n ret");
    };
    const std::string place = "dcl_input_ps_siv linear noperspective v0.xyzw, position\n ";
    EXPECT_EQ(draw("mov o0, l(1.0)", 0.5f), "........ ");
    // The shader's depth replaces the rectangle's 0.9: pixel 3 gets 3.5 / 8 = 0.4375 and is in
    // front of 0.5, pixel 4 gets 0.5625 and is not.
    EXPECT_EQ(draw(place + "dcl_output oDepth\n mul oDepth.x, v0.x, l(0.125)\n mov o0, l(1.0)", 0.5f), "####.... ");
    EXPECT_EQ(draw(place + R"(
        ftou r0.x, v0.x
        and r0.x, r0.x, l(1)
        discard_nz r0.x
        mov o0, l(1.0))"),
              "#.#.#.#. ");
    EXPECT_EQ(draw(place + R"(
        dcl_output oMask
        ftou r0.x, v0.x
        ushr r0.x, r0.x, l(1)
        and oMask, r0.x, l(1)
        mov o0, l(1.0))"),
              "..##..## ");
    // The value is all ones for a front face, so the and leaves the bits of 1.0.
    EXPECT_EQ(draw("dcl_input_ps_sgv constant v0.x, is_front_face\n and o0, v0.x, l(1.0)"), "######## ");
    EXPECT_EQ(draw(R"(
        dcl_input_ps_sgv constant v0.x, primitive_id
        ult r0.x, v0.x, l(2)
        and o0, r0.x, l(1.0))"),
              "######## ");
}

// A shader that asks for the sample, or where it lies, runs for each.
TEST_P(StageValues, NameTheSample) {
    // How far right each sample lies in the pixel, in sixteenths: the first of two samples is at
    // 0.75, which is 12.
    const std::map<UINT, std::vector<float>> kPlaces = {
        {2, {12, 4}}, {4, {6, 14, 2, 10}}, {8, {9, 7, 13, 5, 3, 1, 11, 15}}};
    for (const auto& [samples, places] : kPlaces) {
        std::vector<float> numbers(samples);
        std::iota(numbers.begin(), numbers.end(), 0.0f);
        EXPECT_EQ(SamplesOf(samples, "dcl_input_ps_sgv constant v0.x, sampleIndex\n utof o0, v0.xxxx"), numbers);
        EXPECT_EQ(SamplesOf(samples, R"(
            dcl_input_ps_siv linear noperspective sample v0.x, position
            mul o0, v0.xxxx, l(16.0))"),
                  places);
    }
}

TEST_P(StageValues, CoverByAlphaUnlessTheyCoverThemselves) {
    D3D11_1_DDI_BLEND_DESC coverage = host::kDefaultBlend;
    coverage.AlphaToCoverageEnable = TRUE;
    constexpr std::array<float, 4> kNothing{};
    device.SetBlendState(device.Create(coverage), kNothing.data(), ~0u);
    EXPECT_EQ(SamplesOf(4, "mov o0, l(1.0, 1.0, 1.0, 0.5)"), (std::vector<float>{1, 1, 0, 0}));
    // 13 is 1101 in binary and covers samples 0, 2 and 3. The alpha of 0.5, which halved the
    // coverage above, no longer counts.
    EXPECT_EQ(SamplesOf(4, "dcl_output oMask\n mov oMask, l(13)\n mov o0, l(1.0, 1.0, 1.0, 0.5)"),
              (std::vector<float>{1, 0, 1, 1}));
}

TEST_P(StageValues, WireFrames) {
    Drawing drawing(device, kSide, kSide);
    D3DWDDM2_0DDI_RASTERIZER_DESC frames = host::kDefaultRasterizer;
    frames.FillMode = D3D10_DDI_FILL_WIREFRAME;
    SetRasterizerState(frames);
    // The centre of the outermost pixels, 0.875 from the middle, so the lines run through pixel
    // centres.
    constexpr float kEdge = 1 - 1.0f / kSide;
    // Draw takes six vertices; the last three coincide and leave nothing.
    drawing.SetVertices({{-kEdge, kEdge}, {kEdge, kEdge}, {-kEdge, -kEdge}, {}, {}, {}});
    EXPECT_EQ(Draw(drawing, kPassPosition, kWhitePixels),
              "######## #.....#. #....#.. #...#... #..#.... #.#..... ##...... #....... ");
}

}  // namespace
