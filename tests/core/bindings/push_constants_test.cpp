// What a stage finds in its registers, as the CPU copies it there.
#include "driver/core/bindings/push_constants.h"
#include "driver/core/bindings/bindings.h"
#include "driver/core/bindings/constant_buffers.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/hardware/commands/constants.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/resources/resource.h"
#include "driver/core/shaders/shader_object.h"
#include "tests/colors.h"
#include "tests/core/core_test.h"
#include "tests/drawing.h"

#include <numeric>

namespace CORE {
namespace {

// Fills in by hand what a vertex shader would ask to have pushed, emits the constants as a draw
// would, and reads back the registers that the command points to.
class SUITE(PushConstants) : public CoreTest {
protected:
    static constexpr Stage kStage = Stage::Vertex;
    static constexpr uint32_t kDwords = 64;

    // As a draw does it. The registers of the stage's first buffer.
    std::vector<uint32_t> Registers() {
        // State goes out first. The marks then leave this stage's ranges as the only thing to
        // prepare, without the driver's own constants.
        core.live.Send(core, StateGroup::VsConstants);
        core.marks.cbRangesDirty = MaskOf(kStage);
        core.marks.driverConstantsDirty = 0;
        EXPECT_EQ(PrepareConstants(core, MaskOf(kStage)), S_OK);
        core.live.Send(core, StateGroup::VsConstants);  // waiting may have taken a flush
        // Set again, because a flush in between may have changed the marks.
        core.marks.cbRangesDirty = MaskOf(kStage);
        core.marks.driverConstantsDirty = 0;
        EXPECT_EQ(EnsureSpace(core, PushConstantNeed(core, kStage)), S_OK);
        EmitPushConstants<kStage>(core);
        // The command is the last eleven dwords of the stream. Of these, the low half of the
        // second is the register count, and the fourth is the offset in the dynamic heap.
        const uint32_t* const command = stream.next - 11;
        // Bits 8 to 15 may differ from those of the default command and are left out.
        EXPECT_EQ(command[0] & 0xFFFF00FF, CORE::PushConstants{kStage}.Dwords()[0]);
        std::vector<uint32_t> registers((command[1] & 0xFFFF) * kConstantRegisterBytes / sizeof(uint32_t));
        std::memcpy(registers.data(), core.commands.dynamicHeap.cpu + command[3], registers.size() * sizeof(uint32_t));
        return registers;
    }

    // Refers to the device's own state. What a test points it to has to outlive the calls of
    // Registers.
    PushedConstants& pushed = core.bindings.At(kStage).pushed;
};

TEST_F(SUITE(PushConstants), ComeInTheirOrder) {
    std::array<uint32_t, kDwords> contents;
    std::iota(contents.begin(), contents.end(), 100);
    const auto buffer =
        device.Create(host::Buffer{.size = sizeof contents, .bind = D3D10_DDI_BIND_CONSTANT_BUFFER}, contents.data());
    // The binding shows constants 2 to 5 of the buffer, so its vector 0 begins at dword 8, which
    // holds 108.
    const UINT first = 2, count = 4;
    device.VsSetConstantBuffers(3, 1, &buffer, &first, &count);

    constexpr std::array<uint32_t, 8> kOwn = {1, 2, 3, 4, 5, 6, 7, 8};
    // Slot 3 shows four vectors, so its vector 4 lies outside, and nothing is bound at slot 5.
    constexpr PushedVector kVectors[] = {{3, 3}, {3, 4}, {5, 0}, {3, 0}};  // the second and third lead nowhere
    core.bindings.outputs.samples = 4;
    pushed.hasSampleCount = true;
    pushed.own = kOwn;
    const ConstantPieces pieces(kVectors);
    pushed.vectors = kVectors;
    pushed.pieces = &pieces;
    // First the sample count, filled up to a register of eight dwords, then the shader's own
    // eight, then the vectors. Vector 3 is constant 5 of the buffer: dwords 20 to 23, holding 120
    // to 123.
    std::vector<uint32_t> expected = {4, 0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 120, 121, 122, 123};
    // Eight zeros for the two vectors that lead nowhere.
    expected.resize(28);
    for (uint32_t i = 0; i < 4; ++i) expected.push_back(108 + i);
    EXPECT_EQ(Registers(), expected);

    pushed = {};
    EXPECT_THAT(Registers(), testing::IsEmpty());
}

// The buffer's contents are on their way through the GPU, and too many for it to copy them.
TEST_F(SUITE(PushConstants), WaitForWhatTheGpuWrites) {
    adapter.kernel.SetGpuPace(host::Pace::Late);
    const auto buffer = device.Create(host::Buffer{.size = 256, .bind = D3D10_DDI_BIND_CONSTANT_BUFFER});
    device.VsSetConstantBuffers(0, 1, &buffer, nullptr, nullptr);
    std::array<PushedVector, 16> vectors;
    uint16_t offset = 0;
    // Together the sixteen vectors cover all 256 bytes of the buffer.
    for (PushedVector& vector : vectors) vector = {0, offset++};
    const ConstantPieces pieces(vectors);
    pushed.vectors = vectors;
    pushed.pieces = &pieces;
    // Every round stores another value, so reading too early would give that of the round before.
    for (uint32_t value = 1; value < 4; ++value) {
        GpuAllocation& memory = ResourceFrom(buffer)->main;
        PromiseAll();
        // The store below goes straight into the stream, so the batch has to be told of the memory
        // by hand.
        ReferenceAllocation(core, memory, true);
        stream.Write(MiStoreQword{AddressOf(memory), value, IsGlobalAddress(core, MemoryUsage::FenceStore)});
        EXPECT_EQ(Registers()[0], value);
    }
}

// Pixels add a colour that the GPU has written to one that the CPU brings for every draw.
class SUITE(ComputedConstants) : public CoreTest {
protected:
    // The drawing is one row of this many pixels, and each draw fills one of them.
    static constexpr UINT kPixels = 300;

    SUITE(ComputedConstants)() {
        // A triangle larger than the viewport, so that it covers all of it.
        drawing.SetVertices({{-1, 1}, {3, 1}, {-1, -3}});
        const auto pixels = device.Create(ShaderFromText(R"(
            ps_5_0
            dcl_constantbuffer cb0[1], immediateIndexed
            dcl_constantbuffer cb1[3], immediateIndexed
            dcl_output o0.xyzw
            add o0, cb0[0], cb1[2]
            ret
        )"));
        device.VsSetShader(device.Create(ShaderFromText(kPassPosition)));
        device.PsSetShader(pixels);
        WaitForBestProgram(core, *ShaderFrom(pixels));
        device.PsSetConstantBuffers(1, 1, &computed, nullptr, nullptr);
        // The setup is finished before the GPU is made late, so only the work of the tests
        // themselves is delayed.
        device.Finish();
        adapter.kernel.SetGpuPace(host::Pace::Late);
    }

    // Has the GPU copy one of two prepared buffers over the constants, so the CPU doesn't know the
    // new contents when it draws. The blue has no alpha, as the shader adds it to a colour that
    // already has it.
    void Compute(bool isBlue) { device.ResourceCopy(computed, isBlue ? blue : black); }

    // Answers with what the pixel should be.
    uint32_t Draw(UINT pixel, bool isBlue) {
        // Pixels 0, 3, 6 and so on are red, the others green.
        const bool isGreen = pixel % 3;
        const auto color = CreateBuffer(device, std::vector<Color>{isGreen ? kGreen : kRed}, kConstants);
        device.PsSetConstantBuffers(0, 1, &color, nullptr, nullptr);
        const D3D10_DDI_VIEWPORT place{static_cast<float>(pixel), 0, 1, 1, 0, 1};
        device.SetViewports(1, 0, &place);
        device.Draw(3, 0);
        // Blue goes on top of the other colour: red 0xFF0000FF becomes 0xFFFF00FF.
        return (isGreen ? kGreenTexel : kRedTexel) | (isBlue ? 0xFF0000 : 0);
    }

    Drawing drawing{device, kPixels, 1};
    const D3D10DDI_HRESOURCE computed = CreateBuffer(device, std::vector<Color>(3), kConstants),
                             black = CreateBuffer(device, std::vector<Color>(3), kVertices),
                             blue = CreateBuffer(device, std::vector<Color>(3, {0, 0, 1, 0}), kVertices);
};

// Thirty copies alternate with ten draws each: pixels 0 to 9 come without blue, 10 to 19 with it,
// and so on. A draw that used the constants of another copy would have the wrong colour.
TEST_F(SUITE(ComputedConstants), LetNobodyWait) {
    adapter.kernel.KeepSubmissions();
    Pixels expected;
    for (UINT pixel = 0; pixel < kPixels; ++pixel) {
        const bool isBlue = pixel / 10 % 2;
        if (pixel % 10 == 0) Compute(isBlue);
        expected.push_back(Draw(pixel, isBlue));
    }
    // Has to be asked before Picture, which needs the draws carried out. Nothing submitted so far
    // means that no draw had to wait for the GPU.
    EXPECT_THAT(adapter.kernel.TakeSubmissions(), testing::IsEmpty());
    EXPECT_EQ(drawing.Picture(), expected);
}

// The first batch makes the constants blue. The second would make them black but is refused, so
// its copy never happens, and the next draw has to find blue again.
TEST_F(SUITE(ComputedConstants), AreTheOldOnesAfterARefusedBatch) {
    Compute(true);
    Draw(0, true);
    device.Flush(0, 0);
    Compute(false);
    Draw(0, false);
    adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
    device.Flush(0, 0);
    // Makes sure that the refusal really took place.
    EXPECT_THAT(device.TakeErrors(), testing::Not(testing::IsEmpty()));
    const uint32_t expected = Draw(0, true);
    EXPECT_EQ(drawing.Picture()[0], expected);
}

// There is room for few copies by the GPU, and a later batch must not make more of them due than were counted.
TEST_F(SUITE(ComputedConstants), StayDoneAfterARefusedBatch) {
    constexpr UINT kMany = 40;
    std::string text = R"(
        ps_5_0
        dcl_constantbuffer cb0[1], immediateIndexed
        dcl_constantbuffer cb1[3], immediateIndexed
        dcl_constantbuffer cb2[40], immediateIndexed
        dcl_output o0.xyzw
        add r0, cb0[0], cb1[2]
    )";
    // Uses all forty constants, so that the shader needs many of them at once.
    for (UINT i = 0; i < kMany; ++i) text += "add r0, r0, cb2[" + std::to_string(i) + "]\n";
    const auto pixels = device.Create(ShaderFromText(text + "mov o0, r0\nret\n"));
    device.PsSetShader(pixels);
    WaitForBestProgram(core, *ShaderFrom(pixels));
    // They are all zero and leave the sum as it is, so the expected colour is that of the simple
    // shader.
    const std::vector<Color> none(kMany);
    const auto many = CreateBuffer(device, none, kConstants), source = CreateBuffer(device, none, kVertices);
    device.PsSetConstantBuffers(2, 1, &many, nullptr, nullptr);
    device.Finish();

    // This copy is lost with the refused batch. The next draw still uses the buffer, and its batch
    // goes through before the blue is computed and drawn.
    device.ResourceCopy(many, source);
    adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
    device.Flush(0, 0);
    EXPECT_THAT(device.TakeErrors(), testing::Not(testing::IsEmpty()));
    Draw(0, false);
    device.Flush(0, 0);
    Compute(true);
    const uint32_t expected = Draw(0, true);
    EXPECT_EQ(drawing.Picture()[0], expected);
}

}  // namespace
}  // namespace CORE
