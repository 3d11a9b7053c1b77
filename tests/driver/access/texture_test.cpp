/*
 * Checks that texels written by the CPU, through maps or updates, end up in the right row, slice
 * and mip, and that this holds while the GPU is late or kernel calls fail. The expected bytes are
 * kept as rows without gaps: BoxOf gives the extent of a mip, RowsOf turns a box into rows of
 * elements, and ForEachRow translates between these and memory with pitches. Tests over kTextures
 * run the same steps for many formats and shapes. The results are read back through Read, through
 * the host's view of the memory, or through dwords that the GPU copied.
 */
#include "tests/driver/access/access_fixture.h"

namespace {

using host::Texture;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr UINT kSampled = D3D10_DDI_BIND_SHADER_RESOURCE;
constexpr UINT kTarget = D3D10_DDI_BIND_RENDER_TARGET;
constexpr UINT kDepth = D3D10_DDI_BIND_DEPTH_STENCIL;
constexpr UINT kStaging = D3D10_DDI_USAGE_STAGING;
constexpr UINT kDynamic = D3D10_DDI_USAGE_DYNAMIC;
constexpr auto k1D = D3D10DDIRESOURCE_TEXTURE1D;
constexpr auto k3D = D3D10DDIRESOURCE_TEXTURE3D;
constexpr auto kCube = D3D10DDIRESOURCE_TEXTURECUBE;

// An element is the smallest unit that is copied: a texel, or a block of blockWidth by blockHeight
// texels. elementBytes counts the bytes of a whole element, 8 for a BC1 block of 4 by 4.
struct TextureCase {
    const char* name;
    Texture texture;
    uint32_t elementBytes = 4;
    uint32_t blockWidth = 1, blockHeight = 1;
};

// Cases whose names end in "stencil" are bound as depth by MapsKeepWhatIsWritten, so a new name
// can change what is tested.
const TextureCase kTextures[] = {
    {"1D", {.width = 37, .format = DXGI_FORMAT_R16_FLOAT, .mips = 5, .slices = 3, .dimension = k1D}, 2},
    {"2D", {.width = 50, .height = 70, .mips = 7, .slices = 3}},
    {"12 bytes a texel", {.width = 40, .height = 20, .format = DXGI_FORMAT_R32G32B32_FLOAT}, 12},
    {"16 bytes a texel", {.width = 300, .height = 300, .format = DXGI_FORMAT_R32G32B32A32_UINT}, 16},
    {"cubes", {.width = 16, .height = 16, .mips = 2, .slices = 18, .dimension = kCube}},
    {"volume", {.width = 20, .height = 18, .depth = 9, .mips = 4, .dimension = k3D}},
    {"blocks", {.width = 36, .height = 20, .format = DXGI_FORMAT_BC1_UNORM, .mips = 6}, 8, 4, 4},
    {"pairs", {.width = 30, .height = 7, .format = DXGI_FORMAT_G8R8_G8B8_UNORM}, 4, 2},
    {"depth and stencil", {.width = 33, .height = 12, .format = DXGI_FORMAT_R24G8_TYPELESS, .slices = 2}, 4},
    {"wide depth and stencil", {.width = 9, .height = 12, .format = DXGI_FORMAT_R32G8X24_TYPELESS}, 8},
};

constexpr INT Elements(UINT texels, UINT block) {
    // Rounds up, as a mip may end within a block: 36 texels at mip 2 are 9, which take (9 + 3) / 4
    // = 3 blocks.
    return (texels + block - 1) / block;
}

// The rows of a subresource or of a box in it, without gaps.
struct Rows {
    uint32_t bytes;
    uint32_t count;
    uint32_t slices;

    // Widened first, so that the product is not computed in 32 bits.
    size_t Size() const { return size_t{bytes} * count * slices; }
};

D3D10_DDI_BOX BoxOf(const Texture& texture, UINT mip) {
    // Small dimensions reach 1 before the large ones do: a height of 20 at mip 5 would be 0. The
    // slices of an array don't count here, only the depth of a volume.
    const auto texels = [&](UINT size) { return static_cast<INT>(std::max(size >> mip, 1u)); };
    return {0, 0, 0, texels(texture.width), texels(texture.height), texels(texture.depth)};
}

Rows RowsOf(const TextureCase& test, const D3D10_DDI_BOX& box) {
    // The first mip of the "blocks" case, 36 by 20 texels, gives 9 * 8 = 72 bytes a row and 5
    // rows.
    return {Elements(box.right - box.left, test.blockWidth) * test.elementBytes,
            static_cast<uint32_t>(Elements(box.bottom - box.top, test.blockHeight)),
            static_cast<uint32_t>(box.back - box.front)};
}

template <class Copy>
void ForEachRow(const D3D10DDI_MAPPED_SUBRESOURCE& mapped, const Rows& rows, Copy copy) {
    // Rows are numbered through all slices. With 5 rows a slice, row 7 is found at one DepthPitch
    // plus two RowPitch, and its place without gaps is 7 * rows.bytes, the second argument of
    // copy.
    for (uint32_t row = 0; row < rows.count * rows.slices; ++row)
        copy(static_cast<uint8_t*>(mapped.pData) + row / rows.count * size_t{mapped.DepthPitch} +
                 row % rows.count * size_t{mapped.RowPitch},
             size_t{row} * rows.bytes);
}

class TextureAccess : public AccessTest {
protected:
    Bytes Read(D3D10DDI_HRESOURCE resource, UINT subresource, const Rows& rows) {
        const auto mapped = device.Map(resource, D3D10_DDI_MAP_READ, subresource);
        // An empty result differs from any expected contents, so a failed map shows up in the
        // comparison of the caller.
        if (!mapped.pData) return {};
        Bytes contents(rows.Size());
        ForEachRow(mapped, rows, [&](uint8_t* row, size_t at) { std::memcpy(&contents[at], row, rows.bytes); });
        device.Unmap(resource, subresource);
        return contents;
    }

    // Hides the Write of AccessTest, which copies in one piece and knows nothing of pitches. A
    // failed ASSERT leaves only this method, and the test goes on.
    void Write(D3D10DDI_HRESOURCE resource, D3D10_DDI_MAP type, UINT subresource, const Rows& rows,
               const Bytes& contents) {
        const auto mapped = device.Map(resource, type, subresource);
        ASSERT_TRUE(mapped.pData);
        ForEachRow(mapped, rows, [&](uint8_t* row, size_t at) { std::memcpy(row, &contents[at], rows.bytes); });
        device.Unmap(resource, subresource);
    }
};
ON_BOTH_FAMILIES(TextureAccess);

// Where the driver keeps rows and where it doesn't: staging resources have them, others are tiled.
TEST_P(TextureAccess, MapsKeepWhatIsWritten) {
    for (const UINT usage : {kStaging, UINT{D3D10_DDI_USAGE_DEFAULT}}) {
        // A copy, because usage and bind are changed for each round.
        for (TextureCase test : kTextures) {
            SCOPED_TRACE(testing::Message() << test.name << (usage == kStaging ? ", staging" : ""));
            test.texture.usage = usage;
            const bool isDepth = std::string_view(test.name).ends_with("stencil");
            if (usage != kStaging) test.texture.bind = isDepth ? kDepth : kSampled;
            const auto resource = device.Create(test.texture);
            ASSERT_TRUE(resource.pDrvPrivate);
            const UINT count = test.texture.mips * test.texture.slices;
            const auto contentsOf = [&](UINT subresource, const Rows& rows) {
                // The subresource is the seed, so that contents which land in the wrong mip or
                // slice are noticed.
                Bytes contents = Pattern(rows.Size(), subresource);
                // There is nothing beside an 8-byte element's stencil.
                if (test.elementBytes == 8 && isDepth)
                    for (size_t i = 0; i < contents.size(); ++i) contents[i] = i % 8 < 5 ? contents[i] : 0;
                return contents;
            };
            // All subresources are written before the first is read; otherwise one that overwrites
            // another would go undetected.
            for (UINT i = 0; i < count; ++i) {
                // Subresources count the mips of one slice before the next slice, so the remainder
                // is the mip.
                const Rows rows = RowsOf(test, BoxOf(test.texture, i % test.texture.mips));
                Write(resource, D3D10_DDI_MAP_WRITE, i, rows, contentsOf(i, rows));
            }
            for (UINT i = 0; i < count; ++i) {
                const Rows rows = RowsOf(test, BoxOf(test.texture, i % test.texture.mips));
                EXPECT_EQ(Read(resource, i, rows), contentsOf(i, rows)) << "subresource " << i;
            }
        }
    }
}

TEST_P(TextureAccess, PlanesFollowOneAnother) {
    constexpr UINT kWidth = 24, kHeight = 10;
    // NV12 has 10 rows of luma, then 5 rows of chroma for half the height, each 24 bytes wide: 15
    // rows in all.
    constexpr Rows kRows{kWidth, kHeight * 3 / 2, 1};
    constexpr D3D10_DDI_BOX kPart{4, 2, 0, 12, 8, 1};
    Bytes contents = Pattern(kRows.Size(), 1);
    // The box covers 8 bytes in 6 rows of luma and, at half the height, 3 rows of chroma, which
    // follow in the source at the same pitch.
    const Bytes part = Pattern(8 * 9, 2);
    const D3D10_DDIARG_SUBRESOURCE_UP initial{contents.data(), kWidth, 0};
    const Texture texture{.width = kWidth, .height = kHeight, .format = DXGI_FORMAT_NV12, .bind = kSampled};
    const auto resource = device.Create(texture, {&initial, 1});
    ReadByGpu(resource, 4);
    device.Update(resource, part.data(), 8, 0, 0, &kPart);
    for (size_t row = 0; row < 9; ++row) {
        // Rows 0 to 5 go to luma rows 2 to 7. Rows 6 to 8 go to rows 11 to 13: the chroma starts
        // at 10, and the box's top of 2 is row 1 there.
        const size_t y = row < 6 ? 2 + row : kHeight + 1 + row - 6;
        std::memcpy(&contents[y * kWidth + 4], &part[row * 8], 8);
    }
    EXPECT_EQ(Read(resource, 0, kRows), contents);
}

// A part in the middle that begins and ends with whole blocks.
D3D10_DDI_BOX PartOf(const TextureCase& test, const D3D10_DDI_BOX& all) {
    // Signed like the edges of the box, since std::max below needs both values to be of one type.
    const INT width = test.blockWidth, height = test.blockHeight;
    // Dividing by the block and multiplying again rounds down to where a block begins. For
    // "pairs", 30 by 7 texels with blocks of 2, the part runs from 10 to 30 and from 2 to 6. The
    // lower limits of 1 keep the box from being empty where a dimension is only 1.
    return {all.right / 3 / width * width,
            all.bottom / 3 / height * height,
            all.back / 3,
            all.right,
            std::max((all.bottom - 1) / height * height, 1),
            std::max(all.back - 1, 1)};
}

// Puts the rows of a box into the place that they have among the rows of the whole subresource.
void Insert(const TextureCase& test, const D3D10_DDI_BOX& all, const D3D10_DDI_BOX& box, const Bytes& part,
            Bytes& whole) {
    const Rows rows = RowsOf(test, all), partRows = RowsOf(test, box);
    // In bytes: a left edge of 10 in "pairs" is element 5, at byte 20. Likewise y below counts
    // rows of elements, not of texels.
    const size_t x = box.left / test.blockWidth * test.elementBytes;
    for (size_t row = 0; row < partRows.count * partRows.slices; ++row) {
        const size_t z = box.front + row / partRows.count;
        const size_t y = box.top / test.blockHeight + row % partRows.count;
        std::memcpy(&whole[(z * rows.count + y) * rows.bytes + x], &part[row * partRows.bytes], partRows.bytes);
    }
}

// The host looks into the memory itself.
TEST_P(TextureAccess, UpdatesWriteTheirBoxAndNothingElse) {
    // Gaps after every row and every slice of the source make its pitches differ from the length
    // of the rows. An update that ignored them would take zeros for texels and shift all that
    // follows.
    constexpr uint32_t kPadding = 12;
    for (const bool isBusy : {false, true}) {
        for (TextureCase test : kTextures) {
            SCOPED_TRACE(testing::Message() << test.name << (isBusy ? ", while the GPU reads it" : ""));
            test.texture.bind = kSampled;
            const auto resource = device.Create(test.texture);
            // A subresource in the middle: the "2D" case has 7 mips and 3 slices, so this is mip 3
            // of slice 2, number 2 * 7 + 3 = 17.
            const UINT mip = test.texture.mips / 2, slice = test.texture.slices - 1;
            const D3D10_DDI_BOX all = BoxOf(test.texture, mip), part = PartOf(test, all);
            Bytes expected(RowsOf(test, all).Size());
            // The whole comes first, so that the part has known surroundings, in which a write
            // beyond its box shows.
            for (const D3D10_DDI_BOX& box : {all, part}) {
                const Rows rows = RowsOf(test, box);
                const UINT rowPitch = rows.bytes + kPadding, slicePitch = rowPitch * rows.count + kPadding;
                const Bytes contents = Pattern(rows.Size(), box.left);
                Bytes padded(slicePitch * rows.slices);
                ForEachRow({padded.data(), rowPitch, slicePitch}, rows,
                           [&](uint8_t* row, size_t at) { std::memcpy(row, &contents[at], rows.bytes); });
                if (isBusy) ReadByGpu(resource, 4);
                device.Update(resource, padded.data(), rowPitch, slicePitch, slice * test.texture.mips + mip, &box);
                Insert(test, all, box, contents, expected);
            }
            Bytes found;
            // In a volume z goes through the depth of the mip. Elsewhere all.back is 1, and just
            // the last slice of the array is looked at.
            for (INT z = 0; z < all.back; ++z)
                found = Joined(found, device.Contents<uint8_t>(resource, mip, slice + z));
            EXPECT_EQ(found, expected);
        }
    }
}

TEST_P(TextureAccess, UpdatesOutsideAreRefused) {
    const auto resource = device.Create(Texture{.width = 8, .height = 8, .bind = kSampled});
    const Bytes texels = Pattern(1024, 1);
    // The texture is 8 by 8, and each box leaves it by one texel on a single side. Even so nothing
    // of it may be written.
    constexpr D3D10_DDI_BOX kBoxes[] = {
        {0, 0, 0, 9, 8, 1}, {0, 0, 0, 8, 9, 1}, {0, 0, 0, 8, 8, 2}, {-1, 0, 0, 8, 8, 1}};
    for (const D3D10_DDI_BOX& box : kBoxes) device.Update(resource, texels.data(), 32, 0, 0, &box);
    device.Update(resource, texels.data(), 32, 0, 7);
    device.Update(resource, nullptr);
    EXPECT_THAT(device.TakeErrors(),
                ElementsAre(E_INVALIDARG, E_INVALIDARG, E_INVALIDARG, E_INVALIDARG, E_INVALIDARG, kErrNullArgument));
    // 8 * 8 texels of 4 bytes, still zero as after creation.
    EXPECT_EQ(device.Contents<uint8_t>(resource), Bytes(256));
}

// --- while the GPU is late -----------------------------------------------------------------------------------------

TEST_P(TextureAccess, ADiscardLeavesAloneWhatTheGpuReads) {
    const TextureCase test{"", {.width = 70, .height = 40, .bind = kSampled, .usage = kDynamic}};
    const Rows rows = RowsOf(test, BoxOf(test.texture, 0));
    const auto resource = device.Create(test.texture);
    Bytes expected;
    for (uint32_t i = 0; i < 10; ++i) {
        const Bytes contents = Pattern(rows.Size(), i);
        Write(resource, D3D10_DDI_MAP_WRITE_DISCARD, 0, rows, contents);
        // The first four bytes tell the patterns apart. Six writes fall into the batch that is
        // flushed and four into the next.
        ReadByGpu(resource, 4);
        expected.insert(expected.end(), contents.begin(), contents.begin() + 4);
        if (i == 5) device.Flush(0, 0);
    }
    EXPECT_EQ(Seen(), expected);
    EXPECT_EQ(Read(resource, 0, rows), Pattern(rows.Size(), 9));
}

TEST_P(TextureAccess, MapsWaitForWhatTheGpuDoes) {
    constexpr std::array<FLOAT, 4> kRed = {1, 0, 0, 1};
    const auto resource = device.Create(Texture{.width = 4, .height = 4, .bind = kTarget});
    const auto view = device.Create(host::RenderTargetView{resource});
    const Bytes red(4 * 4 * 4, 0xFF);
    device.ClearRenderTargetView(view, kRed.data());
    // The clear has not been submitted by the test, so the map itself has to see to it and wait
    // for the end.
    const Bytes texels = Read(resource, 0, {16, 4, 1});
    // Stops the test if the map failed, as the iterators below need at least 4 bytes.
    ASSERT_EQ(texels.size(), 64u);
    EXPECT_EQ(Bytes(texels.begin(), texels.begin() + 4), (Bytes{0xFF, 0, 0, 0xFF}));
}

TEST_P(TextureAccess, WhoeverDoesNotWaitIsToldToComeAgain) {
    constexpr UINT kDoNotWait = D3D10_DDI_MAP_FLAG_DONOTWAIT;
    const auto still = ElementsAre(DXGI_DDI_ERR_WASSTILLDRAWING);
    const auto resource = device.Create(host::Buffer{.size = 64, .usage = kStaging});
    EXPECT_FALSE(device.ResourceIsStagingBusy(resource));
    ReadByGpu(resource, 4);
    // The copy is only in the batch so far, and that already counts as busy.
    EXPECT_TRUE(device.ResourceIsStagingBusy(resource));

    // Reading beside the GPU is no conflict.
    EXPECT_TRUE(device.Map(resource, D3D10_DDI_MAP_READ, 0, kDoNotWait).pData);
    device.Unmap(resource);
    // Writing does conflict with the pending copy. This flag gives the same error as the other,
    // but must leave the batch unsubmitted.
    EXPECT_FALSE(device.Map(resource, D3D10_DDI_MAP_WRITE, 0, kMapFlagFailInsteadOfFlushing).pData);
    EXPECT_THAT(device.TakeErrors(), still);
    EXPECT_TRUE(device.ResourceIsStagingBusy(resource)) << "nothing was submitted";
    // This failure has to submit the batch. Otherwise RunGpu would have nothing to finish, and the
    // same map could not succeed after it.
    EXPECT_FALSE(device.Map(resource, D3D10_DDI_MAP_WRITE, 0, kDoNotWait).pData);
    EXPECT_THAT(device.TakeErrors(), still);
    EXPECT_FALSE(device.ResourceIsStagingBusy(resource)) << "it will never be ready";
    device.kernel.RunGpu();
    EXPECT_TRUE(device.Map(resource, D3D10_DDI_MAP_WRITE, 0, kDoNotWait).pData);
    device.Unmap(resource);
    EXPECT_EQ(core.memory.cpuWaits, 0u);
}

// --- small mips of volumes -----------------------------------------------------------------------------------------

TEST_P(TextureAccess, SmallMipsOfVolumesHaveNoGaps) {
    const TextureCase test{"", {.width = 12, .height = 10, .depth = 8, .usage = kStaging, .mips = 3, .dimension = k3D}};
    // Mip 1 has 6 by 5 by 4 texels, so 24 bytes a row, 120 a slice and 480 in all.
    const Rows rows = RowsOf(test, BoxOf(test.texture, 1));
    const auto resource = device.Create(test.texture);
    Bytes contents = Pattern(rows.Size(), 1);
    Write(resource, D3D10_DDI_MAP_WRITE, 1, rows, contents);

    auto mapped = device.Map(resource, D3D10_DDI_MAP_WRITE, 1);
    EXPECT_EQ(mapped.RowPitch, rows.bytes);
    EXPECT_EQ(mapped.DepthPitch, rows.bytes * rows.count);
    // Without gaps, byte 100 is the same place in both: byte 4 of row 4. All other bytes must
    // survive a map for writing that doesn't touch them.
    static_cast<uint8_t*>(mapped.pData)[100] = contents[100] = 7;
    device.Unmap(resource, 1);
    mapped = device.Map(resource, D3D10_DDI_MAP_READ, 1);
    // What is written through a map for reading must not reach the texture, as the last comparison
    // shows.
    std::memset(mapped.pData, 0, rows.Size());
    device.Unmap(resource, 1);
    EXPECT_EQ(Read(resource, 1, rows), contents);
}

// Also where the CPU has to give the memory back after every use.
TEST_P(TextureAccess, SeveralSubresourcesAreMappedAtOnce) {
    AdapterInfo info = host::DefaultAdapterInfo(GetParam());
    info.Set(adapter_info::kNeverKeepMapped);
    host::Adapter strict(info);
    host::Device other(strict);
    const Texture volume{.width = 16, .height = 16, .depth = 8, .mips = 3, .dimension = k3D};
    // Staging resources have no bind flags; the second pair is an ordinary sampled texture.
    for (const auto& [bind, usage] : {std::pair{0u, kStaging}, {kSampled, UINT{D3D10_DDI_USAGE_DEFAULT}}}) {
        Texture texture = volume;
        texture.bind = bind;
        texture.usage = usage;
        const auto resource = other.Create(texture);
        const auto first = other.Map(resource, D3D10_DDI_MAP_WRITE, 1);
        const auto second = other.Map(resource, D3D10_DDI_MAP_WRITE, 2);
        *static_cast<uint32_t*>(first.pData) = 1;
        // The pointer to mip 2 has to stay valid when mip 1 is unmapped, even on an adapter that
        // keeps no memory mapped.
        other.Unmap(resource, 1);
        *static_cast<uint32_t*>(second.pData) = 2;
        other.Unmap(resource, 2);
        // Each mip received its own number as the first dword, so a mix-up would show.
        for (const UINT mip : {1u, 2u}) EXPECT_EQ(other.Contents(resource, mip)[0], mip);
    }
}

// --- failures ------------------------------------------------------------------------------------------------------

TEST_P(TextureAccess, FailuresAreReportedOnceAndLeaveTheContents) {
    const TextureCase test{"", {.width = 20, .height = 18, .depth = 9, .bind = kSampled, .dimension = k3D}};
    const Rows rows = RowsOf(test, BoxOf(test.texture, 0));
    const Bytes before = Pattern(rows.Size(), 1), after = Pattern(rows.Size(), 2);
    const D3D10_DDIARG_SUBRESOURCE_UP initial{before.data(), rows.bytes, rows.bytes * rows.count};
    const auto tryWithEachCallFailing = [&](auto write) {
        // Goes on until a failure is left over, which means that the write made fewer than nth
        // kernel calls.
        for (uint32_t nth = 1, left = 0; left == 0; ++nth) {
            SCOPED_TRACE(testing::Message() << "call " << nth << " fails");
            // A new texture for each round, created before the failure is set up, so that only
            // calls of the write itself are counted and a former round leaves no trace.
            const auto resource = device.Create(test.texture, {&initial, 1});
            adapter.kernel.FailAnyCall(nth, E_FAIL);
            write(resource);
            left = adapter.kernel.CancelFailures();
            const size_t errors = device.TakeErrors().size();
            EXPECT_LE(errors, 1u);
            // All or nothing: with an error the old texels must be complete, without one the new.
            // A failed call that the driver gets around needs no report.
            EXPECT_EQ(Read(resource, 0, rows), errors ? before : after);
            device.Destroy(resource);
        }
    };
    tryWithEachCallFailing([&](D3D10DDI_HRESOURCE resource) {
        device.Update(resource, after.data(), rows.bytes, rows.bytes * rows.count);
    });
    tryWithEachCallFailing([&](D3D10DDI_HRESOURCE resource) {
        const auto mapped = device.Map(resource, D3D10_DDI_MAP_WRITE);
        // A failed map ends the write here, and the caller checks the error and the old contents.
        // Calls made by Unmap have their turn to fail as well.
        if (!mapped.pData) return;
        ForEachRow(mapped, rows, [&](uint8_t* row, size_t at) { std::memcpy(row, &after[at], rows.bytes); });
        device.Unmap(resource);
    });
}

}  // namespace
