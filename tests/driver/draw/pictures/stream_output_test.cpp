// What stream output leaves in its buffers.
#include "tests/driver/draw/pictures/drawing_test.h"
#include "tests/driver/draw/raw_buffer.h"

#include <algorithm>

namespace {

// Checks word by word what draws leave in stream output buffers. Vertices carry numbers made from
// their id, so a word tells which vertex and component it came from, and PrimitivesOf and
// NeighboursOf work out on the CPU the order in which they must arrive. Random declarations,
// several streams and primitives with adjacency come first. The later tests look at the position
// in a buffer, which must go on behind a clear or an update and must be the one last asked for
// even if the kernel refuses a batch. Targets are unbound and the device finished before contents
// are read.
class StreamedVertices : public DrawingTest {};
ON_EVERY_ADAPTER(StreamedVertices);

constexpr UINT kGap = 0xFFFFFFFF;  // as a register: the buffer only advances

// Component c of register r of vertex v is 100 v + 10 r + c.
constexpr std::string_view kNumbered = R"(
    vs_5_0
    dcl_input_sgv v0.x, vertex_id
    dcl_output o0.xyzw
    dcl_output o1.xyzw
    dcl_output o2.xyz
    dcl_output o4.xyzw
    imul null, r0.x, v0.x, l(100)
    iadd o0, r0.xxxx, l(0, 1, 2, 3)
    iadd o1, r0.xxxx, l(10, 11, 12, 13)
    iadd o2.xyz, r0.xxxx, l(20, 21, 22, 0)
    iadd o4, r0.xxxx, l(40, 41, 42, 43)
    ret
)";

// Draws points from here on, each of which leaves component 0 of register 0.
void StreamFirstComponents(host::Device& device) {
    // The geometry part gets no code, just the outputs of the vertex shader, so that vertices are
    // streamed as that shader leaves them.
    host::StreamOutputShader shader{.declaration = {{0, 0, 0, 1}}, .strides = {4}};
    shader.geometry.outputs = ShaderFromText(kNumbered).outputs;
    device.VsSetShader(device.Create(ShaderFromText(kNumbered)));
    device.GsSetShader(device.Create(shader));
    device.IaSetTopology(D3D10_DDI_PRIMITIVE_TOPOLOGY_POINTLIST);
}

// The vertices of the primitives that a draw makes. Every other triangle of a strip turns round.
std::vector<std::vector<UINT>> PrimitivesOf(D3D10_DDI_PRIMITIVE_TOPOLOGY topology, UINT vertices) {
    // Relies on the order of the enumeration, where both kinds of lines come right after points.
    // Topologies with adjacency are not for this function.
    const UINT each = topology == D3D10_DDI_PRIMITIVE_TOPOLOGY_POINTLIST   ? 1
                      : topology <= D3D10_DDI_PRIMITIVE_TOPOLOGY_LINESTRIP ? 2
                                                                           : 3;
    const bool isStrip =
        topology == D3D10_DDI_PRIMITIVE_TOPOLOGY_LINESTRIP || topology == D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP;
    std::vector<std::vector<UINT>> primitives;
    // Vertices that do not fill a primitive are left out: five of a triangle list make one
    // triangle.
    for (UINT first = 0; first + each <= vertices; first += isStrip ? 1 : each) {
        std::vector<UINT>& primitive = primitives.emplace_back();
        for (UINT i = 0; i < each; ++i) primitive.push_back(first + i);
        // The second triangle of a strip is 1, 3, 2, not 1, 2, 3.
        if (isStrip && each == 3 && first % 2) std::swap(primitive[1], primitive[2]);
    }
    return primitives;
}

// A primitive is written whole, to all buffers, or not at all. One that is missing has no room.
TEST_P(StreamedVertices, FollowAnyDeclaration) {
    constexpr D3D10_DDI_PRIMITIVE_TOPOLOGY kTopologies[] = {
        D3D10_DDI_PRIMITIVE_TOPOLOGY_POINTLIST, D3D10_DDI_PRIMITIVE_TOPOLOGY_LINELIST,
        D3D10_DDI_PRIMITIVE_TOPOLOGY_LINESTRIP, D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLELIST,
        D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP};
    // Register 3 is missing because the vertex shader does not declare it.
    constexpr UINT kRegisters[] = {0, 1, 2, 4, kGap};
    struct Output {
        D3D10DDI_HRESOURCE buffer;
        std::vector<D3D11DDIARG_STREAM_OUTPUT_DECLARATION_ENTRY> entries;
        UINT stride = 0, filled = 0;  // bytes
        std::vector<uint32_t> expected;
    };
    device.VsSetShader(device.Create(ShaderFromText(kNumbered)));
    for (int round = 0; round < 40; ++round) {
        SCOPED_TRACE(testing::Message() << "round " << round);
        host::StreamOutputShader shader;
        shader.geometry.outputs = ShaderFromText(kNumbered).outputs;
        std::vector<Output> outputs(1 + UpTo(4));
        for (UINT slot = 0; slot < outputs.size(); ++slot) {
            Output& output = outputs[slot];
            for (uint32_t left = 1 + UpTo(4); left > 0; --left) {
                const UINT source = OneOf(kRegisters), width = source == 2 ? 3 : 4;
                // The mask is one run of components within the register: first 1 and count 2 give
                // ((1 << 2) - 1) << 1 = 6, which is y and z. A gap has no components to choose
                // from and starts at 0.
                const UINT first = source == kGap ? 0 : UpTo(width), count = 1 + UpTo(width - first);
                output.entries.push_back({0, slot, source, static_cast<UINT8>(((1 << count) - 1) << first)});
                output.stride += 4 * count;
            }
            // Up to two words may follow the entries of a vertex. Nothing is written there, so the
            // filler must survive.
            output.stride += 4 * UpTo(3);
            output.filled = 4 * UpTo(4);
            // Sizes are drawn without regard to the stride, so buffers often run full, some before
            // the first primitive.
            output.expected.assign(1 + UpTo(200), 0xABCDEF01);
            output.buffer = CreateBuffer(device, output.expected, D3D10_DDI_BIND_STREAM_OUTPUT);
            if (UpTo(16) == 0) output.buffer = {};
            // The copy brings the same words, so the expectation stands, but the buffer has then
            // been written by a copy ahead of the streaming.
            if (output.buffer.pDrvPrivate && UpTo(2))
                device.ResourceCopy(output.buffer, CreateBuffer(device, output.expected, kVertices));
            shader.declaration.insert(shader.declaration.end(), output.entries.begin(), output.entries.end());
            shader.strides.push_back(output.stride);
        }
        device.GsSetShader(device.Create(shader));
        std::vector<D3D10DDI_HRESOURCE> buffers;
        std::vector<UINT> starts;
        for (const Output& output : outputs) {
            buffers.push_back(output.buffer);
            starts.push_back(output.filled);
        }
        const auto count = static_cast<UINT>(outputs.size());
        device.SoSetTargets(count, 4 - count, buffers.data(), starts.data());

        const auto topology = OneOf(kTopologies);
        device.IaSetTopology(topology);
        // The second draw goes on where the first one stopped, as filled is not set back, and a
        // flush between them must not change that.
        for (int draw = 0; draw < 2; ++draw) {
            const UINT vertices = 1 + UpTo(9);
            device.Draw(vertices, 0);
            if (UpTo(2)) device.Flush(0, 0);
            for (const std::vector<UINT>& primitive : PrimitivesOf(topology, vertices)) {
                const auto hasRoom = [&](const Output& output) {
                    return output.buffer.pDrvPrivate &&
                           output.filled + primitive.size() * output.stride <= 4 * output.expected.size();
                };
                // Tested for all buffers before one is written. The first primitive without room
                // ends the draw, and the next draw cannot fit one either, since the topology and
                // the fill are the same.
                if (!std::ranges::all_of(outputs, hasRoom)) break;
                for (Output& output : outputs) {
                    for (const UINT vertex : primitive) {
                        size_t at = output.filled / 4;
                        for (const auto& entry : output.entries) {
                            for (UINT i = 0; i < 4; ++i) {
                                if (!(entry.RegisterMask >> i & 1)) continue;
                                if (entry.RegisterIndex != kGap)
                                    output.expected[at] = 100 * vertex + 10 * entry.RegisterIndex + i;
                                // A gap moves on as well but leaves the filler. Components are
                                // packed: mask 6 writes y and z into two words side by side.
                                // Vertex 2, register 4 and component 1 give 241.
                                ++at;
                            }
                        }
                        output.filled += output.stride;
                    }
                }
            }
        }
        device.SoSetTargets(0, 4, nullptr, nullptr);
        device.Finish();
        std::erase_if(outputs, [](const Output& output) { return !output.buffer.pDrvPrivate; });
        for (const Output& output : outputs) ASSERT_EQ(device.Contents(output.buffer), output.expected);
    }
}

// Each stream has its buffer, and one of them is drawn.
TEST_P(StreamedVertices, ComeInFourStreams) {
    Drawing drawing(device, 8, 1);
    host::StreamOutputShader shader{
        .declaration = {{0, 0, 1, 1}, {1, 1, 0, 15}, {2, 2, kGap, 1}, {2, 2, 1, 2}, {3, 3, 2, 3}},
        .strides = {4, 16, 8, 12}};
    shader.geometry = ShaderFromText(R"(
        gs_5_0
        dcl_input_siv v[1][0].xyzw, position
        dcl_inputprimitive point
        dcl_stream m0
        dcl_outputtopology pointlist
        dcl_output_siv o0.xyzw, position
        dcl_output o1.x
        dcl_stream m1
        dcl_outputtopology pointlist
        dcl_output o0.xyzw
        dcl_stream m2
        dcl_outputtopology pointlist
        dcl_output_siv o0.xyzw, position
        dcl_output o1.xy
        dcl_stream m3
        dcl_outputtopology pointlist
        dcl_output o2.xy
        dcl_maxout 5
        mov o0, v[0][0]
        mov o1.x, l(9)
        emit_stream m0
        mov o0, l(1, 2, 3, 4)
        emit_stream m1
        emit_stream m1
        add o0, v[0][0], l(0.5, 0.0, 0.0, 0.0)
        mov o1.xy, l(7, 8, 0, 0)
        emit_stream m2
        mov o2.xy, l(5, 6, 0, 0)
        emit_stream m3
        ret
    )");
    // The sizes here are those of the buffers as well. Stream 1 emits twice per point, so the
    // first point fills its 8 words and the second finds no room, which does not hold up the other
    // streams. The zeros are words nobody writes: the end of stream 0's buffer, the gap of stream
    // 2, and the third word of each 12-byte vertex in stream 3.
    const std::vector<std::vector<uint32_t>> expected = {
        {9, 9, 0}, {1, 2, 3, 4, 1, 2, 3, 4}, {0, 8, 0, 8}, {5, 6, 0, 5, 6, 0}};
    drawing.SetShaders(kPassPosition, kWhitePixels);
    // The centres of pixels 0 and 1. Stream 2 adds 0.5 to x, a quarter of the width, so its points
    // fall on pixels 2 and 3.
    drawing.SetVertices({{-1 + 1 / 8.0f, 0}, {-1 + 3 / 8.0f, 0}});
    device.IaSetTopology(D3D10_DDI_PRIMITIVE_TOPOLOGY_POINTLIST);
    for (const UINT rasterized : {0u, 2u, ~0u}) {
        shader.rasterizedStream = rasterized;
        device.GsSetShader(device.Create(shader));
        std::vector<D3D10DDI_HRESOURCE> buffers;
        for (const auto& contents : expected)
            buffers.push_back(
                CreateBuffer(device, std::vector<uint32_t>(contents.size()), D3D10_DDI_BIND_STREAM_OUTPUT));
        constexpr UINT kStarts[4] = {};
        device.SoSetTargets(4, 0, buffers.data(), kStarts);
        constexpr std::array<float, 4> kNothing{};
        device.ClearRenderTargetView(drawing.view, kNothing.data());
        device.Draw(2, 0);
        device.SoSetTargets(0, 4, nullptr, nullptr);
        const Pixels picture = drawing.Picture();
        // Stream 0 colours pixels 0 and 1, stream 2 colours 2 and 3. With ~0u no stream is drawn,
        // and the quotient matches no pixel.
        for (UINT x = 0; x < 8; ++x) EXPECT_EQ(picture[x], x / 2 == rasterized / 2 ? 0xFFFFFFFF : 0u) << rasterized;
        for (size_t i = 0; i < expected.size(); ++i) EXPECT_EQ(device.Contents(buffers[i]), expected[i]) << i;
    }
}

// Lines and triangles with the vertices beside them, in the order in which geometry shaders have them: each neighbour
// follows the corner where its edge begins.
std::vector<std::vector<UINT>> NeighboursOf(D3D10_DDI_PRIMITIVE_TOPOLOGY topology, std::span<const uint32_t> strip) {
    const bool isLine = topology <= D3D10_DDI_PRIMITIVE_TOPOLOGY_LINESTRIP_ADJ;
    const size_t each = isLine ? 4 : 6;
    std::vector<std::vector<UINT>> primitives;
    // In these topologies the vertices already stand in the order that is wanted. A line strip
    // moves on by one vertex, so five of them make two lines.
    if (topology != D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP_ADJ) {
        const size_t step = topology == D3D10_DDI_PRIMITIVE_TOPOLOGY_LINESTRIP_ADJ ? 1 : each;
        for (size_t first = 0; first + each <= strip.size(); first += step)
            primitives.emplace_back(strip.begin() + first, strip.begin() + first + each);
        return primitives;
    }
    // Six vertices make one triangle and every two more another. The test for fewer than six keeps
    // the unsigned subtraction from wrapping.
    const size_t triangles = strip.size() < each ? 0 : strip.size() / 2 - 2;
    for (size_t i = 0; i < triangles; ++i) {
        // Corners have even places in the strip. Beside an edge shared with another triangle lies
        // that triangle's far corner; only the outer edges take the vertices at odd places. For
        // the second and last triangle of eight vertices, a, b, c are 2, 4, 6 and the neighbours
        // 0, 7, 5. Being odd, it turns round: 2, 5, 6, 7, 4, 0.
        const UINT a = strip[2 * i], b = strip[2 * i + 2], c = strip[2 * i + 4];
        const UINT besideAb = i == 0 ? strip[1] : strip[2 * i - 2];
        const UINT besideBc = i + 1 == triangles ? strip[2 * i + 5] : strip[2 * i + 6];
        const UINT besideCa = strip[2 * i + 3];
        primitives.push_back(i % 2 ? std::vector{a, besideCa, c, besideBc, b, besideAb}
                                   : std::vector{a, besideAb, b, besideBc, c, besideCa});
    }
    return primitives;
}

// Makes a point of each primitive: the numbers of its vertices and its own.
host::Shader ShowPrimitives(const char* primitive, UINT corners) {
    std::string text =
        "gs_5_0\n dcl_input v[" + std::to_string(corners) + "][0].x\n dcl_inputprimitive " + primitive + R"(
        dcl_input vPrim
        dcl_stream m0
        dcl_outputtopology pointlist
        dcl_output o0.xyzw
        dcl_output o1.xyz
        dcl_maxout 1
        mov o1.xy, l(0, 0, 0, 0)
        mov o1.z, vPrim)";
    // Vertex 5 goes to o1.y. With four corners o1.xy keeps the zeros from above, so lines and
    // triangles leave seven words alike.
    for (UINT i = 0; i < corners; ++i)
        text += "\n mov o" + std::to_string(i / 4) + "." + "xyzw"[i % 4] + ", v[" + std::to_string(i) + "][0].x";
    return ShaderFromText(text + "\n emit_stream m0\n ret");
}

TEST_P(StreamedVertices, KnowTheirNeighbours) {
    constexpr uint16_t kCut = 0xFFFF;
    constexpr UINT kMostVertices = 40, kEach = 7;
    // In an indexed draw the vertex id is the index itself, so the output can be compared with the
    // indices.
    device.VsSetShader(device.Create(
        ShaderFromText("vs_5_0\n dcl_input_sgv v0.x, vertex_id\n dcl_output o0.x\n mov o0.x, v0.x\n ret")));
    for (int round = 0; round < 20; ++round) {
        const auto topology = D3D10_DDI_PRIMITIVE_TOPOLOGY(D3D10_DDI_PRIMITIVE_TOPOLOGY_LINELIST_ADJ + UpTo(4));
        const bool isLine = topology <= D3D10_DDI_PRIMITIVE_TOPOLOGY_LINESTRIP_ADJ;
        const bool isStrip = topology == D3D10_DDI_PRIMITIVE_TOPOLOGY_LINESTRIP_ADJ ||
                             topology == D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP_ADJ;
        host::StreamOutputShader shader{.declaration = {{0, 0, 0, 15}, {0, 0, 1, 7}}, .strides = {4 * kEach}};
        shader.geometry = isLine ? ShowPrimitives("line_adj", 4) : ShowPrimitives("triangle_adj", 6);
        device.GsSetShader(device.Create(shader));

        std::vector<uint16_t> indices;
        std::vector<uint32_t> strip, expected;
        // Adds the primitives of the strip gathered so far, padded with zeros to six vertices. The
        // number behind them counts on through the cuts, just as vPrim does.
        const auto endStrip = [&] {
            for (std::vector<UINT>& primitive : NeighboursOf(topology, strip)) {
                primitive.resize(kEach - 1);
                primitive.push_back(static_cast<UINT>(expected.size()) / kEach);
                expected.insert(expected.end(), primitive.begin(), primitive.end());
            }
            strip.clear();
        };
        for (UINT left = 1 + UpTo(kMostVertices); left > 0; --left) {
            // Only strips are cut. Other indices stay below 1000, so none is taken for a cut by
            // accident.
            const bool cuts = isStrip && UpTo(12) == 0;
            indices.push_back(cuts ? kCut : static_cast<uint16_t>(UpTo(1000)));
            cuts ? endStrip() : strip.push_back(indices.back());
        }
        endStrip();
        // There are never more primitives than vertices, so this has room for all. The zeros at
        // the end show that no further primitive was written.
        expected.resize(kMostVertices * kEach);

        const auto output = CreateBuffer(device, std::vector<uint32_t>(expected.size()), D3D10_DDI_BIND_STREAM_OUTPUT);
        constexpr UINT kStart = 0;
        device.SoSetTargets(1, 3, &output, &kStart);
        device.IaSetTopology(topology);
        device.IaSetIndexBuffer(CreateBuffer(device, indices, D3D10_DDI_BIND_INDEX_BUFFER), DXGI_FORMAT_R16_UINT, 0);
        device.DrawIndexed(static_cast<UINT>(indices.size()), 0, 0);
        device.SoSetTargets(0, 4, nullptr, nullptr);
        device.Finish();
        ASSERT_EQ(device.Contents(output), expected) << "topology " << topology << ", " << indices.size();
    }
}

// What a call binds is bound, even if the batch is refused that was in its way.
TEST_P(StreamedVertices, FindBuffersThatWereBoundAsABatchWasRefused) {
    constexpr UINT kStart = 0, kStride = 4;
    constexpr D3D10DDI_HRESOURCE kNone{};
    const auto write = [&](D3D10DDI_HRESOURCE buffer) { device.SoSetTargets(1, 3, &buffer, &kStart); };
    const auto read = [&](D3D10DDI_HRESOURCE buffer) { device.IaSetVertexBuffers(0, 1, &buffer, &kStride, &kStart); };
    // A failure is set for the next submission, but whether bind causes one depends on what waits
    // in the batch. So this repeats until an error has been reported, taking back a failure not
    // yet used and varying the number of calls before. At the end buffer is bound and a batch has
    // been refused.
    const auto bindAsBatchIsRefused = [&](auto bind, D3D10DDI_HRESOURCE buffer, D3D10DDI_HRESOURCE before) {
        do {
            adapter.kernel.CancelFailures();
            for (size_t calls = 1 + UpTo(2); calls > 0; --calls) bind(before);  // or batches might all end here
            adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
            bind(buffer);
        } while (device.TakeErrors().empty());
    };

    StreamFirstComponents(device);
    const std::vector<uint32_t> nothing(4, 7), vertices = {0, 100, 200, 7};
    const auto written = CreateBuffer(device, nothing, kVertices | D3D10_DDI_BIND_STREAM_OUTPUT);
    const auto writtenAgain = CreateBuffer(device, nothing, D3D10_DDI_BIND_STREAM_OUTPUT);

    bindAsBatchIsRefused(write, written, kNone);
    device.Draw(3, 0);
    write(writtenAgain);
    device.Flush(0, 0);
    // DrawAuto takes its count from what was streamed into the vertex buffer: three vertices.
    // Their ids give 0, 100 and 200 again in the other buffer.
    bindAsBatchIsRefused(read, written, kNone);
    device.DrawAuto();
    device.Flush(0, 0);
    // Now no vertex buffer is bound, so DrawAuto must draw nothing. If the earlier buffer were
    // still in place, the final 7 of writtenAgain would be overwritten.
    bindAsBatchIsRefused(read, kNone, written);
    device.DrawAuto();
    write(kNone);
    device.Finish();
    EXPECT_EQ(device.Contents(written), vertices);
    EXPECT_EQ(device.Contents(writtenAgain), vertices);
}

// A clear may wait, and an update may give the buffer other memory.
TEST_P(StreamedVertices, GoOnBehindWhatReplacedTheOthers) {
    StreamFirstComponents(device);
    const std::vector<uint32_t> sevens(4, 7);
    for (const bool isCleared : {false, true}) {
        const RawBuffer output =
            CreateRaw(device, {1, 2, 3, 4}, D3D10_DDI_BIND_STREAM_OUTPUT | (isCleared ? 0 : kVertices));
        constexpr UINT kStart = 0;
        device.SoSetTargets(1, 3, &output.buffer, &kStart);
        // Fills the first word, which the clear or the update then replaces with 7. The two
        // vertices drawn next must land in the second and third words, not at the start.
        device.Draw(1, 0);
        if (isCleared)
            device.ClearUnorderedAccessViewUint(output.write, sevens.data());
        else
            device.Update(output.buffer, sevens.data());
        device.Draw(2, 0);
        device.SoSetTargets(0, 4, nullptr, nullptr);
        const auto copy = device.Create(host::Buffer{.size = 16, .usage = kStaging});
        device.ResourceCopy(copy, output.buffer);
        device.Finish();
        EXPECT_EQ(device.Contents(copy), (std::vector<uint32_t>{7, 0, 100, 7})) << isCleared;
    }
}

// Whether the batch is in the way of the call, or is refused later.
TEST_P(StreamedVertices, BeginWhereARefusedBatchWasToldTo) {
    StreamFirstComponents(device);
    for (const bool flushes : {false, true}) {
        const auto output = CreateBuffer(device, std::vector<uint32_t>(6, 7), D3D10_DDI_BIND_STREAM_OUTPUT);
        const auto begin = [&](UINT offset) { device.SoSetTargets(1, 3, &output, &offset); };
        begin(8);
        device.Draw(1, 0);
        device.Finish();
        // Repeats until a submission has failed. Without the flush, one of the calls has to cause
        // it; with it, the batch can also fail after the call for offset 4.
        do {
            adapter.kernel.CancelFailures();
            for (size_t calls = 1 + UpTo(2); calls > 0; --calls) begin(12);
            adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
            begin(4);
            if (flushes) device.Flush(0, 0);
        } while (device.TakeErrors().empty());
        // Offset 4 is the last one asked for, so the vertices go to words 1 and 2, over the 0 that
        // the first draw left in word 2. An offset of 12 still in force would show in word 3.
        device.Draw(2, 0);
        device.Finish();
        EXPECT_EQ(device.Contents(output), (std::vector<uint32_t>{7, 0, 100, 7, 7, 7}));
    }
}

}  // namespace
