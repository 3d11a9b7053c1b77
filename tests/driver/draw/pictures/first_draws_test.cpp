// The first draw of a device with little bound: what is missing is nothing, and harms nobody.
#include "tests/colors.h"
#include "tests/driver/draw/pictures/drawing_test.h"

#include <functional>

namespace {

// Draws one triangle over a small red target, with one thing at a time left unbound or bound
// oddly, and compares the texels with one expected value. Each case of the table gets an adapter
// and a device of its own, so that no state of an earlier case fills a gap; that is why the suite
// doesn't take the device of DrawingTest. The common state is set first, then the case changes it,
// then the draw follows.
class FirstDraws : public testing::TestWithParam<DrawingAdapter> {};
ON_EVERY_ADAPTER(FirstDraws);

// A triangle that covers everything, of numbers alone.
constexpr std::string_view kEverywhere = R"(
    vs_5_0
    dcl_input_sgv v0.x, vertex_id
    dcl_output_siv o0.xyzw, position
    and r0.x, v0.x, l(1)
    ushr r0.y, v0.x, l(1)
    utof r0.xy, r0.xyxx
    mad o0.xy, r0.xyxx, l(4.0, -4.0, 0.0, 0.0), l(-1.0, 1.0, 0.0, 0.0)
    mov o0.zw, l(0, 0, 0, 1.0)
    ret
)";
constexpr std::string_view kSecondOutput = "ps_5_0\n dcl_output o1.xyzw\n mov o1, l(1.0)\n ret";
constexpr std::string_view kReadUnbound = R"(
    ps_5_0
    dcl_constantbuffer cb3[2], immediateIndexed
    dcl_sampler s2, mode_default
    dcl_resource_texture2d (float,float,float,float) t5
    dcl_resource_raw t6
    dcl_output o0.xyzw
    sample_l r0, l(0.5, 0.5, 0.0, 0.0), t5, s2, l(0.0)
    ld_raw r1.x, l(0), t6.x
    add r0, r0, r1.xxxx
    add o0, r0, cb3[1]
    ret
)";
constexpr std::string_view kWriteUnbound = R"(
    ps_5_0
    dcl_uav_raw u3
    dcl_uav_typed_texture2d (float,float,float,float) u4
    dcl_output o0.xyzw
    store_raw u3.x, l(0), l(1)
    store_uav_typed u4.xyzw, l(0, 0, 0, 0), l(1.0)
    mov o0, l(1.0)
    ret
)";

TEST_P(FirstDraws, NeedLittle) {
    // Red, the colour of the clear, means that the draw left no trace; white means that it reached
    // the whole target. The case that adds up unbound reads expects 0, as each of them gives
    // zeros, alpha included.
    const struct {
        const char* name;
        std::string_view pixelShader;  // empty: none
        uint32_t texel;
        std::function<void(host::Device&, Drawing&)> prepare;
    } kCases[] = {
        {"no input", kWhitePixels, 0xFFFFFFFF, {}},
        {"no pixel shader", {}, kRedTexel, {}},
        {"no outputs", "ps_5_0\n ret", kRedTexel, {}},
        {"unbound things are read", kReadUnbound, 0, {}},
        {"unbound things are written", kWriteUnbound, 0xFFFFFFFF, {}},
        {"no viewport", kWhitePixels, kRedTexel, [](auto& device, auto&) { device.SetViewports(0, 16, nullptr); }},
        {"no target", kWhitePixels, kRedTexel,
         [](auto& device, auto&) { device.SetRenderTargets(nullptr, 0, 8, {}, nullptr, nullptr, 0, 0, 0, 0); }},
        {"only the second target", kSecondOutput, 0xFFFFFFFF,
         [](auto& device, auto& drawing) {
             // The first slot is empty and the target is in the second, where o1 goes. Two views
             // and six cleared slots make up all eight.
             const D3D10DDI_HRENDERTARGETVIEW views[] = {{}, drawing.view};
             device.SetRenderTargets(views, 2, 6, {}, nullptr, nullptr, 0, 0, 0, 0);
         }},
        {"only a target that isn't there", kSecondOutput, kRedTexel, {}},
        {"only a masked target", kSecondOutput, kRedTexel,
         [](auto& device, auto& drawing) {
             const auto other = device.Create(host::RenderTargetView{device.Create(drawing.kind)});
             // The picture is taken of the first target, for which the shader has no output, so it
             // must stay red whatever happens to the second.
             const D3D10DDI_HRENDERTARGETVIEW views[] = {drawing.view, other};
             device.SetRenderTargets(views, 2, 6, {}, nullptr, nullptr, 0, 0, 0, 0);
             D3D11_1_DDI_BLEND_DESC blend = host::kDefaultBlend;
             // Without this the blend state of target 0 would hold for target 1 too, and its mask
             // of 0 would not be looked at.
             blend.IndependentBlendEnable = TRUE;
             blend.RenderTarget[1].RenderTargetWriteMask = 0;
             device.SetBlendState(device.Create(blend), std::array<FLOAT, 4>{}.data(), 0xFFFFFFFF);
         }},
        {"stream output without a buffer", kWhitePixels, 0xFFFFFFFF,
         [](auto& device, auto&) {
             // Declares all four components of register 0, hence a stride of 16 bytes. Stream 0 is
             // still rasterized, so the triangle has to appear although its vertices have nowhere
             // to be written.
             host::StreamOutputShader shader{.declaration = {{0, 0, 0, 0xF}}, .strides = {16}, .rasterizedStream = 0};
             shader.geometry.outputs = ShaderFromText(kEverywhere).outputs;
             device.GsSetShader(device.Create(shader));
         }},
        {"a dispatch without bindings", kWhitePixels, 0xFFFFFFFF,
         [](auto& device, auto&) {
             // The dispatch comes before the first draw, which must still find its own state
             // afterwards.
             device.CsSetShader(device.Create(ShaderFromText(kShaderOfStage[5])));
             device.Dispatch(1, 1, 1);
         }},
    };
    for (const auto& [name, pixelShader, texel, prepare] : kCases) {
        SCOPED_TRACE(name);
        host::Adapter adapter(InfoWith(GetParam().family, GetParam().features));
        host::Device device(adapter);
        Drawing drawing(device, 4, 4);
        device.ClearRenderTargetView(drawing.view, kRed.data());
        // Vertices 0, 1 and 2 come out at (-1, 1), (3, 1) and (-1, -3), which encloses the whole
        // viewport without any vertex buffer.
        device.VsSetShader(device.Create(ShaderFromText(kEverywhere)));
        if (!pixelShader.empty()) device.PsSetShader(device.Create(ShaderFromText(pixelShader)));
        // Runs after all other state is set, so that what it unbinds stays unbound for the draw.
        if (prepare) prepare(device, drawing);
        device.Draw(3, 0);
        device.DrawAuto();  // there is nothing to draw
        EXPECT_THAT(drawing.Picture(), testing::Each(texel));
    }
}

}  // namespace
