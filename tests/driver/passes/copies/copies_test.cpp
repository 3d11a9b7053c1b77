// Copies between textures and buffers. What they leave in any order is mixed_work_test.cpp's.
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/resource_contents.h"

namespace {

using host::Buffer;
using host::Texture;

// Checks single properties of copies, each with a small setup whose result is known byte for byte.
// The tests fill a source with a pattern, copy it, and compare what is read back with the same
// pattern or with zeros where nothing may have arrived. Others look at when work happens instead:
// whether a call made the GPU run, whether a copy is still pending, and how many batches went to
// the kernel. For these the order of Finish, the switches of the fake kernel and the copies is
// part of the test.
class Copies : public DeviceTest {};
ON_BOTH_FAMILIES(Copies);

// What the GPU still uses is written by the GPU itself, so that nobody waits for it.
TEST_P(Copies, WaitForNobody) {
    // The mips are there for GenMips, which works on a view of the first texture.
    const Texture colors{.width = 40, .height = 30, .bind = kTarget | kSampled, .mips = 3};
    const Texture kinds[] = {
        colors,
        {.width = 20, .height = 18, .depth = 6, .bind = kTarget | kSampled, .dimension = k3D},
        {.width = 40, .height = 30, .format = DXGI_FORMAT_NV12, .bind = kSampled},
        {.width = 40, .height = 30, .format = DXGI_FORMAT_R24G8_TYPELESS, .bind = kDepth},
        {.width = 40, .height = 30, .format = DXGI_FORMAT_BC1_UNORM, .bind = kSampled},
    };
    // The row pitch of 160 bytes and the slice pitch of 4800 serve all kinds alike, so the data
    // must reach 6 * 4800 bytes even though the volume is smaller than 40 by 30.
    const ByteVector contents = Pattern(40 * 30 * 4 * 6, 1);  // for all slices of the volume
    const auto canary = device.Create(Texture{.bind = kTarget});
    const auto buffer = device.Create(Buffer{.size = 3000, .bind = kVertices}),
               copy = device.Create(Buffer{.size = 3000, .usage = kStaging});
    std::vector<D3D10DDI_HRESOURCE> textures, copies;
    for (const Texture& kind : kinds) {
        textures.push_back(device.Create(kind));
        copies.push_back(device.Create(kind));
    }
    const auto view = device.Create(host::ShaderResourceView{textures[0]});
    const auto work = [&] {
        for (size_t i = 0; i < textures.size(); ++i) {
            device.Update(textures[i], contents.data(), 40 * 4, 40 * 30 * 4);
            device.ResourceCopy(copies[i], textures[i]);
        }
        // Bytes 100 to 1999. The copy within the buffer puts them at 200 to 2099, so source and
        // target share 1800 bytes.
        const D3D10_DDI_BOX part{100, 0, 0, 2000, 1, 1};
        device.Update(buffer, contents.data(), 0, 0, 0, &part);
        device.ResourceCopyRegion(buffer, 0, 200, 0, 0, buffer, 0, &part, 0);
        device.ResourceCopy(copy, buffer);
        device.GenMips(view);
        device.Flush(0, 0);
    };
    // One round runs to its end first, so that nothing is left to do when the pace changes and the
    // canary's clear is the first work that stays queued.
    work();
    device.Finish();
    adapter.kernel.SetGpuPace(host::Pace::Late);
    const auto target = device.Create(host::RenderTargetView{canary});
    const D3D10_DDI_RECT all{0, 0, 1, 1};
    // Queued ahead of both rounds: if any later call made the GPU run, the canary would already be
    // red at the first check.
    device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, target.pDrvPrivate, kRed.data(), &all, 1);
    work();
    // The second round writes what the first one, still queued, reads and writes. A driver that
    // waited before such writes would be found out here.
    work();
    // Contents looks at memory as it is. A read that waits for the GPU would itself turn the
    // canary red.
    EXPECT_EQ(device.Contents(canary)[0], 0u) << "somebody had the GPU run";
    device.Finish();
    // Shows that the clear was really queued. Without it, the zero above would prove nothing.
    EXPECT_EQ(device.Contents(canary)[0], kRedTexel);
}

// On some adapters, copies to staging textures that are sampled wait until somebody uses one of the two.
TEST_P(Copies, ToSampledStagingTexturesMayWait) {
    AdapterInfo info = host::DefaultAdapterInfo(GetParam());
    // Picks the product on which such copies wait; the default adapter of the fixture is not used
    // here.
    info.Set(adapter_info::kProductFamily, GetParam() == Family::Kin9 ? 18 : 26);
    host::Adapter waiting(info);
    host::Device other(waiting);
    constexpr Rows kRows{8 * 4, 8};
    const auto from = other.Create(Texture{.width = 8, .height = 8, .bind = kSampled}),
               to = other.Create(Texture{.width = 8, .height = 8, .bind = kSampled, .usage = kStaging});
    const ByteVector contents = Pattern(kRows.Size(), 1);
    other.Update(from, contents.data(), kRows.bytes);
    other.ResourceCopy(to, from);
    other.Finish();
    // Finish completes what was submitted, but the copy is still held by the driver, so the target
    // reads as zero.
    EXPECT_THAT(other.Contents(to), testing::Each(0u));
    // Destroying the source counts as using it. The copy has to be done before its memory goes, or
    // the read below would find zeros.
    other.Destroy(from);
    EXPECT_EQ(ReadMapped(other, to, kRows), contents);
}

// Depth and stencil lie apart in what is drawn to, and together elsewhere.
TEST_P(Copies, MoveDepthAndStencil) {
    for (const auto& [format, elementBytes, used] :
         {std::tuple{DXGI_FORMAT_R24G8_TYPELESS, 4u, 4u}, {DXGI_FORMAT_R32G8X24_TYPELESS, 8u, 5u}}) {
        SCOPED_TRACE(testing::Message() << "format " << format);
        const Rows rows{33 * elementBytes, 12};
        ByteVector contents = Pattern(rows.Size(), 1);
        // The wide format uses 5 of 8 bytes, 4 for depth and 1 for stencil. Bytes 5 to 7 are set
        // to zero because they needn't survive a trip through separate depth and stencil.
        for (size_t i = 0; i < contents.size(); ++i)
            if (i % elementBytes >= used) contents[i] = 0;
        const auto create = [&](UINT bind, UINT usage) {
            return device.Create(Texture{.width = 33, .height = 12, .format = format, .bind = bind, .usage = usage});
        };
        // Goes from together to apart, from apart to apart, back to together, and then to memory
        // that the CPU reads. A mistake in any step shows at the end of the chain.
        const D3D10DDI_HRESOURCE chain[] = {create(kSampled, kDefault), create(kDepth, kDefault),
                                            create(kDepth, kDefault), create(kSampled, kDefault), create(0, kStaging)};
        device.Update(chain[0], contents.data(), rows.bytes);
        for (size_t i = 1; i < std::size(chain); ++i) device.ResourceCopy(chain[i], chain[i - 1]);
        EXPECT_EQ(ReadMapped(device, chain[4], rows), contents);
        // Also reads a depth texture directly, which has to put its two parts together without the
        // copies that follow it.
        EXPECT_EQ(ReadMapped(device, chain[2], rows), contents);
    }
}

// Both planes, and every sample.
TEST_P(Copies, MoveAllOfAResource) {
    const Texture planar{.width = 34, .height = 22, .format = DXGI_FORMAT_NV12, .bind = kSampled};
    // 22 rows of brightness and 11 rows of colour differences, all 34 bytes wide, make 33 rows.
    const Rows rows{34, 33};
    const ByteVector contents = Pattern(rows.Size(), 3);
    const auto from = device.Create(planar), to = device.Create(planar);
    device.Update(from, contents.data(), rows.bytes);
    device.ResourceCopy(to, from);
    EXPECT_EQ(ReadMapped(device, to, rows), contents);
}

TEST_P(Copies, EndWithTheSliceThatTheyWrite) {
    constexpr Rows kSlice{8 * 4, 8};
    const auto from = device.Create(Texture{.width = 8, .height = 8, .depth = 4, .bind = kSampled, .dimension = k3D});
    const auto to = device.Create(Texture{.width = 8, .height = 8, .bind = kSampled, .slices = 3});
    const ByteVector contents = Pattern(4 * kSlice.Size(), 1);
    device.Update(from, contents.data(), kSlice.bytes, kSlice.Size());
    // Without a box the whole volume is the source, but a slice of an array has a depth of 1. Only
    // the first of the four slices may arrive, and slice 2 must not receive the next one.
    device.ResourceCopyRegion(to, 1, 0, 0, 0, from, 0, nullptr, 0);
    device.ResourceCopyRegion(to, 0, 0, 0, 1, from, 0, nullptr, 0);  // where it has nothing
    EXPECT_THAT(ReadMapped(device, to, kSlice, 0), testing::Each(0));
    EXPECT_EQ(ReadMapped(device, to, kSlice, 1), ByteVector(contents.begin(), contents.begin() + kSlice.Size()));
    EXPECT_THAT(ReadMapped(device, to, kSlice, 2), testing::Each(0));
}

// What would lie beyond it isn't copied.
TEST_P(Copies, EndWithTheRowThatTheyWrite) {
    for (const auto& [format, elementBytes] :
         {std::pair{DXGI_FORMAT_R8G8B8A8_UNORM, 4u}, {DXGI_FORMAT_R32G32B32_FLOAT, 12u}}) {
        const Texture kind{.width = 16, .height = 4, .format = format, .bind = kSampled};
        const Rows rows{16 * elementBytes, 4};
        const auto from = device.Create(kind), to = device.Create(kind);
        const ByteVector contents = Pattern(rows.Size(), 1);
        device.Update(from, contents.data(), rows.bytes);
        // At 12, four of the sixteen texels fit into the row. At 16 none do, and nothing may wrap
        // into the next row.
        for (const UINT x : {12, 16}) device.ResourceCopyRegion(to, 0, x, 0, 0, from, 0, nullptr, 0);
        ByteVector expected(rows.Size());
        // With 4 bytes per texel, the first 16 bytes of each source row are expected at byte 48 of
        // the 64. The rest stays zero, as it was created.
        for (uint32_t row = 0; row < rows.count; ++row)
            std::copy_n(&contents[row * rows.bytes], 4 * elementBytes, &expected[row * rows.bytes + 12 * elementBytes]);
        EXPECT_EQ(ReadMapped(device, to, rows), expected) << "format " << format;
    }
}

// Each takes memory for as much as it moves, which only the end of a batch gives back.
TEST_P(Copies, WithinATextureSubmitBeforeTheyHoldMuchMemory) {
    constexpr UINT kSize = 2048, kCopies = 12;
    const auto texture = device.Create(Texture{.width = kSize, .height = kSize, .bind = kSampled});
    // Submits what creation left behind before calls are kept, so that only batches caused by the
    // copies are counted.
    device.Finish();
    adapter.kernel.SkipBatches();
    adapter.kernel.KeepCalls();
    // Moves 2040 columns to the right by 8, which ends exactly at the edge. Source and target
    // overlap, so the texels need memory in between.
    const D3D10_DDI_BOX box{0, 0, 0, kSize - 8, kSize, 1};
    for (UINT i = 0; i < kCopies; ++i) device.ResourceCopyRegion(texture, 0, 8, 0, 0, texture, 0, &box, 0);
    // Nobody flushes here, so the one submission is the driver's own decision. None would let
    // memory pile up, and one for each copy would be wasteful.
    EXPECT_EQ(std::ranges::count(adapter.kernel.TakeCalls(), "pfnSubmitCommandCb"), 1);
}

// The same for a few bytes of each buffer, which no draw copies.
TEST_P(Copies, OfAFewBytesSubmitBeforeBuffersPileUp) {
    // Nine buffers of 16 MiB make 144 MiB, although only 36 bytes are copied. What counts is the
    // memory that the batch keeps alive.
    constexpr UINT kSize = 16 << 20, kCopies = 9;
    const auto collected = device.Create(Buffer{.size = 4 * kCopies, .bind = kVertices});
    device.Finish();
    adapter.kernel.KeepCalls();
    const D3D10_DDI_BOX value{0, 0, 0, 4, 1, 1};
    for (UINT i = 0; i < kCopies; ++i) {
        const auto buffer = device.Create(Buffer{.size = kSize, .bind = kVertices});
        device.ResourceCopyRegion(collected, 0, 4 * i, 0, 0, buffer, 0, &value, 0);
        // The batch still reads from the buffer, so its memory can't be freed before the batch
        // ends.
        device.Destroy(buffer);
    }
    EXPECT_EQ(std::ranges::count(adapter.kernel.TakeCalls(), "pfnSubmitCommandCb"), 1);
}

}  // namespace
