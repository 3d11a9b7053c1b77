// An application's draws: what its shaders and state make of vertices.
#include "tests/host/gpu/pipeline_fixture.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

namespace host {
namespace {

using testing::HasSubstr;

constexpr char kPassColor[] = R"(
    vs_4_0
    dcl_input v0.xyzw
    dcl_input v1.xyzw
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    mov o0, v0
    mov o1, v1
    ret
)";
constexpr char kShowColor[] = R"(
    ps_4_0
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    mov o0, v1
    ret
)";

// Position is multiplied by w up front, so the divide by w gives back x, y and z. The w of a
// vertex thus changes only how its colour is weighted, not where it lands. Position and colour
// make two elements of four floats, matching v0 and v1 of kPassColor.
Dwords Vertex(float x, float y, float z, float w, const std::array<float, 4>& color) {
    return {F(x * w), F(y * w), F(z * w), F(w), F(color[0]), F(color[1]), F(color[2]), F(color[3])};
}

// Colours go with the perspective.
TEST_F(PipelineTest, InterpolatesATriangle) {
    SetVertexShader(kPassColor);
    SetPixelShader(kShowColor);
    BindTarget({.format = 0x000, .pitch = 256});
    const std::array<float, 4> red = {1, 0, 0, 1}, green = {0, 1, 0, 1}, blue = {0, 0, 1, 1};
    // The differing w of 1, 4 and 2 matter: with equal ones, plain linear interpolation would pass
    // as well.
    SetVertices(Vertex(-1, 1, 0.5f, 1, red) + Vertex(1, 1, 0.5f, 4, green) + Vertex(-1, -1, 0.5f, 2, blue), 2);
    Draw(4, 3);
    for (uint32_t y = 0; y < 16; ++y) {
        for (uint32_t x = 0; x < 16; ++x) {
            const auto color = memory.Get<std::array<float, 4>>(kTarget + y * 256 + x * 16);
            // These are the weights of the corners on the screen: green grows to the right, blue
            // downwards, and red is what remains. Adding 0.5 takes the pixel's centre.
            const float g = (x + 0.5f) / 16, b = (y + 0.5f) / 16, r = 1 - g - b;
            // Perspective divides each weight by its corner's w, then by the sum of these
            // quotients. Midway between red and green, r = g = 0.5 gives 0.5 / 0.625 = 0.8 red and
            // 0.2 green.
            const float sum = r + g / 4 + b / 2;
            // Where x + y is 15, g + b is exactly 16 / 16, so the centre lies on the diagonal and
            // r is 0.
            const bool isInside = x + y < 15;  // the diagonal is neither a top nor a left edge
            EXPECT_NEAR(color[0], isInside ? r / sum : 0, 1e-5f) << x << " " << y;
            EXPECT_NEAR(color[1], isInside ? g / 4 / sum : 0, 1e-5f) << x << " " << y;
            EXPECT_NEAR(color[2], isInside ? b / 2 / sum : 0, 1e-5f) << x << " " << y;
        }
    }
}

// Triangles that share edges share no pixel, and leave none out: not even where they are cut, or between samples.
TEST_F(PipelineTest, NeighboursCoverEverySampleOnce) {
    // A fixed seed keeps failures repeatable with one toolchain. The distribution's algorithm and
    // the order in which arguments are evaluated are left to the implementation, so another
    // compiler may draw other triangles.
    constexpr uint32_t kSeed = 3;
    std::mt19937 random(kSeed);
    const auto place = [&](float from, float to) { return std::uniform_real_distribution(from, to)(random); };
    SetVertexShader(kPassColor);
    SetPixelShader(kShowColor);
    // Source and target are both taken whole and added, so a sample counts the triangles that
    // cover it.
    memory.Put(kDynamic + kBlend, {0x40000000, 1u << 31 | 1 << 26 | 1 << 21 | 1 << 13 | 1 << 8, 0});
    // Each round appends to the state, so it starts again from this copy.
    const State plain = state;
    for (uint32_t round = 0; round < 40; ++round) {
        // Cycles through 1, 2, 4 and 8 samples, ten rounds each.
        const uint32_t log2Samples = round % 4;
        // A fan around a point inside; its rim lies beyond the edges, partly behind the viewer's plane.
        constexpr uint32_t kSpokes = 7;
        // One step of an 8-bit channel, in red alone: a sample covered once reads 1, one covered
        // twice reads 2.
        constexpr std::array<float, 4> kOne = {1 / 255.0f, 0, 0, 0};
        const Dwords centre = Vertex(place(-0.9f, 0.9f), place(-0.9f, 0.9f), 0.5f, place(0.5f, 2), kOne);
        std::vector<Dwords> rim;
        for (uint32_t i = 0; i < kSpokes; ++i) {
            // The random part stays within 0.1 to 0.9 of a spoke's share, so the angles keep their
            // order. Neighbours are 0.2 / 7 to 1.8 / 7 of a turn apart, about 10 to 93 degrees,
            // which is always less than half a turn.
            const float angle = (static_cast<float>(i) + place(0.1f, 0.9f)) / kSpokes * 6.2831853f;
            // The target's corners are only about 1.41 from the middle, so even the nearest rim
            // point lies well outside.
            const float distance = place(6, 300);
            rim.push_back(Vertex(std::cos(angle) * distance, std::sin(angle) * distance, 0.5f, place(0.5f, 2), kOne));
        }
        Dwords vertices;
        // Neighbouring triangles repeat the centre and the shared rim point bit for bit, and the
        // last one closes the fan with rim[0]. Ends computed separately could differ by a rounding
        // and open real gaps.
        for (uint32_t i = 0; i < kSpokes; ++i) vertices = vertices + centre + rim[i] + rim[(i + 1) % kSpokes];
        state = plain;
        SetVertices(vertices, 2);
        BindTarget({.sliceRows = 16, .log2Samples = log2Samples, .address = kTarget});
        // The draw adds to what is there, so counts left from the last round would spoil this one.
        // Each sample has its own dword: 256 at one sample, 2048 at eight.
        memory.Put(kTarget, Dwords(16 * 16 << log2Samples));
        state += {0x780D0000, log2Samples << 1, 0x791C0007, 0xC75A7599, 0xB3DBAD36, 0x2C42816E,
                  0x10EFF408, 0xF1BF173D,       0x53D97B95, 0xAE2AE662, 0x008844CC};
        Draw(4, kSpokes * 3);
        // A 0 here is a gap between triangles, a 2 an overlap.
        for (uint32_t i = 0; i < 16 * 16u << log2Samples; ++i)
            ASSERT_EQ(memory.Get(kTarget + i * 4), 1u) << "seed " << kSeed << " round " << round << " texel " << i;
    }
}

// Position is the same for every vertex, as only the number matters to its users. It travels as
// integer bits: stream output stores it unchanged, and the geometry kernel below converts it with
// utof.
constexpr char kPassNumber[] = R"(
    vs_4_0
    dcl_input_sgv v0.x, vertex_id
    dcl_output_siv o0.xyzw, position
    dcl_output o1.x
    mov o0, l(0, 0, 0, 1)
    mov o1.x, v0.x
    ret
)";

// Stream output shows which vertices form a primitive, and in which order.
class TopologyTest : public PipelineTest {
protected:
    // kOutput receives the vertices; kRecord receives how many bytes of them were written, which
    // Written and the draw without counts rely on.
    static constexpr uint64_t kOutput = kMore + 0x20000, kRecord = kMore + 0x30000;

    // Writes one dword of each vertex, from a slot.
    void StreamOut(uint32_t slot, uint32_t bytes = 0x1000) {
        // Only o1.x of kPassNumber is of interest, so a vertex takes 4 bytes in the buffer.
        state += {0x79170003, 1, 1, slot << 4 | 1, 0, 0x781E0003, 1u << 31 | 1 << 30 | 1 << 25, 0, 4, 0};
        state += {0x79180006,
                  0x80300000,
                  static_cast<uint32_t>(kOutput),
                  static_cast<uint32_t>(kOutput >> 32),
                  bytes / 4 - 1,
                  static_cast<uint32_t>(kRecord),
                  static_cast<uint32_t>(kRecord >> 32),
                  0};
    }
    std::vector<uint32_t> Written() {
        // The length comes from the recorded byte count, so 24 bytes give six values. A wrong
        // count therefore fails the comparison even if the values themselves are right.
        std::vector<uint32_t> values(memory.Get(kRecord) / 4);
        for (size_t i = 0; i < values.size(); ++i) values[i] = memory.Get(kOutput + 4 * i);
        return values;
    }
};

TEST_F(TopologyTest, PrimitivesTakeTheirVerticesInOrder) {
    SetVertexShader(kPassNumber);
    state += {0x78090001, 0x02000000, 0x22220000, 0x784A0000, 0x8000};
    StreamOut(5);
    // The indices are stored as 16 bits, and this is the greatest of them, so it survives the
    // narrowing and can't be mistaken for a vertex used here.
    constexpr uint32_t kCut = 0xFFFF;
    // Vertices that complete no primitive are dropped, as the fifth index of 0x02 and the last two
    // of 0x04. In the strip 0x05 every second triangle swaps its last two vertices, 1 3 2 instead
    // of 1 2 3, to keep the winding; a cut starts a new strip. From 0x09 on, the neighbours are
    // listed among the indices but not written: 0x0B takes 0, 2 and 4 out of six.
    const struct {
        uint32_t topology;
        std::vector<uint32_t> indices, written;
    } cases[] = {
        {0x01, {5, 6}, {5, 6}},
        {0x02, {0, 1, 2, 3, 4}, {0, 1, 2, 3}},
        {0x03, {0, 1, 2, kCut, 3, 4}, {0, 1, 1, 2, 3, 4}},
        {0x04, {0, 1, 2, 3, 4}, {0, 1, 2}},
        {0x05, {0, 1, 2, 3, 4, kCut, 5, 6, 7}, {0, 1, 2, 1, 3, 2, 2, 3, 4, 5, 6, 7}},
        {0x09, {0, 1, 2, 3}, {1, 2}},
        {0x0A, {0, 1, 2, 3, 4}, {1, 2, 2, 3}},
        {0x0B, {0, 1, 2, 3, 4, 5}, {0, 2, 4}},
        {0x0C, {0, 1, 2, 3, 4, 5, 6, 7}, {0, 2, 4, 2, 6, 4}},
    };
    for (const auto& [topology, indices, written] : cases) {
        memory.Put(kMore, std::vector<uint16_t>(indices.begin(), indices.end()));
        const auto count = static_cast<uint32_t>(indices.size());
        // The case's words are added to a temporary, so no topology or index buffer piles up in
        // the state. The index buffer's size is given in bytes, two for each index, cuts included.
        ExpectRuns(gpu, state +
                            Dwords{0x780A0003, 1 << 8, static_cast<uint32_t>(kMore), static_cast<uint32_t>(kMore >> 32),
                                   count * 2, 0x780C0300, kCut, 0x78550003, ~0u, ~0u, ~0u, ~0u, 0x784B0000, topology} +
                            Primitive(count, 1, 0x100));
        EXPECT_EQ(Written(), written) << topology;
        // One register counts the primitives written, the other those that wanted room. They agree
        // as long as everything fits; the next test makes them differ.
        EXPECT_EQ(gpu.Register(0x5200), gpu.Register(0x5240));
    }
}

// What doesn't fit as a whole primitive isn't written, but counted; a draw without counts takes what was written.
TEST_F(TopologyTest, OutputIsDrawnAgain) {
    SetVertexShader(kPassNumber);
    state += {0x78090001, 0x02000000, 0x22220000, 0x784A0000, 0x8000};
    // 28 bytes hold seven vertices: two whole triangles and one vertex over. The seventh place
    // must stay unused, as a triangle is written whole or not at all.
    StreamOut(5, 28);
    // Twelve vertices make four triangles, of which two fit.
    Draw(4, 12);
    EXPECT_EQ(Written(), (std::vector<uint32_t>{0, 1, 2, 3, 4, 5}));
    EXPECT_EQ(gpu.Register(0x5200), 2u);
    EXPECT_EQ(gpu.Register(0x5240), 4u);

    // The low half needs this cast to go into a braced list. The high half needs none, since it is
    // a constant whose value fits in 32 bits.
    const auto low = [](uint64_t address) { return static_cast<uint32_t>(address); };
    // The register runs on across draws, so only its growth belongs to the draw below.
    const uint64_t before = gpu.Register(0x2320);
    // The recorded byte count is loaded into a register and the output is bound as vertices of 4
    // bytes. The 24 bytes then make six points, though Primitive is given a count of 0.
    ExpectRuns(gpu, state +
                        Dwords{0x14C00002, 0x2420, low(kRecord), kRecord >> 32, 0x78080003, 0x4004, low(kOutput),
                               kOutput >> 32, 24, 0x784B0000, 1} +
                        Primitive(0, 1, 0x200));
    EXPECT_EQ(gpu.Register(0x2320) - before, 6u);
}

// --- what becomes of a pixel -----------------------------------------------------------------------------------------

class OutputTest : public PipelineTest {
protected:
    // A rectangle over the whole target, of one colour and depth.
    void SetRectangle(const std::array<float, 4>& color, float depth = 0.5f) {
        // The order suits a triangle strip, topology 5: the first three corners make the upper
        // left half, the last three the lower right.
        SetVertices(Vertex(-1, 1, depth, 1, color) + Vertex(1, 1, depth, 1, color) + Vertex(-1, -1, depth, 1, color) +
                        Vertex(1, -1, depth, 1, color),
                    2);
    }
};

TEST_F(OutputTest, BlendsAsTheStateSays) {
    SetVertexShader(kPassColor);
    SetPixelShader(kShowColor);
    BindTarget({});
    SetRectangle({0.8f, 0.4f, 0.2f, 0.6f});
    // The last four values are the blend factor, used by one case: red 0.8 * 0.5 = 0.4 gives 0x66,
    // and alpha times 0 gives 0.
    memory.Put(kDynamic + kColorCalc, {0, 0, F(0.5f), F(0.25f), F(1), F(0)});
    constexpr uint32_t kBefore = 0x40C08020;  // alpha 0x40, blue 0xC0, green 0x80, red 0x20
    // Colour and alpha get the same factors and function, which is why each is put in twice. The
    // default function 0 adds.
    const auto blend = [](uint32_t source, uint32_t target, uint32_t function = 0) {
        return 1u << 31 | source << 26 | target << 21 | function << 18 | source << 13 | target << 8 | function << 5;
    };
    // Without blending the colour becomes 0x993366CC. By source alpha, red is 0.6 * 204 + 0.4 * 32
    // = 135, or 0x87. Target less source stops at 0 where the source is greater, as in red, 0x20 -
    // 0xCC.
    const struct {
        const char* what;
        uint32_t first, second;
        uint32_t expected;
    } cases[] = {
        {"replaced", 0, 0, 0x993366CC},
        {"alpha and green left out", 8 | 2, 0, 0x403380CC},
        {"by source alpha", blend(3, 0x13), 0, 0x756B7087},
        {"added and clamped", blend(1, 1), 0, 0xD9F3E6EC},
        {"target less source", blend(1, 1, 2), 0, 0x008D1A00},
        {"minimum", blend(1, 1, 3), 0, 0x40336620},
        {"maximum", blend(1, 1, 4), 0, 0x99C080CC},
        {"by the blend factor", blend(7, 0x11), 0, 0x00331A66},
        {"exclusive or", 0, 1u << 31 | 6 << 27, 0x993366CC ^ kBefore},
    };
    for (const auto& [what, first, second, expected] : cases) {
        // Blending reads the target, so every case needs the old colour back.
        memory.Put(kTarget, Dwords(256, kBefore));
        memory.Put(kDynamic + kBlend, {0x40000000, first, second});
        Draw(5, 4);
        // Channels are compared one by one and may be off by one, since products such as 25.5 can
        // round either way.
        for (int byte = 0; byte < 4; ++byte)
            EXPECT_NEAR(Pixel(7, 7) >> 8 * byte & 0xFF, expected >> 8 * byte & 0xFF, 1) << what << " " << byte;
        // The two corners lie in different triangles of the strip, so this shows that both halves
        // were drawn alike.
        EXPECT_EQ(Pixel(15, 15), Pixel(0, 0)) << what;
    }
}

// Each case draws at depth 0.5 over a buffer of 0.25 and stencil 3.
TEST_F(OutputTest, TestsDepthAndStencil) {
    SetVertexShader(kPassColor);
    SetPixelShader(kShowColor);
    BindTarget({});
    SetRectangle({1, 1, 1, 1});
    constexpr uint64_t kDepth = kMore + 0x10000, kStencil = kMore + 0x18000;
    const auto low = [](uint64_t address) { return static_cast<uint32_t>(address); };
    state += {0x78050006, 1u << 29 | 3 << 27 | 1 << 18 | 127, low(kDepth), kDepth >> 32, 15 << 18 | 15 << 4, 0, 0, 8};
    state += {0x78060003, 1u << 31 | 127, low(kStencil), kStencil >> 32, 8};
    // Replacing under a mask changes only the bits of 0x06: of the old 3 bit 0 stays, of the
    // reference 0xFC comes 4, together 5. Inverting 3 gives 0xFC. Both happen though the pixel
    // itself is rejected.
    const struct {
        const char* what;
        uint32_t control, masks, references;
        bool isDrawn;
        float depth;
        uint8_t stencil;
    } cases[] = {
        {"less", 2 << 5 | 3, 0, 0, false, 0.25f, 3},
        {"greater, written", 5 << 5 | 3, 0, 0, true, 0.5f, 3},
        {"greater, kept", 5 << 5 | 2, 0, 0, true, 0.25f, 3},
        {"stencil equal, incremented", 5u << 23 | 3 << 8 | 12, 0xFFFF0000, 0x0300, true, 0.25f, 4},
        {"stencil differs, replaced under a mask", 2u << 29 | 3 << 8 | 12, 0xFF060000, 0xFC00, false, 0.25f, 5},
        {"depth fails, inverted", 7u << 26 | 2 << 5 | 15, 0xFFFF0000, 0, false, 0.25f, 0xFC},
    };
    for (const auto& [what, control, masks, references, isDrawn, depth, stencil] : cases) {
        // The target, depth and stencil are all reset, since some cases write them and the next
        // would otherwise test against the result.
        memory.Put(kTarget, Dwords(256));
        memory.Put(kDepth, Dwords(1024, F(0.25f)));
        memory.Put(kStencil, Dwords(1024, 0x03030303));
        const uint64_t before = gpu.Register(0x2348);
        // The command after the draw stores the running count of passed samples at kMore, for the
        // check after the loop.
        ExpectRuns(gpu, state + Dwords{0x784E0002, control, masks, references, 0x784B0000, 5} + Primitive(4) +
                            Dwords{0x7A000004, 0x01008000, low(kMore), kMore >> 32, 0, 0});
        EXPECT_EQ(Pixel(3, 3), isDrawn ? ~0u : 0) << what;
        // Exact comparison is fine here, as 0.25 and 0.5 have exact binary forms.
        EXPECT_EQ(memory.Get<float>(kDepth), depth) << what;
        EXPECT_EQ(memory.Get<uint8_t>(kStencil), stencil) << what;
        EXPECT_EQ(gpu.Register(0x2348) - before, isDrawn ? 256u : 0) << what;
    }
    // The stored count isn't reset between cases: three of the six draw, with 256 samples each.
    EXPECT_EQ(memory.Get<uint64_t>(kMore), 3 * 256u);  // samples that passed
}

// --- textures --------------------------------------------------------------------------------------------------------

TEST_F(OutputTest, SamplersFilterAndAddress) {
    SetVertexShader(kPassColor);
    // The colour of the rectangle carries u, v and the level. It is declared constant, so no
    // interpolation disturbs the coordinates.
    SetPixelShader(R"(
        ps_4_0
        dcl_sampler s0, mode_default
        dcl_resource_texture2d (float,float,float,float) t0
        dcl_input_ps constant v1.xyz
        dcl_output o0.xyzw
        sample_l o0, v1.xyxx, t0, s0, v1.z
        ret
    )");
    BindTarget({.format = 0x0D8});
    // 4 x 4 texels, texel (x, y) = 10 y + x; below it 2 x 2 texels of 100.
    constexpr uint64_t kTexture = kMore + 0x8000;
    // Rows 0 to 3 are the large level; rows 4 and 5 hold the small one in their first two columns,
    // at indices 16, 17, 20 and 21.
    Dwords texels(6 * 4);
    for (uint32_t y = 0; y < 4; ++y)
        for (uint32_t x = 0; x < 4; ++x) texels[y * 4 + x] = F(static_cast<float>(10 * y + x));
    for (const uint32_t at : {16, 17, 20, 21}) texels[at] = F(100);
    memory.Put(kTexture, texels);
    SurfaceWords texture{.format = 0x0D8, .width = 4, .height = 4, .pitch = 16, .level = 1, .address = kTexture};
    Bind(kPixel, 16, texture);
    // No texel is negative, so any share of the border shows in the result.
    memory.Put(kDynamic + kBorder, {F(-1), F(-1), F(-1), F(-1)});

    constexpr uint32_t kPoint = 1 << 20, kLinear = 1 << 20 | 1 << 17 | 1 << 14,
                       kTrilinear = 3 << 20 | 1 << 17 | 1 << 14;
    const auto modes = [](uint32_t mode) { return mode << 6 | mode << 3 | mode; };
    // Texel centres lie at halves, so linear filtering works from u * 4 - 0.5. For u = 0.4375 that
    // is 1.25, and v = 0.375 gives row 1: 10 + 1.25 = 11.25. Wrapping takes u = 1.1 to column 0
    // and v = -0.1 to row 3, hence 30. Between the levels, a quarter of 100 and three quarters of
    // 0 make 25.
    const struct {
        const char* what;
        uint32_t filter, control;
        float u, v, level, expected;
    } cases[] = {
        {"nearest", kPoint, modes(2), 0.6f, 0.3f, 0, 12},
        {"halfway between four", kLinear, modes(2), 0.5f, 0.5f, 0, 16.5f},
        {"a quarter to the right", kLinear, modes(2), 0.4375f, 0.375f, 0, 11.25f},
        {"wrapped", kPoint, modes(0), 1.1f, -0.1f, 0, 30},
        {"mirrored", kPoint, modes(1), 1.1f, -0.3f, 0, 13},
        {"clamped", kPoint, modes(2), 1.9f, -5, 0, 3},
        {"mirrored once", kPoint, modes(5), -0.3f, 7, 0, 31},
        {"border", kPoint, modes(4), 1.1f, 0.5f, 0, -1},
        {"half border", kLinear, modes(4), 0, 0.125f, 0, -0.5f},
        {"the smaller level", kPoint, modes(2), 0.1f, 0.1f, 0.6f, 100},
        {"between two levels", kTrilinear, modes(2), 0.125f, 0.125f, 0.25f, 25},
        {"the greatest of four", kLinear, modes(2) | 3 << 22 | 1 << 9, 0.5f, 0.5f, 0, 22},
    };
    for (const auto& [what, filter, control, u, v, level, expected] : cases) {
        SetRectangle({u, v, level, 0});
        memory.Put(kDynamic + kSamplers, {filter, 14 << 16, kBorder | 1, control});
        Draw(5, 4);
        EXPECT_NEAR(std::bit_cast<float>(Pixel(4, 4)), expected, 1e-4f) << what;
    }
}

// --- the other stages ------------------------------------------------------------------------------------------------

// Each point becomes a quarter of the target, once for each instance of the kernel.
TEST_F(PipelineTest, GeometryKernelsMakePrimitives) {
    SetVertexShader(kPassNumber);
    state += {0x78090001, 0x02000000, 0x22220000, 0x784A0000, 0x8000};
    // The point's number picks the column and the instance the row, each less 1, so the squares
    // start at -1 or 0. The loop's bits 0 and 1 give the corners (0,0), (1,0), (0,1) and (1,1), in
    // strip order.
    SetGeometryShader(R"(
        gs_5_0
        dcl_input v[1][1].x
        dcl_inputprimitive point
        dcl_gsinstances 2
        dcl_input vGSInstanceID
        dcl_outputtopology trianglestrip
        dcl_output_siv o0.xyzw, position
        dcl_output o1.xyzw
        dcl_maxout 4
        utof r0.x, v[0][1].x
        utof r0.y, vGSInstanceID.x
        add r0.xy, r0.xyxx, l(-1.0, -1.0, 0, 0)
        mov r1, l(0, 0, 0.5, 1.0)
        mov r2, l(1.0, 0, 0, 1.0)
        mov r3.x, l(0)
        loop
            ige r3.y, r3.x, l(4)
            breakc_nz r3.y
            and r3.z, r3.x, l(1)
            ushr r3.w, r3.x, l(1)
            utof r1.xy, r3.zwzz
            add r1.xy, r1.xyxx, r0.xyxx
            mov o0, r1
            mov o1, r2
            emit
            iadd r3.x, r3.x, l(1)
        endloop
        ret
    )");
    SetPixelShader(kShowColor);
    BindTarget({});
    memory.Put(kDynamic + kBlend, {0x40000000, 1u << 31 | 1 << 26 | 1 << 21 | 1 << 13 | 1 << 8, 0});
    state += {0x78500003, 0x00810301, 0, 0, 0};
    Draw(1, 2);
    for (uint32_t i = 0; i < 256; ++i) ASSERT_EQ(memory.Get(kTarget + i * 4), 0xFF0000FFu) << i;
    // Two points with two instances each make four runs of the kernel, and each strip of four
    // vertices makes two triangles.
    EXPECT_EQ(gpu.Register(0x2328), 4u);
    EXPECT_EQ(gpu.Register(0x2330), 8u);
}

TEST_F(PipelineTest, PatchesAreTessellated) {
    SetVertexShader(kPassColor);
    // The fork phase runs three times and gives the edges the factors 1.5, 3.5 and 5.5; the inside
    // gets 4.2. With odd fractional partitioning these round up to 3, 5, 7 and 5 segments, so
    // every edge is split differently. The domain shader weights the corners by vDomain, which
    // keeps all points within the patch.
    SetTessellation(R"(
        hs_5_0
        hs_decls
        dcl_input_control_point_count 3
        dcl_output_control_point_count 3
        dcl_tessellator_domain domain_tri
        dcl_tessellator_partitioning partitioning_fractional_odd
        dcl_tessellator_output_primitive output_triangle_cw
        dcl_hs_max_tessfactor l(16.0)
        hs_control_point_phase
        dcl_input v[3][0].xyzw
        dcl_input vOutputControlPointID
        dcl_output o0.xyzw
        mov r0.x, vOutputControlPointID
        mov o0, v[r0.x + 0][0]
        ret
        hs_fork_phase
        dcl_hs_fork_phase_instance_count 3
        dcl_input vForkInstanceID
        dcl_output_siv o0.x, finalTriUeq0EdgeTessFactor
        dcl_output_siv o1.x, finalTriVeq0EdgeTessFactor
        dcl_output_siv o2.x, finalTriWeq0EdgeTessFactor
        dcl_indexrange o0.x, 3
        mov r0.x, vForkInstanceID.x
        utof r0.y, r0.x
        mad r0.y, r0.y, l(2.0), l(1.5)
        mov o[r0.x + 0].x, r0.y
        ret
        hs_fork_phase
        dcl_output_siv o3.x, finalTriInsideTessFactor
        mov o3.x, l(4.2)
        ret
    )",
                    R"(
        ds_5_0
        dcl_input_control_point_count 3
        dcl_tessellator_domain domain_tri
        dcl_input vDomain.xyz
        dcl_input vcp[3][0].xyzw
        dcl_output_siv o0.xyzw, position
        dcl_output o1.xyzw
        mul r0, vDomain.x, vcp[0][0]
        mad r0, vDomain.y, vcp[1][0], r0
        mad r0, vDomain.z, vcp[2][0], r0
        mov o0, r0
        mov o1, l(1.0, 0, 0, 1.0)
        ret
    )");
    SetPixelShader(kShowColor);
    BindTarget({});
    memory.Put(kDynamic + kBlend, {0x40000000, 1u << 31 | 1 << 26 | 1 << 21 | 1 << 13 | 1 << 8, 0});
    const std::array<float, 4> none{};
    // Clockwise patches, so that culling counter-clockwise triangles leaves all of them.
    SetVertices(Vertex(-1, 1, 0, 1, none) + Vertex(3, 1, 0, 1, none) + Vertex(-1, -3, 0, 1, none), 2);
    state += {0x78500003, 0x00830300, 0, 0, 0};
    Draw(0x22, 3);
    for (uint32_t i = 0; i < 256; ++i) ASSERT_EQ(memory.Get(kTarget + i * 4), 0xFF0000FFu) << i;
    EXPECT_EQ(gpu.Register(0x2300), 1u);
    EXPECT_GT(gpu.Register(0x2308), 20u);
}

// Sums in shared memory, one atomic addition a group, and a place in a list for each lane with an odd number.
TEST_F(PipelineTest, ThreadGroupsShareMemory) {
    constexpr uint32_t kLanesInGroup = 48, kGroups = 5;
    constexpr uint64_t kInput = kMore + 0x8000, kSum = kMore + 0x10000, kList = kMore + 0x11000,
                       kCounter = kMore + 0x12000;
    Dwords numbers(kLanesInGroup * kGroups);
    uint32_t sum = 0;
    // An even i gives an odd number, so exactly half of the 240 are odd. The sum is 4580920, far
    // from overflowing.
    for (uint32_t i = 0; i < numbers.size(); ++i) sum += numbers[i] = i * i + 7;
    memory.Put(kInput, numbers);
    const auto buffer = [](uint64_t address, uint64_t counter = 0) {
        SurfaceWords words = SurfaceWords::Buffer(0x1FF, 1, 0x1000, address);
        words.counter = counter;
        return words;
    };
    Bind(kCompute, 16, buffer(kInput));
    Bind(kCompute, 144, buffer(kSum));
    // The list needs a counter of its own, from which imm_atomic_alloc hands each lane a distinct
    // place.
    Bind(kCompute, 145, buffer(kList, kCounter));
    // Each lane puts its number in shared memory, and lane 0 adds up all 192 bytes, 48 lanes of 4.
    // The sync between them is essential: without it lane 0 could read places not yet filled. The
    // groups then meet only in the atomic addition at byte 8.
    Dispatch(R"(
        cs_5_0
        dcl_resource_raw t0
        dcl_uav_raw u0
        dcl_uav_structured_opc u1, 4
        dcl_input vThreadIDInGroupFlattened
        dcl_input vThreadID.x
        dcl_tgsm_raw g0, 256
        dcl_thread_group 48, 1, 1
        ishl r0.x, vThreadID.x, l(2)
        ld_raw r0.y, r0.x, t0.x
        ishl r0.z, vThreadIDInGroupFlattened.x, l(2)
        store_raw g0.x, r0.z, r0.y
        and r0.w, r0.y, l(1)
        if_nz r0.w
            imm_atomic_alloc r1.x, u1
            store_structured u1.x, r1.x, l(0), r0.y
        endif
        sync_g_t
        if_z vThreadIDInGroupFlattened.x
            mov r1.xy, l(0, 0, 0, 0)
            loop
                uge r1.z, r1.x, l(192)
                breakc_nz r1.z
                ld_raw r1.w, r1.x, g0.x
                iadd r1.y, r1.y, r1.w
                iadd r1.x, r1.x, l(4)
            endloop
            atomic_iadd u0, l(8), r1.y
        endif
        ret
    )",
             kGroups);
    EXPECT_EQ(memory.Get(kSum + 8), sum);
    EXPECT_EQ(memory.Get(kCounter), numbers.size() / 2);
    // Lanes take their places in no fixed order, so sums are compared instead of positions.
    // Unsigned arithmetic wraps, so the subtraction ends at 0 if both sums agree.
    uint32_t odd = 0;
    for (uint32_t i = 0; i < numbers.size() / 2; ++i) odd += memory.Get(kList + i * 4);
    for (const uint32_t number : numbers) odd -= number % 2 ? number : 0;
    EXPECT_EQ(odd, 0u);
    EXPECT_EQ(gpu.Register(0x2290), numbers.size());
}

// What a driver must not do is refused, and says why.
TEST_F(PipelineTest, RefusesWhatADrawLacks) {
    SetVertexShader(kPassColor);
    SetPixelShader(R"(
        ps_4_0
        dcl_resource_texture2d (float,float,float,float) t0
        dcl_output o0.xyzw
        ld o0, l(0, 0, 0, 0), t0
        ret
    )");
    const std::array<float, 4> none{};
    SetVertices(Vertex(-1, 1, 0, 1, none) + Vertex(3, 1, 0, 1, none) + Vertex(-1, -3, 0, 1, none), 2);
    state += {0x784B0000, 4};
    BindTarget({});
    Bind(kPixel, 16, {.address = kMore});
    const State plain = state;
    const Dwords flush = {0x7A000004, 0x1000, 0, 0, 0, 0}, invalidate = {0x7A000004, 0x400, 0, 0, 0, 0};
    // The texture becomes the target, then is read.
    const Dwords draw = Primitive(3), toTexture = {0x782A0000, 0xC000}, back = {0x782A0000, 0x8000};
    // Copies the entry for t0, number 16 in the table at 0x8000, to entry 1 of a second table at
    // 0xC000. Switching tables then turns the same surface from texture to target.
    memory.Put(kSurfaces + 0xC000 + 4, {memory.Get(kSurfaces + 0x8000 + 16 * 4)});
    // The first three cases belong together: reading what was drawn needs a flush and then an
    // invalidation. Leaving out both, or only the second, gives a different reason each time.
    const struct {
        Dwords commands;
        const char* reason;  // null: none
    } cases[] = {
        {toTexture + draw + back + draw, "since the last flush"},
        {toTexture + draw + flush + back + draw, "invalidation of the texture cache"},
        {toTexture + draw + flush + invalidate + back + draw, nullptr},
        {Dwords{0x78100007, 0x20000, 0, 0, 0, 0, 0, 1, 0} + draw, "no kernel begins"},
        {Dwords{0x78090001, 0x02000000, 0x11110000} + draw, "reads 2 elements of 1"},
        {Dwords{0x784B0000, 0x10} + draw, "topology"},
        {Dwords{0x78240000, 0x3F000001} + draw, "no resident allocation"},
    };
    for (const auto& [commands, reason] : cases) {
        // A new Gpu for each case, so that neither a fault nor cached state from the last one
        // carries over.
        Gpu fresh(Family::Kin9, memory);
        const auto fault = Run(fresh, plain + commands);
        if (!reason) {
            // The message is evaluated only if the expectation fails, so fault is not dereferenced
            // when there is none.
            EXPECT_FALSE(fault) << fault->what;
            continue;
        }
        // This has to be an ASSERT, as the next line reads through fault.
        ASSERT_TRUE(fault) << reason;
        EXPECT_THAT(fault->what, HasSubstr(reason));
    }
}

}  // namespace
}  // namespace host
