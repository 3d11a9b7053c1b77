// The frame of internal passes: what a description may ask for, and what a pass leaves behind.
#include "driver/core/passes/internal_pass.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/hardware/commands/pipe_control.h"
#include "driver/core/hardware/registers.h"
#include "driver/core/passes/clears/target_clear.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/waiting_work.h"
#include "tests/colors.h"
#include "tests/core/core_test.h"
#include "tests/drawing.h"

#include <algorithm>
#include <array>

namespace CORE {
namespace {

// Runs internal passes on a small target and checks their texels, the commands in the submitted
// batches and the state of the core afterwards. Draw takes one pass through its whole life, from
// the rectangle to Finish, and Written submits the open batch and picks commands of one kind out
// of all that was submitted. Tests that count commands depend on this pair: each call of Written
// empties the list, so what came before has to be fetched, or thrown away, ahead of the part that
// is to be counted.
class SUITE(InternalPasses) : public CoreTest {
protected:
    SUITE(InternalPasses)() { adapter.kernel.KeepSubmissions(); }

    HRESULT Draw(const PassDescription& description, const PassRectangle::Attribute& color = {},
                 const PassDepthStencil* depthStencil = nullptr) {
        // The same attribute at all three corners gives the same value in every texel, however it
        // is interpolated.
        const PassRectangle rectangle{0, 0, 8, 8, color, color, color};
        InternalPass pass(core, description);
        pass.SetRectangles({&rectangle, 1});
        if (depthStencil) pass.SetDepthStencil(*depthStencil);
        PassSurface surface{resource.surfaceState, &resource.main, &resource, true};
        pass.Draw({&surface, 1});
        return pass.Finish();
    }

    // The commands of this kind in all batches since the last call, each from its header on.
    std::vector<std::vector<uint32_t>> Written(uint32_t header, size_t dwords) {
        device.Finish();
        std::vector<std::vector<uint32_t>> found;
        for (const host::Submission& batch : adapter.kernel.TakeSubmissions()) {
            // Goes on by one dword after a match, not by the length of the command, so an operand
            // that equals the header would be found as well. The dwords asked for must not reach
            // beyond the end of the batch.
            for (auto at = batch.dwords.begin();
                 (at = std::find(at, batch.dwords.end(), header)) != batch.dwords.end();)
                found.emplace_back(at, at + static_cast<ptrdiff_t>(dwords)), ++at;
        }
        return found;
    }

    const D3D10DDI_HRESOURCE target = device.Create(host::Texture{
        .width = 8, .height = 8, .format = DXGI_FORMAT_R32G32B32A32_UINT, .bind = D3D10_DDI_BIND_RENDER_TARGET});
    Resource& resource = *ResourceFrom(target);
};

TEST_F(SUITE(InternalPasses), DrawWithAndWithoutAttributes) {
    ASSERT_EQ(Draw({.kernel = kClearTargetKernel, .width = 8, .height = 8}, {1, 2, 3, 4}), S_OK);
    device.Finish();
    // A texel has four dwords, so dword 5 is the second channel of texel 1.
    EXPECT_EQ(device.Contents(target)[5], 2u);
    static constexpr PassCommands kPositionsOnly{{.hasAttribute = false}};
    ASSERT_EQ(Draw({.kernel = kClearTargetKernel, .commands = kPositionsOnly, .width = 8, .height = 8}), S_OK);
    device.Finish();
    // The kernel finds zeros where no attribute is given. They have replaced the 1, 2, 3, 4 of the
    // first pass, so this one did draw.
    EXPECT_THAT(device.Contents(target), testing::Each(0u));
}

// Nobody else has to note what a pass writes: neither for draws that read it, nor for copies of compressed texels.
TEST(SUITE(WhatPassesWrite), IsFoundByWhoeverReadsIt) {
    for (const bool compresses : {false, true}) {
        SCOPED_TRACE(compresses ? "compressed" : "plain");
        const SwitchedOn compression{"RenderCompression", compresses};
        OpenedDevice opened;
        host::Device& device = opened.device;
        const auto texture = device.Create(host::Texture{.width = 40, .height = 20, .bind = kTarget | kSampled});
        const auto view = device.Create(host::ShaderResourceView{texture});
        Drawing drawing(device, 40, 20);
        drawing.SetShaders(kPassPosition, kTexelsOfTexture);
        drawing.SetRectangle(-1, 1, 1, -1);
        device.PsSetShaderResources(0, 1, &view);
        // Has the texture read once before the pass, so that the second draw finds the same
        // bindings and only the pass can be the reason to look at the texels anew.
        device.Draw(6, 0);

        Resource& resource = *ResourceFrom(texture);
        ASSERT_EQ(SettleForSurface(opened.core, resource, resource.surfaceState), S_OK);
        // Attributes are handed over as raw bits, so a float target needs the bits of 0.0 and 1.0.
        const PassRectangle::Attribute green = {0, FloatBits(1), 0, FloatBits(1)};
        const PassRectangle all{0, 0, 40, 20, green, green, green};
        InternalPass pass(opened.core, {.kernel = kClearTargetKernel, .width = 40, .height = 20});
        pass.SetRectangles({&all, 1});
        PassSurface surface{resource.surfaceState, &resource.main, &resource, true};
        pass.Draw({&surface, 1});
        ASSERT_EQ(pass.Finish(), S_OK);

        // Nothing is bound again after the pass: the state it replaced has to come back by itself,
        // and its writes have to be visible.
        device.Draw(6, 0);
        EXPECT_THAT(drawing.Picture(), testing::Each(kGreenTexel));
        EXPECT_THAT(ReadPicture(device, texture, drawing.kind), testing::Each(kGreenTexel));
    }
}

#ifndef NDEBUG
TEST_F(SUITE(InternalPasses), SayWhatTheyMiss) {
    const PassRectangle rectangle{0, 0, 8, 8, {}, {}, {}};
    // Leaves the pass without Finish in both cases. The different message for a surface that isn't
    // marked as written shows that this is noticed earlier. Each call dies in a process of its
    // own, so core stays as it was.
    const auto drawOnly = [&](bool isWritten) {
        PassSurface surface{resource.surfaceState, &resource.main, &resource, isWritten};
        InternalPass pass(core, {.kernel = kClearTargetKernel, .width = 8, .height = 8});
        pass.SetRectangles({&rectangle, 1});
        pass.Draw({&surface, 1});
    };
    EXPECT_DEATH(drawOnly(true), "has to be finished");
    EXPECT_DEATH(drawOnly(false), "notes its target");
}
#endif

TEST_F(SUITE(InternalPasses), HandSamplersAndConstantsToTheKernel) {
    static constexpr SamplerRecord kSampler;
    constexpr std::array<ConstantRegister, 2> kConstants = {{{7, 8, 9}}};
    ASSERT_EQ(Draw({.kernel = kClearTargetKernel, .sampler = &kSampler, .constants = kConstants}), S_OK);

    // Has to be read before Written is called, since that submits the batch.
    const std::byte* const heap = core.commands.dynamicHeap.cpu;  // the batch's, until it is submitted
    std::array<uint32_t, 4> sampler;
    std::array<uint32_t, 3> constants;
    const uint32_t end = core.commands.dynamicHeap.used;
    // Taken from the end of the heap: the constants come last, 64 bytes before it, and the sampler
    // 64 bytes before them.
    std::memcpy(sampler.data(), heap + end - 128, sizeof sampler);
    std::memcpy(constants.data(), heap + end - 64, sizeof constants);
    EXPECT_EQ(sampler, kSampler.Dwords());
    EXPECT_THAT(constants, testing::ElementsAre(7, 8, 9));

    // Exactly one such command, and its operand is the offset at which the sampler was just found.
    EXPECT_THAT(Written(0x782F0000, 2), testing::ElementsAre(testing::ElementsAre(0x782F0000, end - 128)));
}

// Depth and stencil are written beside the colours, one slice at a time.
TEST_F(SUITE(InternalPasses), WriteDepthAndStencil) {
    const auto depth = device.Create(host::Texture{.width = 8,
                                                   .height = 8,
                                                   .format = DXGI_FORMAT_D24_UNORM_S8_UINT,
                                                   .bind = D3D10_DDI_BIND_DEPTH_STENCIL,
                                                   .slices = 2});
    constexpr DepthStencilTests kReplace{.depthWrite = true,
                                         .stencilTest = true,
                                         .stencilWrite = true,
                                         .front = {.onPass = 2, .writeMask = 0xFF, .reference = 0x5A}};
    const PassDepthStencil written{.view = *ViewFrom<DepthStencilView>(device.Create(host::DepthStencilView{depth})),
                                   .slice = 1,
                                   .tests = kReplace};
    ASSERT_EQ(Draw({.kernel = kClearTargetKernel, .width = 8, .height = 8, .depth = 0.5f}, {7}, &written), S_OK);
    // Reads 4096 bytes of the stencil memory as dwords, because the tests below look for four
    // stencil bytes at once.
    const auto stencil = ReadBack(ResourceFrom(depth)->depth->stencil, 32 * 32);
    EXPECT_EQ(device.Contents(target)[0], 7u);
    EXPECT_THAT(device.Contents(depth, 0, 0), testing::Each(0u));
    // 0.5 * (2^24 - 1) = 8388607.5, which is rounded to 8388608 = 0x800000.
    EXPECT_THAT(device.Contents(depth, 0, 1), testing::Each(0x800000u));
    // 8 * 8 = 64 bytes of 0x5A make 16 dwords. More of them would mean that the other slice was
    // written too.
    EXPECT_EQ(std::ranges::count(stencil, 0x5A5A5A5Au), 16);
}

// What the application asks for obeys its predicate, and so can't wait until that has changed.
TEST_F(SUITE(InternalPasses), ObeyThePredicate) {
    const auto view = device.Create(host::RenderTargetView{target});
    core.predicationEnabled.Set(core.commands.journal);
    ClearTarget(core, *ViewFrom<RenderTargetView>(view), {1, 1, 1, 1});
    // The pass must leave the predicate in force for what follows it.
    EXPECT_TRUE(core.predicationEnabled);
    core.predicationEnabled.Drop();
    // The clear has to be in the batch as one draw, written while the predicate was set, and not
    // be kept for later.
    EXPECT_EQ(Written(ByFamily(0x7B000105, 0x7B000108), 1).size(), 1u);
    EXPECT_FALSE(resource.waitingClear->IsWaiting());
}

// Modes that only draws can work with are off during a pass.
TEST_F(SUITE(InternalPasses), LeaveAndRestoreTheModesOfDraws) {
    core.modes.lasting.ChangeForGood([](LastingModes& modes) {
        modes.bit5Of7004 = true;
        modes.stencilOptimisation = kFamily == Family::Kin9;
    });
    // The modes are changed by hand above, so this starts the pass with no state marked for
    // rewriting.
    core.marks.stateDirty = 0;
    ASSERT_EQ(Draw({.kernel = kClearTargetKernel}), S_OK);
    EXPECT_TRUE(core.modes.lasting->bit5Of7004);
    // This mode is only switched off, while bit5Of7004 is on again once the pass is over.
    EXPECT_FALSE(core.modes.lasting->stencilOptimisation);
    EXPECT_NE(core.marks.stageDirty & MaskOf(Stage::Pixel), 0u);

    constexpr uint32_t kBit5 = 0x20;
    std::vector<uint32_t> values;
    // A load consists of header, register and value. The upper half of the value names the bits
    // that it changes, so this keeps the loads that change bit 5 and nothing else, whatever their
    // register.
    for (const auto& load : Written(0x11000001, 3))
        if (load[2] >> 16 == kBit5) values.push_back(load[2]);
    std::vector<uint32_t> expected = {kStencilOptimisationOff, kBit5Of7004Off, kBit5Of7004On};
    // On Kin11 the stencil mode was never switched on above, so there is nothing to switch off.
    if (kFamily == Family::Kin11) expected.erase(expected.begin());
    EXPECT_EQ(values, expected);
}

TEST_F(SUITE(InternalPasses), WriteTheStateOfSeveralInARowOnce) {
    static constexpr SamplerRecord kSampler;
    // Four rows: three plain passes, one with a sampler, three plain ones again, and three after a
    // foreign command. Each row writes the command once, which makes 4. Written ends the batch, so
    // the next header is counted from a fresh start.
    const auto countOfRows = [&](uint32_t header) {
        for (int i = 0; i < 3; ++i) EXPECT_EQ(Draw({.kernel = kClearTargetKernel}), S_OK);
        EXPECT_EQ(Draw({.kernel = kClearTargetKernel, .sampler = &kSampler}), S_OK);
        for (int i = 0; i < 3; ++i) EXPECT_EQ(Draw({.kernel = kClearTargetKernel}), S_OK);
        // A command that belongs to no pass ends the row, even though the next pass is like the
        // last.
        stream.Write(SampleMask{});
        // Another width alone must not have these commands written again.
        for (const uint32_t width : {1, 8, 8}) EXPECT_EQ(Draw({.kernel = kClearTargetKernel, .width = width}), S_OK);
        return Written(header, 1).size();
    };
    constexpr uint32_t kPixelStage = 0x7820000A, kBindingTable = 0x782A0000, kVertexBuffer = 0x78080003;
    for (const uint32_t header : {kPixelStage, kBindingTable, kVertexBuffer}) EXPECT_EQ(countOfRows(header), 4u);
}

// The slices of a mip have nothing to do with one another.
TEST_F(SUITE(InternalPasses), WaitOnceForTheMipAbove) {
    ASSERT_EQ(Draw({.kernel = kClearTargetKernel}), S_OK);  // the first has more to set up
    for (const UINT slices : {1, 6}) {
        const auto cube = device.Create(host::Texture{
            .width = 16, .height = 16, .bind = D3D10_DDI_BIND_SHADER_RESOURCE, .mips = 4, .slices = slices});
        // The result doesn't matter; the call throws away what creating the texture has written.
        Written(0, 1);
        device.GenMips(device.Create(host::ShaderResourceView{cube}));
        constexpr uint32_t kAllCaches = RenderTargetFlush | DepthCacheFlush | DataCacheFlush;
        const auto flushes = std::ranges::count_if(
            Written(0x7A000004, 2), [](const auto& control) { return (control[1] & kAllCaches) == kAllCaches; });
        // Mip 1 reads mip 0, which no pass has written, so it waits for nothing. Waiting for each
        // slice would give a higher number with 6 slices than with 1.
        EXPECT_EQ(flushes, 3) << slices << " slices";  // for the last two mips, and at the end
    }
}

// Kin11 looks at the surface state of a target again only when it is told to.
TEST_F(SUITE(InternalPasses), FlushWhatTheGpuKnowsOfOtherTargets) {
    const auto flushes = [&] {
        constexpr uint32_t kFlush = 0x5002, kAddressType = 1 << 24;
        // The bit for the kind of address is masked out, as it may differ between otherwise equal
        // commands.
        return std::ranges::count(Written(0x7A000004, 2), kFlush,
                                  [](const auto& control) { return control[1] & ~kAddressType; });
    };
    ASSERT_EQ(Draw({.kernel = kClearTargetKernel}), S_OK);
    EXPECT_EQ(flushes(), ByFamily(0, 1));
    // The first two values change nothing, but 0 to 1 and 1 to 0 do, which makes two flushes on
    // Kin11. The batch that flushes() has ended in between must not cost another.
    for (const uint32_t other : {0, 0, 1, 0}) {
        resource.surfaceState.Set<surface::kMinimumLod>(other);
        ASSERT_EQ(Draw({.kernel = kClearTargetKernel}), S_OK);
    }
    EXPECT_EQ(flushes(), ByFamily(0, 2));
}

// The same goes for the value that blocks of a target are cleared to.
TEST_F(SUITE(InternalPasses), TellTheGpuOfNewClearValues) {
    const host::Texture withMips{.width = 150, .height = 70, .bind = D3D10_DDI_BIND_RENDER_TARGET, .mips = 2};
    const auto view = device.Create(host::RenderTargetView{device.Create(withMips)});  // its clears don't wait
    // Returns only the flushes of this one clear, because Written leaves none behind for the next
    // call.
    const auto flushesOfClear = [&](const Color& color) {
        device.ClearRenderTargetView(view, color.data());
        return std::ranges::count(Written(0x7A000004, 2), 0x01000404u, [](const auto& control) { return control[1]; });
    };
    // Not counted, since the first clear may have more to set up. The second one with the same
    // colour gives the usual number, and a new colour may add one flush on Kin11, just once.
    flushesOfClear(kRed);
    const auto usual = flushesOfClear(kRed);
    EXPECT_EQ(flushesOfClear(kGreen), usual + ByFamily(0, 1));
    EXPECT_EQ(flushesOfClear(kGreen), usual);
}

}  // namespace
}  // namespace CORE
