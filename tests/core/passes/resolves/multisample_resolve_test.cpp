// A resolve takes the mean of the samples, which are put into memory one by one.
#include "driver/adapter/adapter.h"
#include "driver/core/passes/settling.h"
#include "tests/colors.h"
#include "tests/core/core_test.h"
#include "tests/resource_flags.h"

namespace CORE {
namespace {

// Resolves multisampled textures and compares the result with means worked out on the CPU.
// FillSamples puts a known value into each sample through the layout code, so the tests of plain
// memory depend on no pass for their input. The tests of cleared blocks run with compression on a
// device of their own: they let clears fill the source, check that the target takes over the notes
// of cleared blocks instead of texels, and have submissions refused at awkward moments. There,
// SettleMemory has to come before the final reading, as cleared blocks don't show in memory until
// then.
class SUITE(Resolves) : public CoreTest {
protected:
    static constexpr uint32_t kWidth = 21, kHeight = 10;
    static constexpr UINT kAllInMemory = kTarget | D3D11_DDI_BIND_VIDEO_ENCODER;  // there is no auxiliary surface

    // Equals (texel + 1) * sample, so sample 0 is zero everywhere and the mean of n samples is
    // (texel + 1) * (n - 1) / 2. For texel 9 and 4 samples: 0, 10, 20 and 30, with a mean of 15.
    static float ValueOf(uint32_t sample, uint32_t texel) { return static_cast<float>(texel * sample + sample); }

    // Another value in every sample.
    void FillSamples(Resource& resource) {
        GpuAllocation& memory = resource.main;
        ASSERT_EQ(LockAllocationForCpu(core, LockFlags::Write, memory), S_OK);
        for (uint32_t sample = 0; sample < resource.desc.sampleCount; ++sample) {
            std::vector<float> texels(kWidth * kHeight);
            for (uint32_t i = 0; i < texels.size(); ++i) texels[i] = ValueOf(sample, i);
            const LayoutRectangle all{.sample = sample, .rowBytes = kWidth * 4, .rows = kHeight};
            // The layout code finds the place of each sample, so the test needn't know how samples
            // are arranged.
            ASSERT_TRUE(core.adapter.layouts->WriteRows(*memory.layout, memory.cpuAddress, all, texels.data(),
                                                        kWidth * sizeof(float)));
        }
    }
};

TEST_F(SUITE(Resolves), WriteTheMeanOfAllSamples) {
    const auto target = device.Create(host::Texture{.width = kWidth * 2,
                                                    .height = kHeight * 2,
                                                    .format = DXGI_FORMAT_R32_FLOAT,
                                                    .bind = kTarget,
                                                    .mips = 2,
                                                    .slices = 2});
    for (const UINT samples : {2, 4, 8, 16}) {
        const auto source = device.Create(host::Texture{.width = kWidth,
                                                        .height = kHeight,
                                                        .format = DXGI_FORMAT_R32_FLOAT,
                                                        .bind = kAllInMemory,
                                                        .samples = samples});
        FillSamples(*ResourceFrom(source));
        // Subresource 3 is mip 1 of slice 1, as 1 * 2 + 1 = 3, and that mip has the 21 x 10 texels
        // of the source.
        device.ResourceResolveSubresource(target, 3, source, 0, DXGI_FORMAT_R32_FLOAT);
        device.Finish();
        // The target is the same in all rounds, but the factors 0.5, 1.5, 3.5 and 7.5 differ, so
        // texels left from an earlier round would be noticed.
        const auto resolved = device.Contents<float>(target, 1, 1);
        for (uint32_t i = 0; i < resolved.size(); ++i) {
            float sum = 0;
            for (uint32_t sample = 0; sample < samples; ++sample) sum += ValueOf(sample, i);
            ASSERT_FLOAT_EQ(resolved[i], sum / static_cast<float>(samples)) << samples << " samples, texel " << i;
        }
        // Mip 1 of the other slice must not be touched.
        EXPECT_THAT(device.Contents<float>(target, 1, 0), testing::Each(0.0f));
    }
}

// DXGI's copies of whole pictures keep the samples; others have the means in all of them.
TEST_F(SUITE(Resolves), AreLeftOutWhereSamplesCanStay) {
    const host::Texture texture{
        .width = kWidth, .height = kHeight, .format = DXGI_FORMAT_R32_FLOAT, .bind = kAllInMemory, .samples = 4};
    const auto source = device.Create(texture), target = device.Create(texture);
    FillSamples(*ResourceFrom(source));
    // Takes a plain function pointer, which ValueOf and a lambda without captures both fit.
    const auto expectSamples = [&](float (*expected)(uint32_t, uint32_t)) {
        device.Finish();
        GpuAllocation& memory = ResourceFrom(target)->main;
        ASSERT_EQ(LockAllocationForCpu(core, LockFlags::Read, memory), S_OK);
        for (uint32_t sample = 0; sample < texture.samples; ++sample) {
            std::vector<float> texels(kWidth * kHeight);
            const LayoutRectangle all{.sample = sample, .rowBytes = kWidth * 4, .rows = kHeight};
            ASSERT_TRUE(core.adapter.layouts->ReadRows(*memory.layout, memory.cpuAddress, all, texels.data(),
                                                       kWidth * sizeof(float)));
            for (uint32_t i = 0; i < texels.size(); ++i)
                ASSERT_FLOAT_EQ(texels[i], expected(sample, i)) << "sample " << sample << ", texel " << i;
        }
    };
    DXGI_DDI_ARG_BLT blt{.hDstResource = target,
                         .DstRight = kWidth,
                         .DstBottom = kHeight,
                         .hSrcResource = source,
                         .Rotate = DXGI_DDI_MODE_ROTATION_IDENTITY};
    EXPECT_EQ(device.dxgi.Blt(blt), S_OK);
    expectSamples(ValueOf);
    blt.Flags = kBltConvert;
    EXPECT_EQ(device.dxgi.Blt(blt), S_OK);
    // (0 + 1 + 2 + 3) / 4 = 1.5, now the same in all four samples.
    expectSamples([](uint32_t, uint32_t texel) { return static_cast<float>(texel + 1) * 1.5f; });
}

// Memory below cleared blocks keeps what it held.
TEST(SUITE(ResolvesOfClearedBlocks), LeaveThemClearedInTheTarget) {
    const SwitchedOn compression{"RenderCompression"};
    OpenedDevice opened;
    host::Device& device = opened.device;
    constexpr UINT kColumns = 40, kLines = 20, kSlice = 1;
    constexpr D3D10_DDI_RECT kPart{3, 2, 20, 9};
    // Columns 3 to 19 and rows 2 to 8, widened to blocks of 8 x 4, become columns 0 to 23 and rows
    // 0 to 11, which makes 288 texels.
    constexpr ptrdiff_t kTexelsOfItsBlocks = 24 * 12;
    const host::Texture single{
        .width = 2 * kColumns, .height = 2 * kLines, .bind = kTarget | kSampled, .mips = 2, .slices = 2};
    for (const UINT samples : {2, 4, 8, 16}) {
        for (const bool isWhole : {true, false}) {
            SCOPED_TRACE(testing::Message() << samples << " samples, " << (isWhole ? "all" : "partly") << " cleared");
            const auto target = device.Create(single);
            const auto source = device.Create(host::Texture{
                .width = kColumns, .height = kLines, .bind = kTarget | kSampled, .slices = 2, .samples = samples});
            const auto view = device.Create(host::RenderTargetView{source});
            device.ClearRenderTargetView(view, kGreen.data());
            // Covers some blocks only in part, so they hold both colours and can no longer count
            // as cleared.
            if (!isWhole) device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, kRed.data(), &kPart, 1);
            device.ResourceResolveSubresource(target, kSlice * single.mips + 1, source, kSlice, single.format);
            device.Finish();
            // Cleared blocks must not be written as texels, so their memory still reads zero: all
            // 800 texels, or 800 - 288 = 512 when the red part has to be resolved. Its blocks are
            // written whole, with the green texels around the red ones.
            EXPECT_EQ(std::ranges::count(device.Contents(target, 1, kSlice), 0u),
                      kColumns * kLines - (isWhole ? 0 : kTexelsOfItsBlocks));

            ASSERT_EQ(SettleMemory(opened.core, *ResourceFrom(target)), S_OK);
            device.Finish();
            const auto texels = device.Contents(target, 1, kSlice);
            for (INT i = 0; i < INT(texels.size()); ++i) {
                const INT x = i % INT(kColumns), y = i / INT(kColumns);
                // Right and bottom are exclusive, as in the rectangle that was cleared.
                const bool isRed = !isWhole && x >= kPart.left && x < kPart.right && y >= kPart.top && y < kPart.bottom;
                ASSERT_EQ(texels[i], isRed ? kRedTexel : kGreenTexel) << x << ", " << y;
            }
            EXPECT_THAT(device.Contents(target, 1, 0), testing::Each(0u));
        }
    }
}

// The batch is full, and refused.
TEST(SUITE(ResolvesOfClearedBlocks), WriteAllOfATargetThatCannotBeCleared) {
    const SwitchedOn compression{"RenderCompression"};
    OpenedDevice opened;
    host::Device& device = opened.device;
    const host::Texture single{.width = 40, .height = 20, .bind = kTarget | kSampled};
    host::Texture multisampled = single;
    multisampled.samples = 4;
    const auto target = device.Create(single), other = device.Create(single), source = device.Create(multisampled);
    const auto clear = [&](D3D10DDI_HRESOURCE texture) {
        const auto view = device.Create(host::RenderTargetView{texture});
        device.ClearRenderTargetView(view, kGreen.data());
        // Has the clear written now, so that it is in the batch before the test goes on.
        ASSERT_EQ(SettleForSurface(opened.core, *ResourceFrom(texture), ResourceFrom(texture)->surfaceState), S_OK);
    };
    clear(source);
    // Submits the clear of the source, so that the refusal below can't take it away.
    device.Finish();
    // Gives the open batch some work that may be lost without harm to source or target.
    clear(other);
    StateHeap& heap = opened.core.commands.dynamicHeap;
    opened.PromiseAll();
    // Uses up the dynamic heap, so the resolve can't go on in this batch and has to submit it
    // first.
    heap.Take(heap.Room(), 1);

    opened.adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
    device.ResourceResolveSubresource(target, 0, source, 0, single.format);
    // Nothing may be left to fail: the refusal did happen during the resolve.
    EXPECT_EQ(opened.adapter.kernel.CancelFailures(), 0u);
    EXPECT_THAT(device.TakeErrors(), testing::ElementsAre(E_OUTOFMEMORY));
    ASSERT_EQ(SettleMemory(opened.core, *ResourceFrom(target)), S_OK);
    device.Finish();
    // The target must be complete although the batch was refused, be it by written texels or by
    // cleared blocks.
    EXPECT_THAT(device.Contents(target), testing::Each(kGreenTexel));
}

// Each pass may have to begin a batch, and any of them may be refused.
TEST(SUITE(ResolvesOfClearedBlocks), HappenWholeOrNotAtAll) {
    const SwitchedOn compression{"RenderCompression"};
    OpenedDevice opened;
    host::Device& device = opened.device;
    const host::Texture single{.width = 40, .height = 20, .bind = kTarget | kSampled};
    host::Texture multisampled = single;
    multisampled.samples = 4;
    const auto source = device.Create(multisampled);
    const auto view = device.Create(host::RenderTargetView{source});
    // Half of the 800 texels become red, so a full resolve gives 400 of each colour.
    constexpr D3D10_DDI_RECT kHalf{0, 0, 40, 10};
    device.ClearRenderTargetView(view, kGreen.data());
    device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, kRed.data(), &kHalf, 1);
    // A budget this small lets each pass find the batch over its limit, so that the resolve is
    // spread over several submissions.
    opened.core.commands.batchMemoryBudget = 1;
    for (uint32_t nth = 1; nth <= 4; ++nth) {
        // A new target for each round, as texels from an earlier one would hide a resolve that is
        // missing.
        const auto target = device.Create(single);
        // Submits all earlier work, so that nth counts only submissions from the resolve on, and
        // the clears of the source can't be lost.
        device.Finish();
        opened.adapter.kernel.FailCall(host::KernelCall::SubmitCommand, nth, E_OUTOFMEMORY);
        device.ResourceResolveSubresource(target, 0, source, 0, single.format);
        device.Finish();
        // There may be fewer than nth submissions; a failure still pending would hit the settling
        // below.
        opened.adapter.kernel.CancelFailures();
        device.TakeErrors();
        ASSERT_EQ(SettleMemory(opened.core, *ResourceFrom(target)), S_OK);
        device.Finish();
        const auto texels = device.Contents(target);
        const auto greenOnes = std::ranges::count(texels, kGreenTexel), redOnes = std::ranges::count(texels, kRedTexel);
        // Both 400 or both 0. With 400 green and no red texels, say, the cleared blocks would have
        // arrived without the rest.
        EXPECT_TRUE(greenOnes == redOnes && (redOnes == 0 || redOnes == 400))
            << nth << ": " << greenOnes << " and " << redOnes;
    }
}

TEST_F(SUITE(Resolves), LeaveOutSourcesOfOneSample) {
    const host::Texture texture{.width = 8, .height = 8, .bind = kTarget};
    const std::vector<uint32_t> red(8 * 8, kRedTexel);
    // 32 is the length of a row: 8 texels of 4 bytes.
    const D3D10_DDIARG_SUBRESOURCE_UP contents{red.data(), 32, 0};
    const auto target = device.Create(texture);
    device.ResourceResolveSubresource(target, 0, device.Create(texture, {&contents, 1}), 0, texture.format);
    device.Finish();
    // Red would mean that the resolve had fallen back to a plain copy.
    EXPECT_THAT(device.Contents(target), testing::Each(0u));
}

}  // namespace
}  // namespace CORE
