// Clears of render targets, judged by the pixels that the GPU left.
#include "host/runtime/swap_chain.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/driver/passes/clears/format_cases.h"
#include "tests/random_seed.h"
#include "tests/resource_contents.h"

#include <algorithm>
#include <random>
#include <vector>

namespace {

// Checks which texels a clear of a render target changes, when it is carried out, and what becomes
// of it when a submission fails. The two Clear helpers take different paths: without rectangles
// the clear may stay owed until something uses the resource, while with rectangles it is in memory
// after Finish. Tests that look at raw memory through Contents therefore clear by rectangles, or
// expect the old texels. ReadPicture, ReadMapped and Map count as uses and bring an owed clear out
// first.
void Clear(host::Device& device, const host::RenderTargetView& view, const Color& color) {
    device.ClearRenderTargetView(device.Create(view), color.data());
}
void Clear(host::Device& device, const host::RenderTargetView& view, const Color& color,
           const std::vector<D3D10_DDI_RECT>& rectangles) {
    device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, device.Create(view).pDrvPrivate, color.data(), rectangles.data(),
                     static_cast<UINT>(rectangles.size()));
}

// The length has to be a multiple of four: the vector is sized in whole texels, but the copy takes
// every byte. Copying also avoids reading the bytes through a pointer of another type.
Pixels PixelsIn(std::span<const uint8_t> bytes) {
    Pixels pixels(bytes.size() / sizeof(uint32_t));
    std::memcpy(pixels.data(), bytes.data(), bytes.size());
    return pixels;
}

class TargetClears : public DeviceTest {};
ON_BOTH_FAMILIES(TargetClears);

void ExpectEveryFormat(host::Device& device, const host::Texture& shape) {
    ExpectEveryFormat(device, shape, D3D10_DDI_BIND_RENDER_TARGET, [&](D3D10DDI_HRESOURCE target, const Color& color) {
        // A rectangle, though it covers the whole texture, makes the clear reach memory by the
        // Finish in ExpectEveryFormat. Its bottom of 1000 lies far below the shapes used here and
        // relies on being cut to the view.
        Clear(device, {target}, color, {{0, 0, static_cast<INT>(shape.width), 1000}});
    });
}

TEST_P(TargetClears, WriteEveryFormat) {
    ExpectEveryFormat(device, {.width = 21, .height = 5});
}

// Linear targets of 16 and 32 bits can be written several pixels at a time.
TEST_P(TargetClears, WriteEveryFormatThroughAliases) {
    for (const uint32_t alias : {2, 3, 4}) {
        SCOPED_TRACE(testing::Message() << "alias " << alias);
        // The fixture's device exists already, so the setting is tried on an adapter and device
        // made after it is switched on. Both are destroyed before the setting goes back, as locals
        // end in reverse order.
        const SwitchedOn aliases("LinearTargetAlias", alias);
        host::Adapter aliasing(GetParam());
        host::Device other(aliasing);
        // Between them the two widths divide evenly by each alias and also leave a remainder: 32
        // by 2 and 4 but not by 3, and 21 by 3 but not by 2 or 4.
        ExpectEveryFormat(other, {.width = 32, .dimension = D3D10DDIRESOURCE_TEXTURE1D});
        ExpectEveryFormat(other, {.width = 21, .dimension = D3D10DDIRESOURCE_TEXTURE1D});
    }
}

TEST_P(TargetClears, CutRectanglesToTheView) {
    constexpr INT kSize = 70;
    const auto target =
        device.Create(host::Texture{.width = kSize, .height = kSize, .bind = D3D10_DDI_BIND_RENDER_TARGET});
    // The first two stick out of the view and are cut to texels 0 to 1 and to the corner from (68,
    // 60). The third has no width and the fourth has its left edge right of its right one, so
    // neither may write anything.
    std::vector<D3D10_DDI_RECT> rectangles = {{-5, -5, 2, 2}, {68, 60, 100, 1000}, {5, 5, 5, 9}, {9, 9, 3, 20}};
    for (INT i = 2; i < 68; ++i) rectangles.push_back({i, i, i + 1, i + 1});  // more than one draw takes
    Clear(device, {target}, kRed);
    Clear(device, {target}, kGreen, rectangles);
    // A list in which every rectangle is empty clears nothing. Taking it for a clear of the whole
    // view would turn the red texels green.
    Clear(device, {target}, kGreen, {{3, 3, 3, 3}});
    const Pixels texels = ReadPicture(device, target, {.width = kSize, .height = kSize});
    for (INT y = 0; y < kSize; ++y) {
        for (INT x = 0; x < kSize; ++x) {
            const bool isGreen = (x < 2 && y < 2) || (x >= 68 && y >= 60) || (x == y && x >= 2 && x < 68);
            ASSERT_EQ(texels[y * kSize + x], isGreen ? kGreenTexel : kRedTexel) << x << ", " << y;
        }
    }
}

// A view clears its mip and slices alone, whatever they are slices of.
TEST_P(TargetClears, KeepToTheirMipAndSlices) {
    // Mip 1 needs at least five slices for the view below. The volumes have 6 and 16 there, as
    // depth halves with each mip, while arrays keep their six.
    const host::Texture shapes[] = {
        {.width = 24, .height = 12, .mips = 3, .slices = 6},
        {.width = 24, .height = 12, .mips = 3, .slices = 6, .dimension = D3D10DDIRESOURCE_TEXTURECUBE},
        {.width = 24, .height = 12, .depth = 12, .mips = 3, .dimension = D3D10DDIRESOURCE_TEXTURE3D},
        {.width = 8, .height = 8, .depth = 33, .mips = 6, .dimension = D3D10DDIRESOURCE_TEXTURE3D},
        {.width = 24, .mips = 3, .slices = 6, .dimension = D3D10DDIRESOURCE_TEXTURE1D},
    };
    for (host::Texture shape : shapes) {
        SCOPED_TRACE(testing::Message() << "dimension " << shape.dimension << ", depth " << shape.depth);
        shape.bind = D3D10_DDI_BIND_RENDER_TARGET;
        const auto target = device.Create(shape);
        // Views that name no slices cover all of their mip, so every subresource starts out red.
        for (UINT mip = 0; mip < shape.mips; ++mip) Clear(device, {.resource = target, .mip = mip}, kRed);
        Clear(device, {.resource = target, .mip = 1, .first = 2, .count = 3}, kGreen);
        const TextureCase kind{"", shape};
        // Subresources run through the mips of one slice before the next slice. With three mips,
        // number 7 is mip 1 of slice 2 and has to be green. A volume has one subresource for each
        // mip, and its slices lie one after another inside it.
        for (UINT i = 0; i < shape.mips * shape.slices; ++i) {
            const Rows rows = kind.RowsOf(i);
            const ByteVector bytes = ReadMapped(device, target, rows, i);
            for (UINT slice = 0; slice < rows.slices; ++slice) {
                const UINT number = shape.dimension == k3D ? slice : i / shape.mips;
                const bool isGreen = i % shape.mips == 1 && number >= 2 && number < 5;
                EXPECT_THAT(PixelsIn(std::span(bytes).subspan(slice * rows.SliceBytes(), rows.SliceBytes())),
                            testing::Each(isGreen ? kGreenTexel : kRedTexel))
                    << "mip " << i % shape.mips << ", slice " << number;
            }
        }
    }
}

TEST_P(TargetClears, AreOwedAgainHoweverManyBatchesAreRefused) {
    constexpr host::Texture kShape{.width = 16, .height = 16, .bind = D3D10_DDI_BIND_RENDER_TARGET};
    const auto target = device.Create(kShape), other = device.Create(kShape);
    device.Finish();
    Clear(device, {target}, kRed);  // waits for the copy
    // The copy reads the target, so the red clear has to go into the same batch ahead of it.
    device.ResourceCopy(other, target);
    // Both of the next two submissions fail. The first takes the clear down with it, and the
    // second shows that it is still remembered after another loss.
    for (const uint32_t nth : {1, 2}) adapter.kernel.FailCall(host::KernelCall::SubmitCommand, nth, E_OUTOFMEMORY);
    device.Flush(0, 0);
    Clear(device, {other}, kGreen, {{0, 0, 5, 5}});
    device.Flush(0, 0);
    // Nothing is left to cancel, so both failures were met by a submission.
    EXPECT_EQ(adapter.kernel.CancelFailures(), 0u);
    EXPECT_THAT(device.TakeErrors(), testing::SizeIs(2));
    // Only the target is judged. Its clear has to be made good, although the application never
    // asks for it again.
    EXPECT_THAT(ReadPicture(device, target, kShape), testing::Each(kRedTexel));
}

TEST_P(TargetClears, LeaveWhatTheCpuWritesAfterThemThoughTheirBatchIsRefused) {
    constexpr UINT kSize = 64;
    const auto buffer =
        device.Create(host::Buffer{.size = kSize, .bind = D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_VERTEX_BUFFER});
    const auto read = device.Create(host::Buffer{.size = kSize, .usage = kStaging});
    Clear(device, {.resource = buffer, .format = DXGI_FORMAT_R32_UINT, .count = kSize / 4}, {7, 0, 0, 0});
    const Dwords contents(kSize / 4, 9);
    // The update replaces all 16 elements, so from here on the sevens of the clear must not show
    // up any more.
    device.ResourceUpdateSubresourceUP(buffer, 0, nullptr, contents.data(), kSize, kSize, 0);
    // The refused batch must not bring the clear back as owed: carried out later, it would put
    // sevens over the nines that were written after it.
    adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
    device.Flush(0, 0);
    EXPECT_THAT(device.TakeErrors(), testing::ElementsAre(E_OUTOFMEMORY));
    // A copy on the GPU uses the buffer, which would bring out a clear that was wrongly still
    // owed.
    device.ResourceCopy(read, buffer);
    device.Finish();
    EXPECT_EQ(device.Contents(read), contents);
}

TEST_P(TargetClears, FillBuffers) {
    const auto buffer = device.Create(host::Buffer{.size = 256, .bind = D3D10_DDI_BIND_RENDER_TARGET});
    Clear(device, {.resource = buffer, .format = DXGI_FORMAT_R32_UINT, .first = 8, .count = 40}, {7, 0, 0, 0});
    // Rectangles count from the view's first element, so columns 1 to 3 of a view that starts at
    // 16 are elements 17 and 18. A buffer has a single row, and the bottom of 5 is cut to it.
    Clear(device, {.resource = buffer, .format = DXGI_FORMAT_R32_UINT, .first = 16, .count = 4}, {9, 0, 0, 0},
          {{1, 0, 3, 5}});
    device.Finish();
    // Elements outside both views keep the zeros of a new buffer.
    Dwords expected(64);
    std::fill_n(expected.begin() + 8, 40, 7);
    std::fill_n(expected.begin() + 17, 2, 9);
    EXPECT_EQ(device.Contents(buffer), expected);
}

TEST_P(TargetClears, FillBuffersThatAreLongerThanATargetIsWide) {
    constexpr UINT kElements = 40'000;
    const auto buffer = device.Create(host::Buffer{.size = kElements * 4, .bind = D3D10_DDI_BIND_RENDER_TARGET});
    const host::RenderTargetView view{.resource = buffer, .format = DXGI_FORMAT_R32_UINT, .count = kElements};
    Clear(device, view, {7, 0, 0, 0});
    // Direct3D 11 targets are at most 16,384 texels wide. The range crosses that limit at 16,384
    // and again at 32,768, so it touches three stretches of that width, the outer two only in
    // part.
    Clear(device, view, {9, 0, 0, 0}, {{16'000, 0, 33'000, 1}});
    device.Finish();
    Dwords expected(kElements, 7);
    std::fill(expected.begin() + 16'000, expected.begin() + 33'000, 9);
    EXPECT_EQ(device.Contents(buffer), expected);
}

// The pictures of a video decoder have memory of their own, each with both planes.
TEST_P(TargetClears, KeepToTheirPlane) {
    const auto pictures = device.Create(
        host::Texture{.width = 16,
                      .height = 8,
                      .format = DXGI_FORMAT_NV12,
                      .bind = D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_PRESENT | D3D11_DDI_BIND_DECODER,
                      .misc = D3D10_DDI_RESOURCE_MISC_SHARED,
                      .slices = 2});
    // On NV12 a view of two 8-bit channels selects the chroma plane, and one of a single channel
    // would select luma.
    Clear(device, {.resource = pictures, .format = DXGI_FORMAT_R8G8_UNORM}, {1, 1, 1, 1});
    device.Finish();
    EXPECT_THAT(device.Contents<uint8_t>(pictures), testing::Each(0));
    const auto mapped = device.Map(pictures, D3D10_DDI_MAP_READ);
    ASSERT_TRUE(mapped.pData);
    // The chroma plane follows the eight rows of luma. The offset uses the mapped pitch, because a
    // row may take more than the 16 bytes of its texels.
    EXPECT_EQ(static_cast<const uint8_t*>(mapped.pData)[mapped.RowPitch * 8], 0xFF);
    device.Unmap(pictures);
}

// Each slice takes room, so that this needs several batches.
TEST_P(TargetClears, GoOnAfterFlushesInTheMiddle) {
    constexpr UINT kSlices = 2000;
    const auto target =
        device.Create(host::Texture{.width = 8, .height = 4, .bind = D3D10_DDI_BIND_RENDER_TARGET, .slices = kSlices});
    // Submissions are kept from here on, so that the count covers only the clear and the final
    // Finish.
    adapter.kernel.KeepSubmissions();
    // The two halves together cover each slice, so a slice whose work was lost or cut short at a
    // batch's end shows up in the loop below.
    Clear(device, {target}, kGreen, {{0, 0, 8, 2}, {0, 2, 8, 4}});
    device.Finish();
    EXPECT_GT(adapter.kernel.TakeSubmissions().size(), 2u);
    for (UINT slice = 0; slice < kSlices; ++slice)
        ASSERT_THAT(device.Contents(target, 0, slice), testing::Each(kGreenTexel)) << "slice " << slice;
}

TEST_P(TargetClears, EndWithABatchThatIsRefusedInTheMiddle) {
    const auto target = device.Create(host::Texture{.width = 8, .height = 8, .bind = kTarget, .slices = 512});
    const auto view = device.Create(host::RenderTargetView{target});
    // Submits what creating the objects left behind, so that the armed failure meets a batch of
    // the clear.
    device.Finish();
    const D3D10_DDI_RECT part{0, 0, 4, 4};
    adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
    device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, kRed.data(), &part, 1);
    // Nothing has been flushed since the failure was armed, so having met it proves that ClearView
    // itself submitted a batch before it was through.
    EXPECT_EQ(adapter.kernel.CancelFailures(), 0u);
    // One refusal is reported once, and the rest of the clear adds no further errors.
    EXPECT_THAT(device.TakeErrors(), testing::ElementsAre(E_OUTOFMEMORY));
    // The device has to stay usable: the same view can be cleared again and submitted without an
    // error.
    device.ClearRenderTargetView(view, kGreen.data());
    device.Finish();
    EXPECT_THAT(device.TakeErrors(), testing::IsEmpty());
}

// A clear of a whole resource waits until something needs its result.
TEST_P(TargetClears, WaitUntilTheirResourceIsUsed) {
    const auto target = device.Create(host::Texture{.width = 8, .height = 8, .bind = D3D10_DDI_BIND_RENDER_TARGET});
    const auto view = device.Create(host::RenderTargetView{target});
    device.ClearRenderTargetView(view, kRed.data());
    device.Finish();
    // Finish alone doesn't count as a use, so the memory still holds its first zeros.
    EXPECT_THAT(device.Contents(target), testing::Each(0u));

    device.Destroy(view);  // the clear keeps what it needs
    // The owed red has to be written before this green, or it would cover it. Eight by four texels
    // make 32 of each colour.
    Clear(device, {target}, kGreen, {{0, 0, 8, 4}});
    const Pixels texels = ReadPicture(device, target, {.width = 8, .height = 8});
    EXPECT_EQ(std::ranges::count(texels, kGreenTexel), 32);
    EXPECT_EQ(std::ranges::count(texels, kRedTexel), 32);
}

// Whole views cost nothing but a mark for each of their blocks: the texels themselves are written when somebody reads
// them who doesn't know of the marks.
TEST_P(TargetClears, LeaveTexelsForLater) {
    struct Case {
        const char* name;
        host::Texture texture;
        DXGI_FORMAT view;
        uint32_t texel;
    };
    // Each texture has a second slice or mip that the view leaves out, so none of these clears
    // covers a whole resource. The typeless case shows that the view's format decides the texel:
    // as SINT, green's ones are stored as bytes of 1 and not 0xFF.
    const Case cases[] = {
        {"array", {.slices = 2}, DXGI_FORMAT_R8G8B8A8_UNORM, kGreenTexel},
        {"mips", {.mips = 2}, DXGI_FORMAT_R8G8B8A8_UNORM, kGreenTexel},
        {"typeless", {.format = DXGI_FORMAT_R8G8B8A8_TYPELESS, .slices = 2}, DXGI_FORMAT_R8G8B8A8_SINT, 0x01000100},
        {"accessed", {.bind = kTarget | kAccessed, .slices = 2}, DXGI_FORMAT_R8G8B8A8_UNORM, kGreenTexel},
    };
    const SwitchedOn compression("RenderCompression");
    host::Adapter compressing(GetParam());
    host::Device compressed(compressing);
    // Taken by value, since the size and the target binding that all cases share are filled in
    // below.
    for (Case test : cases) {
        SCOPED_TRACE(test.name);
        test.texture.width = test.texture.height = 20;
        test.texture.bind |= kTarget;
        const bool isAccessed = test.texture.bind & kAccessed;
        // The case with unordered access runs on the device made with compression switched on, and
        // is cleared through an access view instead of a target view.
        host::Device& on = isAccessed ? compressed : device;
        const auto target = on.Create(test.texture);
        if (isAccessed) {
            const auto view = on.Create(host::UnorderedAccessView{.resource = target, .format = test.view, .count = 1});
            on.ClearUnorderedAccessViewFloat(view, kGreen.data());
        } else {
            Clear(on, {.resource = target, .format = test.view, .count = 1}, kGreen);
        }
        on.Finish();
        // The raw memory is still untouched although the work is finished. Contents doesn't know
        // of the marks.
        EXPECT_THAT(on.Contents(target), testing::Each(0u));
        // Twenty texels of four bytes make rows of 80 bytes. This read goes through the driver,
        // which has to write the texels out first.
        EXPECT_THAT(PixelsIn(ReadMapped(on, target, {80, 20})), testing::Each(test.texel));
    }
}

// A discard is a hint. Runtimes differ in whether they pass an object or its address.
TEST_P(TargetClears, AreKeptWhateverIsDiscarded) {
    const auto target = device.Create(host::Texture{.width = 2, .height = 1, .bind = D3D10_DDI_BIND_RENDER_TARGET});
    const auto view = device.Create(host::RenderTargetView{target});
    // A copy that isn't const, because its address is passed as a plain void pointer.
    auto passed = view;
    for (void* const object : {view.pDrvPrivate, static_cast<void*>(&passed)}) {
        device.ClearRenderTargetView(view, kRed.data());
        device.Discard(D3D10DDI_HT_RENDERTARGETVIEW, object, nullptr, 0);
        // Mapping uses the resource, so the clear is written if the discard has not dropped it.
        device.Map(target, D3D10_DDI_MAP_READ);
        device.Unmap(target);
        EXPECT_THAT(device.Contents(target), testing::Each(kRedTexel));
    }
}

// Whatever the kernel driver says of the adapter, a pass is complete.
TEST_P(TargetClears, WorkOnEveryAdapter) {
    using namespace adapter_info;
    // No list may be empty, as the trace below reads the first bit of each.
    const std::vector<AdapterBit> adapters[] = {
        {kHardwareBindingTables},
        {kHardwareBindingTables, kGatherPool},
        {kBindingTablePoolRequired},
        {kHardwareBindingTables, kBindingTablePoolRequired},
        {kNoDomainCache, kExtraState, kPeriodicStall, kReplaceThreeDMode},
    };
    for (const auto& bits : adapters) {
        SCOPED_TRACE(testing::Message() << "byte " << bits[0].byte << " and " << bits.size() - 1 << " more");
        host::Adapter other(InfoWith(GetParam(), bits));
        host::Device on(other);
        const auto target = on.Create(host::Texture{.width = 8, .height = 8, .bind = D3D10_DDI_BIND_RENDER_TARGET});
        // The rectangle makes both clears real passes, and the second has to win.
        for (const Color& color : {kRed, kGreen}) Clear(on, {target}, color, {{0, 0, 8, 8}});
        on.Finish();
        EXPECT_THAT(on.Contents(target), testing::Each(kGreenTexel));
    }
}

// A compressed target is cleared by blocks, which stand for one colour at a time.
TEST_P(TargetClears, AreRightWhereTargetsAreCompressed) {
    const SwitchedOn compression("RenderCompression");
    host::Adapter compressing(GetParam());
    host::Device on(compressing);
    const uint32_t seed = RandomSeed();
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    std::mt19937 random(seed);
    // The end has to be at least 1, as 0 would wrap around to the full range.
    const auto below = [&](uint32_t end) { return std::uniform_int_distribution<uint32_t>(0, end - 1)(random); };

    constexpr UINT kMips = 3, kSlices = 3;
    const TextureCase kind{"",
                           {.width = 150, .height = 70, .bind = kTarget | kSampled, .mips = kMips, .slices = kSlices}};
    const auto target = on.Create(kind.texture);
    std::vector<ByteVector> model;
    // The model starts as zeros, which is what subresources that no step has cleared are expected
    // to read as.
    for (UINT i = 0; i < kMips * kSlices; ++i) model.emplace_back(kind.RowsOf(i).Size());
    for (int step = 0; step < 60; ++step) {
        // The count is drawn from what is left after the first slice, so the view never runs past
        // the last one: from slice 2 of 3 it can only be 1.
        const UINT mip = below(kMips), first = below(kSlices), count = 1 + below(kSlices - first);
        const bool isWhole = below(2);
        const host::RenderTargetView view{.resource = target, .mip = mip, .first = first, .count = count};
        // Channels are exactly 0 or 1, so the model's bytes are 0 or 255 and rounding plays no
        // part.
        const Color color = {static_cast<float>(below(2)), static_cast<float>(below(2)), 0, 1};
        const D3D10_DDI_BOX all = kind.BoxOf(mip);
        // The right edge may fall anywhere, also inside a block. At 0 the rectangle is empty and
        // must leave everything as it was.
        const auto right = isWhole ? all.right : static_cast<INT>(below(all.right + 1));
        if (isWhole)
            Clear(on, view, color);
        else
            Clear(on, view, color, {{0, 0, right, all.bottom}});
        for (UINT slice = first; slice < first + count; ++slice)
            for (INT texel = 0; texel < all.right * all.bottom; ++texel)
                for (size_t channel = 0; channel < 4 && texel % all.right < right; ++channel)
                    model[slice * kMips + mip][texel * 4 + channel] = static_cast<uint8_t>(color[channel] * 255);
        const UINT checked = below(kMips * kSlices);
        // Reading on about one step in eight lets several clears pile up on the same texels
        // between reads, while still checking states in the middle of the run.
        if (below(8) == 0) {
            ASSERT_EQ(ReadMapped(on, target, kind.RowsOf(checked), checked), model[checked]);
        }
    }
    for (UINT i = 0; i < model.size(); ++i) ASSERT_EQ(ReadMapped(on, target, kind.RowsOf(i), i), model[i]) << i;
}

// With the setting, the first write to a shown surface waits until the display has left it.
TEST_P(TargetClears, WaitForTheFlipOfAShownTarget) {
    const SwitchedOn flipWaits("FlipWaits");
    host::Adapter waiting(GetParam());
    host::Device other(waiting);
    host::SwapChain chain(other, 8, 8);
    EXPECT_EQ(chain.Present(), S_OK);

    // Starts after the present, so that only batches with the clears are kept.
    waiting.kernel.KeepSubmissions();
    // Two writes to the same surface in one batch: only the first has to wait for the display.
    for (int i = 0; i < 2; ++i) Clear(other, {chain.BackBuffer()}, kGreen, {{0, 0, 4, 4}});
    other.Finish();
    const auto batches = waiting.kernel.TakeSubmissions();
    ASSERT_EQ(batches.size(), 1u);
    // The dword looked for depends on the family. Finding it exactly once shows that the second
    // clear did not wait again.
    EXPECT_EQ(std::ranges::count(batches[0].dwords, GetParam() == Family::Kin9 ? 0x01800000u : 0x0200003Cu), 1);
}

TEST_P(TargetClears, RefuseViewsOfOtherKinds) {
    const auto target = device.Create(host::Texture{.width = 8, .height = 8, .bind = D3D10_DDI_BIND_RENDER_TARGET});
    constexpr UINT kNoView = 4;
    // The object is a texture and not a view, so the call has to go by the kind it is given and
    // leave the object alone. It is ignored without an error.
    device.ClearView(kNoView, target.pDrvPrivate, kRed.data(), nullptr, 0);
    device.Finish();
    EXPECT_THAT(device.Contents(target), testing::Each(0u));
    EXPECT_THAT(device.TakeErrors(), testing::IsEmpty());
}

}  // namespace
