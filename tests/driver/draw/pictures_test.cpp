// What an application draws through the driver's functions, against pictures that the test works out by itself.
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/driver/layers/profile/library/installed_profiles.h"

#include <cstring>

namespace {

// Draws on a target of 16 by 16 texels and compares the result, texel by texel, with a picture
// computed from x and y. The fixture gives each test an adapter, a device and a drawing, for two
// families with and without edited binding tables; tests that need other adapter settings build
// their own. A test binds shaders, state and vertices, draws, and then reads the picture back.
// Bound state stays in force between draws, so several tests rely on what an earlier step left or
// take it off first.
constexpr UINT kSize = 16;
constexpr uint32_t kWhiteTexel = 0xFFFFFFFF;

struct Kind {
    Family family;
    bool editsTables;  // binding tables are edited by commands
};

class Pictures : public testing::TestWithParam<Kind> {
protected:
    static std::vector<AdapterBit> Features() {
        if (!GetParam().editsTables) return {};
        return {adapter_info::kHardwareBindingTables, adapter_info::kGatherPool};
    }

    // Every texel as a function of its place.
    template <class Texel>
    static Pixels Paint(Texel texel) {
        // Row by row from the top, x running fastest, so texel (x, y) is at y * kSize + x. The
        // same order serves for uploading a texture and for comparing a buffer's contents.
        Pixels picture;
        for (UINT y = 0; y < kSize; ++y)
            for (UINT x = 0; x < kSize; ++x) picture.push_back(texel(x, y));
        return picture;
    }
    // Takes a plain function pointer, so a lambda passed here can't capture anything. Red stands
    // for what was cleared and not drawn over.
    static Pixels PaintWhere(bool (*isWhite)(UINT x, UINT y)) {
        return Paint([=](UINT x, UINT y) { return isWhite(x, y) ? kWhiteTexel : kRedTexel; });
    }

    D3D10DDI_HSHADER Shader(std::string_view text) { return device.Create(ShaderFromText(text)); }

    // The order of these three matters: the device is built from the adapter and the drawing from
    // the device, and they go away in reverse.
    host::Adapter adapter{InfoWith(GetParam().family, Features())};
    host::Device device{adapter};
    Drawing drawing{device, kSize, kSize};
};
INSTANTIATE_TEST_SUITE_P(, Pictures,
                         testing::Values(Kind{Family::Kin9, false}, Kind{Family::Kin9, true},
                                         Kind{Family::Kin11, false}, Kind{Family::Kin11, true}),
                         [](const auto& kind) {
                             // The suffix keeps the two entries of one family apart, as test names
                             // must be unique.
                             return std::string(host::NameOf(kind.param.family)) +
                                    (kind.param.editsTables ? "EditedTables" : "");
                         });

// The slots t3 and s2 must agree with those that the test binds, and v1 with the second output of
// the vertex shader.
constexpr std::string_view kTextured = R"(
    ps_5_0
    dcl_sampler s2, mode_default
    dcl_resource_texture2d (float,float,float,float) t3
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    sample o0, v1.xyxx, t3, s2
    ret
)";

// A texture, added to what is there.
TEST_P(Pictures, TexturedAndBlended) {
    // Each channel has a byte of its own and nothing carries over: x * y is at most 225. The texel
    // at (15, 15) is 0x0F0FE10F.
    const Pixels texels = Paint([](UINT x, UINT y) { return 0x01000000 * x + 0x010000 * y + 0x0100 * (x * y) + x; });
    const D3D10_DDIARG_SUBRESOURCE_UP contents{texels.data(), kSize * 4, 0};
    const auto texture =
        device.Create(host::Texture{.width = kSize, .height = kSize, .bind = kSampled}, {&contents, 1});
    const auto view = device.Create(host::ShaderResourceView{texture});
    const auto sampler = device.Create(host::kDefaultSampler);
    device.PsSetShaderResources(3, 1, &view);
    device.PsSetSamplers(2, 1, &sampler);

    D3D11_1_DDI_BLEND_DESC blend = host::kDefaultBlend;
    blend.RenderTarget[0].BlendEnable = TRUE;
    // What the target holds counts in full, in colour and in alpha, so the blend is a plain sum.
    blend.RenderTarget[0].DestBlend = blend.RenderTarget[0].DestBlendAlpha = D3D10_DDI_BLEND_ONE;
    device.SetBlendState(device.Create(blend), kRed.data(), 0xFFFFFFFF);

    drawing.SetShaders(kPassExtra, kTextured);
    // The coordinates reach 2 where the triangle reaches twice the target's width, so they run
    // from 0 to 1 over the visible part. Pixel 5 samples at 5.5 / 16, the centre of texel 5, and
    // gets that texel unmixed.
    drawing.SetVertices({{-1, 1, 0, 1, {0, 0}}, {3, 1, 0, 1, {2, 0}}, {-1, -3, 0, 1, {0, 2}}});
    // 32 / 255 is 0x20 in the blue byte. The texture has at most 0x0F there, so the sum can't
    // saturate and adding 0x200000 to the whole texel is exact.
    constexpr Color kDark = {0.0f, 0.0f, 32 / 255.0f, 0.0f};
    device.ClearRenderTargetView(drawing.view, kDark.data());
    device.Draw(3, 0);
    EXPECT_EQ(drawing.Picture(), Paint([&](UINT x, UINT y) { return texels[y * kSize + x] + 0x200000; }));
}

// What is behind stays hidden, and a second pass reaches only what the first one has marked.
TEST_P(Pictures, DepthAndStencil) {
    const auto texture = device.Create(
        host::Texture{.width = kSize, .height = kSize, .format = DXGI_FORMAT_D24_UNORM_S8_UINT, .bind = kDepth});
    const auto depth = device.Create(host::DepthStencilView{texture});
    drawing.SetTarget(depth);
    device.ClearRenderTargetView(drawing.view, kRed.data());
    // Half depth lies between the two rectangles that follow: 0.25 is in front of it and 0.75
    // behind.
    device.ClearDepthStencilView(depth, D3D10_DDI_CLEAR_DEPTH | D3D10_DDI_CLEAR_STENCIL, 0.5f, 0);

    D3D10_DDI_DEPTH_STENCIL_DESC tests = host::kDefaultDepthStencil;
    tests.StencilEnable = tests.FrontEnable = tests.BackEnable = TRUE;
    // Counts up only where both the stencil and the depth test pass, so the left half gets a 1 and
    // what is hidden leaves no such mark.
    tests.FrontFace.StencilPassOp = D3D10_DDI_STENCIL_OP_INCR;
    device.SetDepthStencilState(device.Create(tests), 0);
    drawing.SetShaders(kPassExtra, kExtraIsColor);
    drawing.SetRectangle(-1, 1, 0, -1, 0.25f, kGreen);  // the left half, in front
    device.Draw(6, 0);
    // If this got through, its red would show over the green of the upper left quarter.
    drawing.SetRectangle(-1, 1, 1, 0, 0.75f, kRed);  // the upper half, behind everything
    device.Draw(6, 0);

    // Without the depth test, the stencil alone decides where the last rectangle lands.
    tests.DepthEnable = FALSE;
    tests.FrontFace.StencilFunc = D3D10_DDI_COMPARISON_EQUAL;
    // The reference is now 1, which the left half holds. The pass still counts up, but the two
    // triangles of a rectangle share no pixel, so none is tested against a value already raised.
    device.SetDepthStencilState(device.Create(tests), 1);
    drawing.SetRectangle(-1, 0, 1, -1, 0, {1, 1, 1, 1});  // the lower half, where the first one was
    device.Draw(6, 0);
    EXPECT_EQ(drawing.Picture(), Paint([](UINT x, UINT y) {
                  return x >= kSize / 2 ? kRedTexel : y < kSize / 2 ? kGreenTexel : kWhiteTexel;
              }));
}

// An edge through pixels covers those of their samples that lie on its side, and copies keep it.
TEST_P(Pictures, Multisampling) {
    host::Texture kind{.width = kSize, .height = kSize, .bind = kTarget | kSampled, .samples = 4};
    const auto samples = device.Create(kind);
    kind.slices = 3;
    const auto copies = device.Create(kind);
    // Slice 1 starts out green, a colour that the expected picture lacks, so a copy that failed to
    // arrive would show.
    const auto cleared = device.Create(host::RenderTargetView{.resource = copies, .first = 1, .count = 1});
    device.ClearRenderTargetView(cleared, kGreen.data());
    const auto target = device.Create(host::RenderTargetView{samples});
    device.SetRenderTargets(&target, 1, 7, {}, nullptr, nullptr, 0, 0, 0, 0);
    device.ClearRenderTargetView(target, kRed.data());
    drawing.SetShaders(kPassPosition, kWhitePixels);
    // A column is 1/8 wide in these coordinates, so the edge lies at column 3.25. Of the four
    // samples in a pixel, one is in its left quarter.
    drawing.SetRectangle(-1, 1, -1 + 3.25f / 8, -1);  // a quarter into the fourth column
    device.Draw(6, 0);
    // The samples go from the single texture to slice 1 and from there to slice 2, so the last
    // view shows what two copies in a row have kept.
    device.ResourceCopyRegion(copies, 1, 0, 0, 0, samples, 0, nullptr, 0);
    device.ResourceCopyRegion(copies, 2, 0, 0, 0, copies, 1, nullptr, 0);
    device.ResourceCopyRegion(copies, 2, 0, 0, 0, copies, 2, nullptr, 0);  // changes nothing

    // The draws below read `samples`, which can't be bound as the target at the same time.
    drawing.SetTarget({});
    // Loads the four samples of the texel under the pixel and averages them, so a sample lost or
    // misplaced in a copy changes the colour of the edge column.
    drawing.SetShaders(kPassPosition, R"(
        ps_5_0
        dcl_resource_texture2dms (float,float,float,float) t0
        dcl_input_ps_siv linear noperspective v0.xy, position
        dcl_output o0.xyzw
        dcl_temps 4
        ftou r0.xy, v0.xyxx
        mov r0.zw, l(0)
        ldms r1, r0, t0, l(0)
        ldms r2, r0, t0, l(1)
        add r1, r1, r2
        ldms r2, r0, t0, l(2)
        add r1, r1, r2
        ldms r2, r0, t0, l(3)
        add r1, r1, r2
        mul o0, r1, l(0.25, 0.25, 0.25, 0.25)
        ret
    )");
    drawing.SetRectangle(-1, 1, 1, -1);
    const host::ShaderResourceView views[] = {{.resource = samples},
                                              {.resource = copies, .first = 1, .count = 1},
                                              {.resource = copies, .first = 2, .count = 1}};
    for (const host::ShaderResourceView& each : views) {
        const auto view = device.Create(each);
        device.PsSetShaderResources(0, 1, &view);
        device.Draw(6, 0);
        EXPECT_EQ(drawing.Picture(), Paint([](UINT x, UINT) {
                      // One white sample and three red ones: red stays full, green and blue are
                      // 255 / 4, rounded to 0x40.
                      return x < 3 ? kWhiteTexel : x == 3 ? 0xFF4040FF : kRedTexel;
                  }));
    }
    // The copy of a slice onto itself must not be reported as an error either.
    EXPECT_THAT(device.TakeErrors(), testing::IsEmpty());
}

// Each instance has its column and takes its colour from a buffer of its own.
TEST_P(Pictures, Instances) {
    const std::vector<std::array<float, 4>> colors = {kGreen, kRed, {1, 1, 1, 1}, kGreen, kRed};
    const D3D10DDI_HRESOURCE buffer = CreateBuffer(device, colors, kVertices);
    const UINT stride = sizeof colors[0], offset = 0;
    // Slot 1, because the vertices themselves come from slot 0. The layout below ties each slot to
    // its input register.
    device.IaSetVertexBuffers(1, 1, &buffer, &stride, &offset);
    device.IaSetInputLayout(device.Create({{.Format = DXGI_FORMAT_R32G32B32A32_FLOAT},
                                           {.InputSlot = 1,
                                            .Format = DXGI_FORMAT_R32G32B32A32_FLOAT,
                                            .InputSlotClass = D3D10_DDI_INPUT_PER_INSTANCE_DATA,
                                            .InstanceDataStepRate = 1,
                                            .InputRegister = 1}}));
    // The instance number moves the rectangle right by 0.5, which is four columns.
    drawing.SetShaders(R"(
        vs_5_0
        dcl_input v0.xyzw
        dcl_input v1.xyzw
        dcl_input_sgv v2.x, instance_id
        dcl_output_siv o0.xyzw, position
        dcl_output o1.xyzw
        dcl_temps 1
        utof r0.x, v2.x
        mad o0.x, r0.x, l(0.5), v0.x
        mov o0.yzw, v0.xyzw
        mov o1, v1
        ret
    )",
                       kExtraIsColor);
    drawing.SetRectangle(-1, 1, -0.5f, -1);
    // Starts at instance 1, which shifts the colours but not the number that the shader sees: that
    // still counts from 0. The first column thus gets colors[1], red, and the green of colors[0]
    // is left out.
    device.DrawInstanced(6, 4, 0, 1);
    constexpr std::array kExpected = {kRedTexel, kWhiteTexel, kGreenTexel, kRedTexel};
    EXPECT_EQ(drawing.Picture(), Paint([&](UINT x, UINT) { return kExpected[x / 4]; }));
}

// --- shapes ----------------------------------------------------------------------------------------------------------

TEST_P(Pictures, Topologies) {
    // Two triangles side by side as strips and lists have them; neighbours lie where they would show.
    const Vertex a{-1, 1}, b{1, 1}, c{-1, -1}, d{1, -1}, far{0, 0};
    // The numbers are those of Direct3D: 1 is points, 2 and 3 are lines as list and strip, 4 and 5
    // triangles likewise, and 12 is a triangle list with neighbours, where every second vertex is
    // one. A single triangle leaves out the pixels with x + y = 15, whose centres lie exactly on
    // its slanted edge. The point is at 3.5 columns and 2.5 rows, the centre of pixel (3, 2).
    const struct {
        uint32_t topology;
        std::vector<Vertex> vertices;
        bool (*isWhite)(UINT x, UINT y);
    } kCases[] = {
        {4, {a, b, c}, [](UINT x, UINT y) { return x + y < kSize - 1; }},
        {5, {a, b, c, d}, [](UINT, UINT) { return true; }},
        {12, {a, far, b, far, c, far}, [](UINT x, UINT y) { return x + y < kSize - 1; }},
        {1, {{-1 + 7 / 16.0f, 1 - 5 / 16.0f}}, [](UINT x, UINT y) { return x == 3 && y == 2; }},
        {2, {{-1, 1 - 5 / 16.0f}, {1, 1 - 5 / 16.0f}}, [](UINT, UINT y) { return y == 2; }},
        {3, {{-1, 1 - 5 / 16.0f}, {0, 1 - 5 / 16.0f}, {1, 1 - 5 / 16.0f}}, [](UINT, UINT y) { return y == 2; }},
    };
    drawing.SetShaders(kPassPosition, kWhitePixels);
    for (const auto& [topology, vertices, isWhite] : kCases) {
        SCOPED_TRACE(testing::Message() << "topology " << topology);
        device.ClearRenderTargetView(drawing.view, kRed.data());
        device.IaSetTopology(static_cast<D3D10_DDI_PRIMITIVE_TOPOLOGY>(topology));
        drawing.SetVertices(vertices);
        device.Draw(static_cast<UINT>(vertices.size()), 0);
        EXPECT_EQ(drawing.Picture(), PaintWhere(isWhite));
    }
}

// The four corners go out in strip order, upper pair before lower pair, so two triangles fill the
// square. Its side of 0.5 is four pixels, and the point is its upper left corner.
constexpr std::string_view kSquares = R"(
    gs_5_0
    dcl_input_siv v[1][0].xyzw, position
    dcl_inputprimitive point
    dcl_stream m0
    dcl_outputtopology trianglestrip
    dcl_output_siv o0.xyzw, position
    dcl_maxout 4
    add o0, v[0][0], l(0.0, 0.0, 0.0, 0.0)
    emit_stream m0
    add o0, v[0][0], l(0.5, 0.0, 0.0, 0.0)
    emit_stream m0
    add o0, v[0][0], l(0.0, -0.5, 0.0, 0.0)
    emit_stream m0
    add o0, v[0][0], l(0.5, -0.5, 0.0, 0.0)
    emit_stream m0
    cut_stream m0
    ret
)";

// A geometry shader makes a square of each point. Without it the points are points again.
TEST_P(Pictures, GeometryShader) {
    drawing.SetShaders(kPassPosition, kWhitePixels);
    device.GsSetShader(Shader(kSquares));
    device.IaSetTopology(D3D10_DDI_PRIMITIVE_TOPOLOGY_POINTLIST);
    // The second point is at column 8 and row 4, which gives the square where x / 4 is 2 and y / 4
    // is 1.
    drawing.SetVertices({{-1, 1}, {0, 0.5f}});
    device.ClearRenderTargetView(drawing.view, kRed.data());
    device.Draw(2, 0);
    EXPECT_EQ(drawing.Picture(),
              PaintWhere([](UINT x, UINT y) { return (x < 4 && y < 4) || (x / 4 == 2 && y / 4 == 1); }));

    // The point topology stays set, so with no geometry shader the vertex is drawn as one pixel.
    device.GsSetShader({});
    drawing.SetVertices({{-1 + 7 / 16.0f, 1 - 5 / 16.0f}});
    device.ClearRenderTargetView(drawing.view, kRed.data());
    device.Draw(1, 0);
    EXPECT_EQ(drawing.Picture(), PaintWhere([](UINT x, UINT y) { return x == 3 && y == 2; }));
}

// Makes a grid of a patch of one point: every second line and column of the target.
constexpr std::string_view kGridHull = R"(
    hs_5_0
    hs_decls
    dcl_input_control_point_count 1
    dcl_output_control_point_count 1
    dcl_tessellator_domain domain_quad
    dcl_tessellator_partitioning partitioning_integer
    dcl_tessellator_output_primitive output_point
    hs_fork_phase
    dcl_output_siv o0.x, finalQuadUeq0EdgeTessFactor
    mov o0.x, l(7.0)
    ret
    hs_fork_phase
    dcl_output_siv o1.x, finalQuadVeq0EdgeTessFactor
    mov o1.x, l(7.0)
    ret
    hs_fork_phase
    dcl_output_siv o2.x, finalQuadUeq1EdgeTessFactor
    mov o2.x, l(7.0)
    ret
    hs_fork_phase
    dcl_output_siv o3.x, finalQuadVeq1EdgeTessFactor
    mov o3.x, l(7.0)
    ret
    hs_fork_phase
    dcl_output_siv o4.x, finalQuadUInsideTessFactor
    mov o4.x, l(7.0)
    ret
    hs_fork_phase
    dcl_output_siv o5.x, finalQuadVInsideTessFactor
    mov o5.x, l(7.0)
    ret
)";
// A factor of 7 puts 8 points on each side, 1/7 apart. Times 1.75 that is 0.25, or two pixels. The
// negative factor for y makes the grid run downwards from the point.
constexpr std::string_view kGridDomain = R"(
    ds_5_0
    dcl_input_control_point_count 1
    dcl_tessellator_domain domain_quad
    dcl_input vDomain.xy
    dcl_input vicp[1][0].xyzw
    dcl_output_siv o0.xyzw, position
    dcl_temps 1
    mul r0.xy, vDomain.xyxx, l(1.75, -1.75, 0.0, 0.0)
    add o0.xy, r0.xyxx, vicp[0][0].xyxx
    mov o0.zw, vicp[0][0].zzzw
    ret
)";

// Prepares everything but the topology and the draw, which are left to the caller because the
// tests differ in them.
void SetGrid(Drawing& drawing) {
    host::Device& device = drawing.device;
    host::Shader hull = ShaderFromText(kGridHull);
    // The hull text has no control point phase and so declares no outputs for the point. They are
    // taken from the vertex shader, whose position the domain shader reads as vicp[0][0].
    hull.outputs = ShaderFromText(kPassPosition).outputs;  // the point is passed on
    device.HsSetShader(device.Create(hull));
    device.DsSetShader(device.Create(ShaderFromText(kGridDomain)));
    drawing.SetShaders(kPassPosition, kWhitePixels);
    // The centre of the first pixel, so that the points of the grid fall on pixel centres too.
    drawing.SetVertices({{-1 + 1 / 16.0f, 1 - 1 / 16.0f}});
    device.ClearRenderTargetView(drawing.view, kRed.data());
}
bool IsOnGrid(UINT x, UINT y) {
    return x % 2 == 0 && y % 2 == 0;
}

TEST_P(Pictures, Tessellation) {
    SetGrid(drawing);
    device.IaSetTopology(D3D11_DDI_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST);
    device.Draw(1, 0);
    EXPECT_EQ(drawing.Picture(), PaintWhere(IsOnGrid));
}

// A switch of the driver doubles all factors. Without threads of its own, the device compiles at once what it needs.
TEST_P(Pictures, FinerTessellation) {
    // Stands before the adapter and the device, so it is in force when they are made and as long
    // as they live. The fixture's own pair was made without it and isn't used here.
    const SwitchedOn finer("TessellationPercent", 200);
    host::Adapter switched(GetParam().family);
    host::Device other(switched, {.flags = D3D11DDI_CREATEDEVICE_FLAG_DISABLE_EXTRA_THREAD_CREATION});
    Drawing grid(other, kSize, kSize);
    SetGrid(grid);
    other.IaSetTopology(D3D11_DDI_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST);
    other.Draw(1, 0);
    // Factors of 14 instead of 7 halve the distance to one pixel: 15 points on each side cover
    // columns and rows 0 to 14 and leave the last ones red.
    EXPECT_EQ(grid.Picture(), PaintWhere([](UINT x, UINT y) { return x < 15 && y < 15; }));
}

// Some adapters can't do with other patches than the hull shader has, and get those whatever the application says. A
// profile library may want it of others.
TEST_P(Pictures, PatchesOfTheHullShader) {
    const ProfileMachine machine;
    // Each way is tried without the other. The adapter's own bit goes first, while no profile is
    // installed yet.
    for (const bool isForLibrary : {false, true}) {
        AdapterInfo info = host::DefaultAdapterInfo(GetParam().family);
        if (isForLibrary)
            host::Install(ForGame()).parameters[ProfileCategory::ApplicationWorkarounds] = {{0x9DAE39ED866522F6, 1}};
        else
            info.Set(adapter_info::kPatchesOfHullShader);
        host::Adapter strict(info);
        host::Device other(strict);
        Drawing grid(other, kSize, kSize);
        SetGrid(grid);
        // A triangle list contradicts the hull shader, which takes patches of one point. A single
        // vertex must still give the whole grid.
        other.IaSetTopology(D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
        other.Draw(1, 0);
        EXPECT_EQ(grid.Picture(), PaintWhere(IsOnGrid));

        // With the hull shader gone, the topology set above must count again, without being set
        // anew: three vertices are one triangle over the whole target.
        other.HsSetShader({});
        other.DsSetShader({});
        grid.SetVertices({{-1, 1}, {3, 1}, {-1, -3}});
        other.Draw(3, 0);
        EXPECT_EQ(grid.Picture(), Paint([](UINT, UINT) { return kWhiteTexel; }));
    }
}

// --- beside the target -----------------------------------------------------------------------------------------------

// What was drawn goes into a buffer too, and is drawn again from there, as often as it was written. What lies behind
// would cover everything.
TEST_P(Pictures, StreamOutput) {
    std::vector<Vertex> behind;
    // Ten red triangles, each large enough to cover the target. A draw that read beyond the
    // vertices written later would turn the picture red.
    for (int i = 0; i < 30; ++i) behind.push_back({i % 3 == 1 ? 3.0f : -1.0f, i % 3 == 2 ? -3.0f : 1.0f, 0, 1, kRed});
    const auto buffer = CreateBuffer(device, behind, kVertices | D3D10_DDI_BIND_STREAM_OUTPUT);
    // Registers 0 and 1 with all four components make 32 bytes, the size of a Vertex, so the
    // buffer can be read back as vertices without conversion.
    host::StreamOutputShader shader{.declaration = {{0, 0, 0, 0xF}, {0, 0, 1, 0xF}}, .strides = {32}};
    // Sends the stream on to be drawn as well; otherwise the first picture would stay empty.
    shader.rasterizedStream = 0;
    shader.geometry.outputs = ShaderFromText(kPassExtra).outputs;
    device.GsSetShader(device.Create(shader));
    const UINT start = 0, stride = sizeof(Vertex);
    // Binds one buffer from its start and empties the other three slots.
    device.SoSetTargets(1, 3, &buffer, &start);

    drawing.SetShaders(kPassExtra, kExtraIsColor);
    drawing.SetRectangle(-1, 1, 0, 0, 0, kGreen);
    device.Draw(6, 0);
    device.Flush(0, 0);  // the next batch goes on behind what this one has written
    // The target isn't set again, so these six vertices must follow the first six instead of
    // replacing them.
    drawing.SetRectangle(0, 0, 1, -1, 0, {1, 1, 1, 1});
    device.Draw(6, 0);
    const auto picture = [](UINT x, UINT y) {
        return x < kSize / 2 && y < kSize / 2 ? kGreenTexel : x >= kSize / 2 && y >= kSize / 2 ? kWhiteTexel : 0u;
    };
    const Pixels before = drawing.Picture();
    EXPECT_EQ(before, Paint(picture));

    device.GsSetShader({});
    // The buffer can't be written and read at once, so it leaves stream output before it becomes a
    // vertex buffer.
    device.SoSetTargets(0, 4, nullptr, nullptr);
    device.IaSetVertexBuffers(0, 1, &buffer, &stride, &start);
    constexpr Color kNothing{};
    device.ClearRenderTargetView(drawing.view, kNothing.data());
    // No count is given: it follows from what was written, 12 vertices of 32 bytes.
    device.DrawAuto();
    EXPECT_EQ(drawing.Picture(), before);

    // Skips the first rectangle. The offset must also come off the count: 12 vertices from here
    // would run six into the red ones.
    const UINT second = 6 * stride;
    device.IaSetVertexBuffers(0, 1, &buffer, &stride, &second);
    device.ClearRenderTargetView(drawing.view, kNothing.data());
    device.DrawAuto();
    EXPECT_EQ(drawing.Picture(),
              Paint([](UINT x, UINT y) { return x >= kSize / 2 && y >= kSize / 2 ? kWhiteTexel : 0u; }));
}

TEST_P(Pictures, PixelsWriteToBuffers) {
    const auto buffer = device.Create(host::Buffer{.size = kSize * kSize * 4, .bind = kAccessed});
    const auto access = device.Create(
        host::UnorderedAccessView{.resource = buffer, .format = DXGI_FORMAT_R32_UINT, .count = kSize * kSize});
    // Targets and access views share one row of slots. The target has slot 0, so the view starts
    // at 1, which is u1 in the shader.
    device.SetRenderTargets(&drawing.view, 1, 7, {}, &access, nullptr, 1, 1, 1, 1);
    // Each pixel stores its own number at the element of that number, y * 16 + x. The literal 16
    // has to follow kSize.
    drawing.SetShaders(kPassPosition, R"(
        ps_5_0
        dcl_uav_typed_buffer (uint,uint,uint,uint) u1
        dcl_input_ps_siv linear noperspective v0.xy, position
        dcl_output o0.xyzw
        dcl_temps 1
        ftou r0.xy, v0.xyxx
        imad r0.z, r0.y, l(16), r0.x
        store_uav_typed u1.xyzw, r0.zzzz, r0.zzzz
        mov o0, l(1.0, 1.0, 1.0, 1.0)
        ret
    )");
    drawing.SetRectangle(-1, 1, 1, -1);
    device.Draw(6, 0);
    EXPECT_EQ(drawing.Picture(), Paint([](UINT, UINT) { return kWhiteTexel; }));
    EXPECT_EQ(device.Contents(buffer), Paint([](UINT x, UINT y) { return y * kSize + x; }));
}

// The same shader takes the functions and the data of the instances that it is bound with.
TEST_P(Pictures, Interfaces) {
    drawing.SetShaders(kPassPosition, kWhitePixels);
    drawing.SetRectangle(-1, 1, 1, -1);
    const std::vector<std::array<float, 4>> colors = {kRed, kGreen, kRed, {0, 0, 1, 1}};
    const auto constants = CreateBuffer(device, colors, kConstants);
    device.PsSetConstantBuffers(1, 1, &constants, nullptr, nullptr);
    // The table bound with the shader picks the body that fcall runs: 2 leads to fb0, which is
    // plain white, and 5 to fb1, which reads a constant relative to the instance's data.
    const auto shader = Shader(R"(
        ps_5_0
        dcl_constantbuffer cb1[4], dynamicIndexed
        dcl_function_body fb0
        dcl_function_body fb1
        dcl_function_table ft2 = {fb0}
        dcl_function_table ft5 = {fb1}
        dcl_interface fp0[1][1] = {ft2, ft5}
        dcl_output o0.xyzw
        fcall fp0[0][0]
        mov o0, r0
        ret
        label fb0
        mov r0, l(1.0)
        ret
        label fb1
        mov r0, cb1[this[0].y + 1]
        ret)");
    // With table 5 the constant read is one beyond the given number: 0 leads to colors[1], green,
    // and 2 to colors[3], blue, which is 0xFFFF0000 with red in the lowest byte.
    const struct {
        UINT table, constant;
        uint32_t texel;
    } kCases[] = {{2, 0, kWhiteTexel}, {5, 0, kGreenTexel}, {5, 2, 0xFFFF0000}};
    for (const auto& [table, constant, texel] : kCases) {
        const D3D11DDIARG_POINTERDATA data{0, constant};
        // The second value is what the shader sees as this[0].y. Only this and the table change
        // between the draws; shader and buffer stay the same.
        device.PsSetShaderWithIfaces(shader, 1, &table, &data);
        device.Draw(6, 0);
        EXPECT_EQ(drawing.Picture(), Paint([=](UINT, UINT) { return texel; }));
    }
}

}  // namespace
