// Commands that only some adapters need, or need again and again.
#include "kernel_driver/adapter_fields.h"
#include "tests/device_test.h"
#include "tests/drawing.h"

namespace {

using namespace adapter_info;

// Takes only the family, not a ready device: each test makes adapters of its own, whose fields it
// changes before they are opened.
class AdapterNeeds : public testing::TestWithParam<Family> {};
ON_BOTH_FAMILIES(AdapterNeeds);

void DrawAgain(Drawing& on) {
    on.device.Draw(6, 0);
}

// The two draws differ only in the depth and stencil state. The new one leaves the depth test off,
// so the range of depths is the same for both, and sending it again is due to the adapter's need
// alone.
void TestStencilAlone(Drawing& on) {
    on.device.Draw(6, 0);
    on.device.SetDepthStencilState(on.device.Create(D3D10_DDI_DEPTH_STENCIL_DESC{.StencilEnable = TRUE}), 0);
    on.device.Draw(6, 0);
}

// Binds no render target, only a writable view, and the shader has no colour output. What is said
// of a writable target can't come from a real one.
void WriteViewsAlone(Drawing& on) {
    const auto buffer = on.device.Create(host::Buffer{.size = 16, .bind = kAccessed});
    const auto view =
        on.device.Create(host::UnorderedAccessView{.resource = buffer, .format = DXGI_FORMAT_R32_UINT, .count = 4});
    on.device.SetRenderTargets(nullptr, 0, 8, {}, &view, nullptr, 0, 1, 0, 1);
    on.SetShaders(kPassPosition, R"(
        ps_5_0
        dcl_uav_typed_buffer (uint,uint,uint,uint) u0
        store_uav_typed u0.xyzw, l(0, 0, 0, 0), l(1, 1, 1, 1)
        ret
    )");
    on.device.Draw(6, 0);
}

// Both views show the same texels of a typeless texture. Between the two draws nothing changes but
// the view and its format.
void SampleInTwoFormats(Drawing& on) {
    const auto texture = on.device.Create(
        host::Texture{.width = 8, .height = 8, .format = DXGI_FORMAT_R8G8B8A8_TYPELESS, .bind = kSampled});
    on.SetShaders(kPassPosition, kTexelsOfTexture);
    for (const DXGI_FORMAT format : {DXGI_FORMAT_R8G8B8A8_UNORM, DXGI_FORMAT_R8G8B8A8_UNORM_SRGB}) {
        const auto view = on.device.Create(host::ShaderResourceView{.resource = texture, .format = format});
        on.device.PsSetShaderResources(0, 1, &view);
        on.device.Draw(6, 0);
    }
}

// The shaders declare the same outputs, so their vertices take the same room. The text grows by
// one more "ret" each time, which makes the second a different shader and has the driver set up
// the geometry stage anew.
void MakeFewVertices(Drawing& on) {
    std::string text = R"(
        gs_5_0
        dcl_input_siv v[3][0].xyzw, position
        dcl_inputprimitive triangle
        dcl_stream m0
        dcl_outputtopology trianglestrip
        dcl_output_siv o0.xyzw, position
        dcl_output o1.xyzw
        dcl_output o2.xyzw
        dcl_maxout 5
        ret
    )";
    for (int i = 0; i < 2; ++i) {
        on.device.GsSetShader(on.device.Create(ShaderFromText(text += "ret\n")));
        on.device.Draw(6, 0);
    }
}

// Three dispatches of an empty shader, to match the three additional commands that the table asks
// for.
void Compute(Drawing& on) {
    on.device.CsSetShader(on.device.Create(ShaderFromText("cs_5_0\n dcl_thread_group 1, 1, 1\n ret")));
    for (int i = 0; i < 3; ++i) on.device.Dispatch(1, 1, 1);
}

// Behind draws and behind compute work.
void Measure(Drawing& on) {
    // The occlusion query encloses the draw. The timestamp has an end but no beginning, and comes
    // behind the dispatches, so one run covers both kinds of work.
    const auto samples = on.device.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_OCCLUSION});
    const auto time = on.device.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_TIMESTAMP});
    on.device.QueryBegin(samples);
    on.device.Draw(6, 0);
    on.device.QueryEnd(samples);
    Compute(on);
    on.device.QueryEnd(time);
}

// Counts how often the command's text occurs in what the work submits. The first Finish gets the
// setup out of the way before submissions are kept, and the second brings out the work's last
// batch. Without them the count would take in foreign commands or miss some of its own.
size_t CountIn(const AdapterInfo& info, void (*work)(Drawing&), std::string_view command) {
    host::Adapter adapter(info);
    host::Device device(adapter);
    Drawing drawing(device, 8, 8);
    drawing.SetShaders(kPassPosition, kWhitePixels);
    drawing.SetRectangle(-1, 1, 1, -1);
    device.Finish();
    adapter.kernel.KeepSubmissions();
    work(drawing);
    device.Finish();
    size_t count = 0;
    for (const host::Submission& batch : adapter.kernel.TakeSubmissions())
        for (size_t at = 0; (at = batch.text.find(command, at)) != std::string::npos; ++at) ++count;
    return count;
}

TEST_P(AdapterNeeds, AreMet) {
    // Each row is run twice, without its need and with it, and the counts are compared. Several
    // rows can share the same work, as Measure shows.
    const struct {
        AdapterBit need;
        void (*work)(Drawing&);
        std::string_view command;  // or what it says
        size_t more;               // than on others
        bool onlyKin9 = false;
    } kCases[] = {
        {kNoEmptyPixelConstants, DrawAgain, "push constants", 1, true},
        {kEntersPixelsLate, DrawAgain, "kills pixels", 1, true},
        {kBlendsWithoutTargets, WriteViewsAlone, "writable target", 1},
        {kResendsDepthRange, TestStencilAlone, "3DSTATE_VIEWPORT_STATE_POINTERS_CC", 1},
        {kFormatChangeInvalidates, SampleInTwoFormats, "texture invalidate", 1},
        {kResendsSmallVertexEntries, MakeFewVertices, "3DSTATE_URB_GS", 1, true},
        {kPreemptAfterCompute, Compute, "MI_ARB_CHECK", 3, true},
        {kStallsToMeasure, Measure, "CS stall", 3},
        {kStallsDepthForTimes, Measure, "depth stall", 1},
        {kStallsComputeForValues, Measure, "CS stall", 2},
    };
    for (const auto& [need, work, command, more, onlyKin9] : kCases) {
        SCOPED_TRACE(command);
        // Set in both runs, so it doesn't add to the difference.
        AdapterInfo info = InfoWith(GetParam(), {kHardwareBindingTables});
        const size_t usual = CountIn(info, work, command);
        info.Set(need);
        // On the other family such a need asks for nothing more, and the count just must not fall.
        const bool isMet = !onlyKin9 || GetParam() == Family::Kin9;
        // A lower bound: with 2 commands as usual and 3 more needed, 5 or 6 pass and 4 fails.
        EXPECT_GE(CountIn(info, work, command), usual + (isMet ? more : 0));
    }
}

// A picture is one for shaders that don't compare it, whichever comes first.
TEST_P(AdapterNeeds, OnlyDepthIsCompared) {
    // Compares 0.5 with the texel and writes the outcome to all four channels: the pixel is
    // 0xFFFFFFFF if the comparison holds and 0 if not.
    constexpr std::string_view kCompares = R"(
        ps_5_0
        dcl_sampler s0, mode_comparison
        dcl_resource_texture2d (float,float,float,float) t0
        dcl_output o0.xyzw
        dcl_temps 1
        sample_c_lz r0.x, l(0.5, 0.5, 0.0, 0.0), t0.xxxx, s0, l(0.5)
        mov o0, r0.xxxx
        ret
    )";
    constexpr uint32_t kBlue = 0x00FF0000;  // no red, and as depth nearly 1
    const D3D10_DDIARG_SUBRESOURCE_UP contents{&kBlue, sizeof kBlue};
    for (const bool readsAsDepth : {false, true}) {
        AdapterInfo info = host::DefaultAdapterInfo(GetParam());
        if (readsAsDepth) info.Set(kReadsComparedAsDepth);
        host::Adapter adapter(info);
        host::Device device(adapter);
        Drawing drawing(device, 1, 1);
        drawing.SetRectangle(-1, 1, 1, -1);
        // The target is a single pixel, so the first texel is the whole picture. The bound view is
        // left alone, which lets a change of shader be tested by itself.
        const auto drawnBy = [&](std::string_view shader) {
            drawing.SetShaders(kPassPosition, shader);
            device.Draw(6, 0);
            return drawing.Picture().at(0);
        };
        D3D10_DDI_SAMPLER_DESC isLess = host::kDefaultSampler;
        // Only the bit for comparison is set, which leaves point filtering: one texel decides.
        isLess.Filter = 1 << 7;
        isLess.ComparisonFunc = D3D10_DDI_COMPARISON_LESS;
        const auto sampler = device.Create(isLess);
        device.PsSetSamplers(0, 1, &sampler);
        const auto blue = device.Create(host::ShaderResourceView{
            device.Create(host::Texture{.width = 1, .height = 1, .bind = kSampled}, {&contents, 1})});
        device.PsSetShaderResources(0, 1, &blue);
        // As a colour, red is compared: 0.5 < 0 fails. As depth, 0xFF0000 of 0xFFFFFF is about
        // 0.996, and 0.5 < 0.996 holds.
        const uint32_t compared = readsAsDepth ? 0xFFFFFFFF : 0;
        EXPECT_EQ(drawnBy(kCompares), compared);
        // The same view is bound again under the same shader, and must still be read in the way
        // that comparing needs.
        device.PsSetShaderResources(0, 1, &blue);
        device.Draw(6, 0);
        EXPECT_EQ(drawing.Picture().at(0), compared);
        // From here the shader changes while the view stays bound: the plain one has to see the
        // colour again, and the comparing one after it the depth, if the adapter reads it so.
        EXPECT_EQ(drawnBy(kTexelsOfTexture), kBlue);
        EXPECT_EQ(drawnBy(kCompares), compared);
    }
}

}  // namespace
