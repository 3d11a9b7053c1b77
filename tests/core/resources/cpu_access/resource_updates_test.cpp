// Updates of resources that the GPU may still read.
#include "tests/core/resources/cpu_access/busy_resources.h"

namespace CORE {
namespace {

using host::Buffer;

// Checks that an update takes effect after the GPU work queued before it and ahead of the work
// queued later, and that it changes nothing outside its box. The tests keep the expected contents
// on the CPU, apply each update to them too, and compare. Some compare what the late GPU copied
// into seen, others read the resource back. A small GPU read often comes first, so that the
// resource is in use when the update arrives.
class SUITE(Updates) : public BusyResourceTest {};

// --- buffers -------------------------------------------------------------------------------------------------------

TEST_F(SUITE(Updates), ReachOnlyWhatTheGpuReadsLater) {
    constexpr uint32_t kSize = 3000;
    struct Case {
        const char* name;
        UINT bind;
        UINT misc = 0;
    };
    constexpr Case kCases[] = {
        {"constants", kConstants},
        {"vertices", kVertices},
        {"indices that shaders read", kIndices | kSampled},
        {"raw", kAccessed, D3D11_DDI_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS},
        {"shared", kVertices, D3D10_DDI_RESOURCE_MISC_SHARED},
    };
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.name);
        ByteVector contents = Pattern(kSize, 1), expected;
        const auto buffer = device.Create(Buffer{.size = kSize, .bind = test.bind, .misc = test.misc}, contents.data());
        // Queues a read and notes what it must find: the contents of this moment, not of the time
        // when the GPU gets there.
        const auto read = [&] {
            ReadByGpu(buffer, kSize);
            expected = Joined(expected, contents);
        };
        read();
        for (int i = 0; i < 20; ++i) {
            const ByteVector part = Pattern(500, i), whole = Pattern(kSize, i + 50);
            // The parts begin at 0, 100 and so on up to 1900, so neighbors overlap, and the last
            // one ends at byte 2400 of 3000.
            const D3D10_DDI_BOX box{i * 100, 0, 0, i * 100 + 500, 1, 1};
            device.Update(buffer, part.data(), 0, 0, 0, &box);
            std::ranges::copy(part, contents.begin() + box.left);
            read();
            // In every third round a batch ends between the partial update and the whole one.
            if (i % 3 == 0) device.Flush(0, 0);
            device.Update(buffer, whole.data());
            contents = whole;
            read();
        }
        EXPECT_EQ(Seen(), expected);
    }
}

TEST_F(SUITE(Updates), ArriveWholeWhenTheyAreLarge) {
    // The buffer has 2.5 MiB, and the update leaves out 100,000 bytes at either end, which must
    // keep their old contents.
    constexpr uint32_t kSize = 5 << 19, kAt = 100'000;
    for (const UINT bind : {kVertices, kSampled}) {
        ByteVector contents = Pattern(kSize, 1);
        const ByteVector part = Pattern(kSize - 2 * kAt, 2);
        const auto buffer = device.Create(Buffer{.size = kSize, .bind = bind}, contents.data());
        const D3D10_DDI_BOX box{kAt, 0, 0, kSize - kAt, 1, 1};
        ReadByGpu(buffer, 4);
        device.Update(buffer, part.data(), 0, 0, 0, &box);
        std::ranges::copy(part, contents.begin() + kAt);
        EXPECT_EQ(ReadMapped(device, buffer, {kSize}), contents);
    }
}

// The application promises that nobody reads what it adds, or that it needs nothing of the old contents.
TEST_F(SUITE(Updates), ObeyTheirCopyFlags) {
    for (const UINT bind : {kConstants, kVertices}) {
        const ByteVector first = Pattern(64, 1), second = Pattern(64, 2);
        const auto buffer = device.Create(Buffer{.size = 128, .bind = bind}, Joined(first, first).data());
        const D3D10_DDI_BOX upper{64, 0, 0, 128, 1, 1};
        // Reads the lower half alone, so the promise that comes with the next update, which writes
        // the upper half, is true.
        ReadByGpu(buffer, 64);
        device.Update(buffer, second.data(), 0, 0, 0, &upper, D3D11_1DDI_COPY_NO_OVERWRITE);
        ReadByGpu(buffer, 128);
        device.Update(buffer, first.data(), 0, 0, 0, &upper, D3D11_1DDI_COPY_DISCARD);
        // The discard gave up the lower half, so the upper one alone has defined contents.
        ReadByGpu(buffer, 64, 64);
        // Has to come before Seen, whose own reading may wait. The count is set back below for the
        // next kind of buffer.
        EXPECT_EQ(core.memory.cpuWaits, 0u);
        EXPECT_EQ(Seen(), Joined(first, first, second, first));
        core.memory.cpuWaits = 0;
    }
}

// --- textures ------------------------------------------------------------------------------------------------------

// A part in the middle that begins and ends with whole blocks.
D3D10_DDI_BOX PartOf(const TextureCase& test, const D3D10_DDI_BOX& all) {
    // Dividing before multiplying rounds down to whole blocks. For 70 by 40 texels in blocks of 4
    // by 4, left is 20, top 12 and bottom 36, while right stays at the edge, 70. The lower limits
    // of 1 keep the box from being empty where a size is 1.
    const INT width = test.blockWidth, height = test.blockHeight;
    return {all.right / 3 / width * width,
            all.bottom / 3 / height * height,
            all.back / 3,
            all.right,
            std::max((all.bottom - 1) / height * height, 1),
            std::max(all.back - 1, 1)};
}

// Puts the rows of a box into the place that they have among the rows of the whole subresource.
void Insert(const TextureCase& test, const D3D10_DDI_BOX& all, const D3D10_DDI_BOX& box, const ByteVector& part,
            ByteVector& whole) {
    // These are rows of blocks, counted through all slices. If the part has 6 of them in a slice,
    // its row 8 lies in slice front + 1 and is the third row there.
    const Rows rows = test.RowsOf(all), partRows = test.RowsOf(box);
    const size_t x = box.left / test.blockWidth * test.elementBytes;
    for (size_t row = 0; row < partRows.count * partRows.slices; ++row) {
        const size_t z = box.front + row / partRows.count;
        const size_t y = box.top / test.blockHeight + row % partRows.count;
        std::memcpy(&whole[(z * rows.count + y) * rows.bytes + x], &part[row * partRows.bytes], partRows.bytes);
    }
}

// The host looks into the memory itself.
TEST_F(SUITE(Updates), WriteTheirBoxAndNothingElse) {
    // Makes the pitches larger than the data: rows of 280 bytes lie 292 apart, and 40 of them make
    // a slice pitch of 11692. An update that ignored the pitches would bring padding into the
    // texture.
    constexpr uint32_t kPadding = 12;
    for (const bool isBusy : {false, true}) {
        for (TextureCase test : TexturesOfEveryKind()) {
            SCOPED_TRACE(testing::Message() << test.name << (isBusy ? ", while the GPU reads it" : ""));
            test.texture.bind = kSampled;
            test.texture.usage = kDefault;
            const auto resource = device.Create(test.texture);
            // Takes a subresource other than the first where there is one: with 3 mips and 2
            // slices it is mip 1 of slice 1, which has index 4.
            const UINT mip = test.texture.mips / 2, slice = test.texture.slices - 1;
            const D3D10_DDI_BOX all = test.BoxOf(mip), part = PartOf(test, all);
            ByteVector expected(test.RowsOf(all).Size());
            // The whole subresource goes first, so each byte has a known value before the part is
            // written over it.
            for (const D3D10_DDI_BOX& box : {all, part}) {
                const Rows rows = test.RowsOf(box);
                const UINT rowPitch = rows.bytes + kPadding, slicePitch = rowPitch * rows.count + kPadding;
                const ByteVector contents = Pattern(rows.Size(), box.left);
                ByteVector padded(slicePitch * rows.slices);
                ForEachRow({padded.data(), rowPitch, slicePitch}, rows,
                           [&](uint8_t* row, size_t at) { std::memcpy(row, &contents[at], rows.bytes); });
                if (isBusy) ReadByGpu(resource, 4);
                device.Update(resource, padded.data(), rowPitch, slicePitch, slice * test.texture.mips + mip, &box);
                Insert(test, all, box, contents, expected);
            }
            // The host does not wait for the GPU when it looks into memory, so the updates have to
            // be complete.
            device.Finish();
            ByteVector found;
            for (INT z = 0; z < all.back; ++z)
                found = Joined(found, device.Contents<uint8_t>(resource, mip, slice + z));
            EXPECT_EQ(found, expected);
        }
    }
}

// Both go through a copy of the texture.
TEST_F(SUITE(Updates), LeaveAloneWhatAMapShows) {
    constexpr Rows kMip0{16 * 4, 16, 8}, kMip1{8 * 4, 8, 4};
    const auto volume = device.Create(
        host::Texture{.width = 16, .height = 16, .depth = 8, .bind = kSampled, .mips = 2, .dimension = k3D});
    const ByteVector first = Pattern(kMip0.Size(), 1), second = Pattern(kMip1.Size(), 2);
    // Mip 0 stays mapped while mip 1 is updated, and is written after that. The update must leave
    // the mapped pointer usable, and the unmap must not bring back the old mip 1.
    const auto mapped = device.Map(volume, D3D10_DDI_MAP_WRITE);
    ReadByGpu(volume, 4);
    device.Update(volume, second.data(), kMip1.bytes, kMip1.SliceBytes(), 1);
    ForEachRow(mapped, kMip0, [&](uint8_t* row, size_t at) { std::memcpy(row, &first[at], kMip0.bytes); });
    device.Unmap(volume);
    EXPECT_EQ(ReadMapped(device, volume, kMip0), first);
    EXPECT_EQ(ReadMapped(device, volume, kMip1, 1), second);
}

TEST_F(SUITE(Updates), ReachEveryPlane) {
    constexpr UINT kWidth = 24, kHeight = 10;
    constexpr Rows kRows{kWidth, kHeight * 3 / 2};
    constexpr D3D10_DDI_BOX kPart{4, 2, 0, 12, 8, 1};
    ByteVector contents = Pattern(kRows.Size(), 1);
    // The box is 8 bytes wide and covers 6 rows of the first plane and 3 of the second, which has
    // half as many.
    const ByteVector part = Pattern(8 * 9, 2);
    const D3D10_DDIARG_SUBRESOURCE_UP initial{contents.data(), kWidth, 0};
    const host::Texture texture{.width = kWidth, .height = kHeight, .format = DXGI_FORMAT_NV12, .bind = kSampled};
    const auto resource = device.Create(texture, {&initial, 1});
    ReadByGpu(resource, 4);
    device.Update(resource, part.data(), 8, 0, 0, &kPart);
    for (size_t row = 0; row < 9; ++row) {
        // The second plane begins at row 10, and the top of 2 becomes 1 there, so rows 6 to 8 of
        // the part go to rows 11 to 13. The column stays at 4, because two columns share a pair of
        // 2 bytes.
        const size_t y = row < 6 ? 2 + row : kHeight + 1 + row - 6;
        std::memcpy(&contents[y * kWidth + 4], &part[row * 8], 8);
    }
    EXPECT_EQ(ReadMapped(device, resource, kRows), contents);
}

}  // namespace
}  // namespace CORE
