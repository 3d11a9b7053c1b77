// Draws whose vertices or arguments the GPU finds in buffers that it has written itself, or that an application fills.
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/draw_requests.h"
#include "tests/drawing.h"
#include "tests/driver/draw/raw_buffer.h"
#include "tests/last_bytes.h"

#include <cstring>

namespace {

// Pixels on each side of the target, which makes room for four by four squares of 4 x 4 pixels.
constexpr UINT kSize = 16;
constexpr uint32_t kWhiteTexel = 0xFFFFFFFF;

// Draws white squares on red and reads back which of them came. Squares are numbered by rows from
// the upper left, and square i has the vertices from 6 * i to 6 * i + 5, so a picture tells which
// vertices a draw took.
class BufferDraws : public DeviceTest {
protected:
    BufferDraws() {
        drawing.SetShaders(kPassPosition, kWhitePixels);
        device.ClearRenderTargetView(drawing.view, kRed.data());
    }

    // A square of 4 x 4 pixels at each of these places, counted in squares. Its six vertices are in one buffer.
    void SetSquares(UINT count) {
        std::vector<Vertex> vertices;
        for (UINT i = 0; i < count; ++i) {
            // Square 6 is in column 2 and row 1: left is 0 and top is 0.5, which is pixel 8 across
            // and 4 down.
            const UINT column = i % 4, row = i / 4;
            const float left = -1 + static_cast<float>(column) / 2, top = 1 - static_cast<float>(row) / 2;
            const float right = left + 0.5f, bottom = top - 0.5f;
            // Two triangles that turn the same way, so culling can't take just one of them.
            for (const auto& [x, y] :
                 {std::pair{left, top}, {right, top}, {left, bottom}, {left, bottom}, {right, top}, {right, bottom}})
                vertices.push_back({x, y});
        }
        drawing.SetVertices(vertices);
    }

    // Which squares are white; all others have to be red.
    std::vector<UINT> Drawn() {
        const Pixels picture = drawing.Picture();
        std::vector<UINT> drawn;
        for (UINT i = 0; i < 16; ++i) {
            // The upper left pixel stands for its square: for square 6 that is 4 * 16 + 8 = 72.
            const uint32_t texel = picture[i / 4 * 4 * kSize + i % 4 * 4];
            if (texel == kWhiteTexel) drawn.push_back(i);
            // The other pixels have to match it, so a square that is only partly covered fails the
            // test.
            for (UINT pixel = 0; pixel < 16; ++pixel)
                EXPECT_EQ(picture[(i / 4 * 4 + pixel / 4) * kSize + i % 4 * 4 + pixel % 4], texel);
        }
        return drawn;
    }

    Drawing drawing{device, kSize, kSize};
};
ON_BOTH_FAMILIES(BufferDraws);

using testing::ElementsAre;
using testing::IsEmpty;

TEST_P(BufferDraws, TakeArgumentsFromABuffer) {
    SetSquares(16);
    // Eight dwords. From byte 16 they read as 12 vertices, 1 instance, first vertex 18: squares 3
    // and 4.
    const std::vector<UINT> arguments = {0, 0, 0, 0, 12, 1, 18, 0};
    const auto buffer = CreateBuffer(device, arguments, kVertices);
    device.DrawInstancedIndirect(buffer, 16);
    // From byte 20 only 12 of the 16 bytes that a draw takes are left, and it must add no square.
    device.DrawInstancedIndirect(buffer, 20);  // reaches behind the end
    EXPECT_THAT(Drawn(), ElementsAre(3, 4));

    std::vector<uint16_t> indices(96);
    // Each index is its own number, so only the arguments move the draw.
    for (uint16_t i = 0; i < 96; ++i) indices[i] = i;
    device.IaSetIndexBuffer(CreateBuffer(device, indices, kIndices), DXGI_FORMAT_R16_UINT, 0);
    device.ClearRenderTargetView(drawing.view, kRed.data());
    // Six indices from the 12th, with 6 added to each, give vertices 18 to 23: square 3.
    device.DrawIndexedInstancedIndirect(CreateBuffer(device, std::vector<UINT>{6, 1, 12, 6, 0}, kVertices), 0);
    EXPECT_THAT(Drawn(), ElementsAre(3));
}

// Through the view that both of them have.
TEST_P(BufferDraws, ReadWhatTheOneBeforeHasStored) {
    const RawBuffer stored = CreateRaw(device, {0});
    // The view takes slot 1, behind the target in slot 0, and stays bound for both draws.
    device.SetRenderTargets(&drawing.view, 1, 7, {}, &stored.write, nullptr, 1, 1, 1, 1);
    SetSquares(2);
    device.PsSetShader(device.Create(ShaderFromText(R"(
        ps_5_0
        dcl_uav_raw u1
        dcl_output o0.xyzw
        store_raw u1.x, l(0), l(1.0)
        mov o0, l(1.0)
        ret
    )")));
    device.Draw(6, 0);
    device.PsSetShader(device.Create(ShaderFromText(R"(
        ps_5_0
        dcl_uav_raw u1
        dcl_output o0.xyzw
        ld_raw r0.x, l(0), u1.x
        mov o0, r0.xxxx
        ret
    )")));
    // Takes its colour from what the first draw stored. Had it read the initial 0, square 1 would
    // be black and missing from the list.
    device.Draw(6, 6);
    EXPECT_THAT(Drawn(), ElementsAre(0, 1));
}

// --- many at once ----------------------------------------------------------------------------------------------------

class MultiDraws : public BufferDraws {
protected:
    // Five dwords, the length of an indexed draw's arguments. For a plain draw the fifth is only
    // padding.
    static constexpr UINT kStride = 20;

    MultiDraws() {
        SetSquares(16);
        std::vector<UINT> records;
        // 40 records for 16 squares: record i draws square i % 16, so record 39, the last one,
        // draws square 7.
        for (UINT i = 0; i < 40; ++i) records.insert(records.end(), {6, 1, i % 16 * 6, 0, 0});
        arguments = CreateBuffer(device, records, kVertices);
        // The tests read the count at byte 4, which is 2.
        counts = CreateBuffer(device, std::vector<UINT>{0, 2, 20}, kVertices);
    }

    // Only leaves the request with the driver. No square appears before Trigger.
    void Ask(D3D10DDI_HRESOURCE buffer, const DrawRequest& request, UINT bytes = 0) {
        AskForDraws(device, buffer, request, bytes);
    }
    // The call that carries a request out; its own arguments would draw the last square.
    void Trigger() { device.DrawInstancedIndirect(arguments, 15 * kStride); }

    D3D10DDI_HRESOURCE arguments, counts;
};
// The family's name ends each test's name in place of a number.
INSTANTIATE_TEST_SUITE_P(, MultiDraws, testing::ValuesIn(host::kFamilies),
                         [](const auto& family) { return std::string(host::NameOf(family.param)); });

TEST_P(MultiDraws, DrawAsManyAsAskedFor) {
    // In "many", records 0, 2, ... 32 are drawn, and those from 16 on repeat earlier squares. "As
    // a buffer says" takes two requests, one for the arguments and one for the count: the buffer
    // holds 2, below the limit of 8. "Behind the end" has room for record 39 but not for the next.
    // An empty list means that the request took the place of Trigger's own draw and drew nothing,
    // while an unknown kind leaves that draw as it is.
    const struct {
        const char* name;
        std::vector<std::pair<bool, DrawRequest>> requests;  // of the counts, or of the arguments
        std::vector<UINT> drawn;
    } kCases[] = {
        {"a few", {{false, {.count = 3, .offset = kStride, .stride = kStride}}}, {1, 2, 3}},
        {"another tag", {{false, {.tag = "KLVXEXTNSTATEOBJ", .count = 1, .stride = kStride}}}, {0}},
        {"many", {{false, {.count = 17, .offset = 0, .stride = 2 * kStride}}}, {0, 2, 4, 6, 8, 10, 12, 14}},
        {"as a buffer says",
         {{false, {.code = 0x40045, .stride = kStride}}, {true, {.code = 0x40045, .part = 1, .count = 8, .offset = 4}}},
         {0, 1}},
        {"many, as a buffer says",
         {{false, {.code = 0x40045, .stride = kStride}},
          {true, {.code = 0x40045, .part = 1, .count = 30, .offset = 4}}},
         {0, 1}},
        {"none", {{false, {.count = 0, .stride = kStride}}}, {}},
        {"another kind while one waits",
         {{false, {.count = 1, .stride = kStride}}, {false, {.code = 0x40044, .count = 2, .stride = kStride}}},
         {0}},
        {"a kind that nobody knows", {{false, {.code = 0x40047, .count = 1, .stride = kStride}}}, {15}},
        {"behind the end", {{false, {.count = 2, .offset = 39 * kStride, .stride = kStride}}}, {7}},
        {"between two dwords", {{false, {.count = 2, .offset = kStride + 2, .stride = kStride}}}, {}},
        {"many between two dwords", {{false, {.count = 20, .stride = kStride + 2}}}, {}},
    };
    for (const auto& [name, requests, drawn] : kCases) {
        SCOPED_TRACE(name);
        device.ClearRenderTargetView(drawing.view, kRed.data());
        for (const auto& [ofCounts, request] : requests) Ask(ofCounts ? counts : arguments, request);
        Trigger();
        EXPECT_EQ(Drawn(), drawn);
        // Without a new clear, the second call adds its own square 15 to the picture.
        Trigger();  // nothing waits any more
        std::vector<UINT> withLast = drawn;
        // Square 15 may be there already, as after the unknown kind. It is the highest number, so
        // at the end it keeps the list in order.
        if (withLast.empty() || withLast.back() != 15) withLast.push_back(15);
        EXPECT_EQ(Drawn(), withLast);
    }
}

// The box of a small buffer's update is shorter than the request that comes with it.
TEST_P(MultiDraws, ComeWithSmallBuffers) {
    // Two records of 16 bytes, with first vertices 0 and 12: squares 0 and 2.
    const auto buffer = CreateBuffer(device, std::vector<UINT>{6, 1, 0, 0, 6, 1, 12, 0}, kVertices);
    Ask(buffer, {.count = 2, .stride = 16}, 32);
    Trigger();
    EXPECT_THAT(Drawn(), ElementsAre(0, 2));
}

// What is too short to be a request, or part of other contents, is written like anything else.
TEST_P(MultiDraws, OtherUpdatesKeepTheirContents) {
    const std::vector<UINT> request = DrawRequest{.count = 1, .stride = kStride}.Dwords();
    LastBytes memory;
    for (const INT bytes : {28, 32, 56}) {
        SCOPED_TRACE(bytes);
        const auto buffer = CreateBuffer(device, std::vector<UINT>(16), kVertices);
        const D3D10_DDI_BOX box{0, 0, 0, bytes, 1, 1};
        device.Update(buffer, memory.Put(request.data(), bytes), 0, 0, 0, &box);
        device.Finish();
        std::vector<UINT> written = device.Contents(buffer);
        // The buffer has 64 bytes, but only the updated ones count: 28 bytes are 7 dwords.
        written.resize(bytes / sizeof(UINT));
        EXPECT_TRUE(std::ranges::equal(written, std::span(request).first(written.size())));
    }
    // Draws only its own square, so none of the three updates was taken for a request.
    Trigger();
    EXPECT_THAT(Drawn(), ElementsAre(15));
}

// The dispatch still waits to be submitted when the number is read, by the CPU or by the GPU.
TEST_P(MultiDraws, CountWhatADispatchHasWritten) {
    const RawBuffer three = CreateRaw(device, std::vector<uint32_t>(16, 3));
    device.CsSetShader(device.Create(ShaderFromText(kAddNumbers)));
    device.CsSetShaderResources(0, 1, &three.read);
    // Both limits are above 3, so the number that the dispatch writes decides.
    for (const UINT most : {8, 30}) {
        SCOPED_TRACE(most);
        const RawBuffer written = CreateRaw(device, std::vector<uint32_t>(16, 0));
        device.ClearRenderTargetView(drawing.view, kRed.data());
        device.CsSetUnorderedAccessViews(0, 1, &written.write, nullptr);
        Ask(arguments, {.code = 0x40045, .stride = kStride});
        // At this point the buffer still holds 0. The dispatch comes after the request and before
        // Trigger, so a count read too early would draw nothing.
        Ask(written.buffer, {.code = 0x40045, .part = 1, .count = most});
        device.Dispatch(1, 1, 1);
        Trigger();
        EXPECT_THAT(Drawn(), ElementsAre(0, 1, 2));
    }
}

// The GPU works out many draws by a kernel, whose threads have their constants where the draws' are.
TEST_P(MultiDraws, FindTheirConstantsThoughNoneWereBound) {
    // Adds a constant to each position. An unbound buffer reads as zero, so the squares stay in
    // place, while constants from a wrong place would move them.
    constexpr std::string_view kMoved = R"(
        vs_5_0
        dcl_constantbuffer cb0[1], immediateIndexed
        dcl_input v0.xyzw
        dcl_output_siv o0.xyzw, position
        add o0, v0, cb0[0]
        ret
    )";
    drawing.SetShaders(kMoved, kWhitePixels);
    // Every second record from 0, and then from 1: the even squares, then the odd ones, 16
    // together.
    for (const UINT first : {0, 1}) {
        Ask(arguments, {.count = 16, .offset = first * kStride, .stride = 2 * kStride});
        Trigger();
    }
    EXPECT_EQ(Drawn().size(), 16);
}

TEST_P(MultiDraws, GoWithTheirBuffer) {
    const auto buffer = CreateBuffer(device, std::vector<UINT>{6, 1, 0, 0}, kVertices);
    Ask(buffer, {.count = 1, .stride = 16});
    // The request still waits when its buffer goes and must go with it, so Trigger is left with
    // its own draw.
    device.Destroy(buffer);
    Trigger();
    EXPECT_THAT(Drawn(), ElementsAre(15));
}

}  // namespace
