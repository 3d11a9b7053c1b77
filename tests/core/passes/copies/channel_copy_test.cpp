// Pictures whose channels are taken apart, and shown again.
#include "driver/core/resources/surfaces/channel_layout.h"
#include "tests/bytes.h"
#include "tests/core/core_test.h"
#include "tests/resource_flags.h"

namespace CORE {
namespace {

// Copies a picture of 10 x 3 texels into textures that keep each channel in a slice of its own,
// where one element holds the same channel of three or four neighbouring texels. CreateApart makes
// such a texture and marks its layout; the tests copy picture_ into it, whole or in part, and
// compare bytes with contents_. One test also copies the slices on into a single texture, stacked
// on top of each other, and another looks into the submitted batch instead of the texels.
class SUITE(ChannelCopies) : public CoreTest {
protected:
    static constexpr uint32_t kWidth = 10, kHeight = 3;

    D3D10DDI_HRESOURCE CreateApart(LayoutFlag neighbours, DXGI_FORMAT format) {
        const uint32_t texels = neighbours == kFourNeighbours ? 4 : 3;
        // Rounded up, so the last element may be filled only in part: 10 texels take 3 elements of
        // four, or 4 elements of three.
        const auto apart = device.Create(host::Texture{.width = (kWidth + texels - 1) / texels,
                                                       .height = kHeight,
                                                       .format = format,
                                                       .bind = kSampled,
                                                       .slices = 4});
        ResourceFrom(apart)->main.layout->request.flags.Set(neighbours);
        return apart;
    }

    // Has to stay before initial_, which points into these bytes, and picture_, which is created
    // from initial_.
    const ByteVector contents_ = Pattern(kWidth * kHeight * 4, 1);
    const D3D10_DDIARG_SUBRESOURCE_UP initial_{contents_.data(), kWidth * 4, 0};
    const D3D10DDI_HRESOURCE picture_ =
        device.Create(host::Texture{.width = kWidth, .height = kHeight, .bind = kSampled}, {&initial_, 1});
};

TEST_F(SUITE(ChannelCopies), GiveEachChannelItsSlice) {
    for (const auto& [neighbours, format, first] : {std::tuple{kFourNeighbours, DXGI_FORMAT_R8G8B8A8_UNORM, 0u},
                                                    {kThreeNeighbours, DXGI_FORMAT_B8G8R8A8_UNORM, 2u}}) {
        const auto apart = CreateApart(neighbours, format);
        const uint32_t texels = neighbours == kFourNeighbours ? 4 : 3, elements = (kWidth + texels - 1) / texels;
        device.ResourceCopy(apart, picture_);
        const auto shown = device.Create(host::Texture{.width = elements, .height = 3 * kHeight, .usage = kStaging});
        device.ResourceCopy(shown, apart);
        device.Finish();
        const auto stacked = device.Contents<uint8_t>(shown);
        for (uint32_t slice = 0; slice < 4; ++slice) {
            const auto found = device.Contents<uint8_t>(apart, 0, slice);
            for (uint32_t y = 0; y < kHeight; ++y)
                for (uint32_t x = 0; x < kWidth; ++x) {
                    // With four neighbours, texel 6 of row 1 is byte 2 of element 1: (1 * 3 + 1) *
                    // 4 + 2 = 18. Where first is 2, red is the third byte of a texel, so slice 0
                    // takes channel 2 and slice 2 takes channel 0.
                    const uint32_t at = (y * elements + x / texels) * 4 + x % texels,
                                   channel = first ? 2 - slice : slice;
                    const uint8_t expected = slice < 3 ? contents_[(y * kWidth + x) * 4 + channel] : 0;
                    ASSERT_EQ(found[at], expected) << "slice " << slice << ", texel " << x << ", " << y;
                    // Only three slices are stacked, each found.size() bytes long, so slice 3 must
                    // be ruled out before stacked is indexed.
                    ASSERT_TRUE(slice == 3 || stacked[slice * found.size() + at] == expected);
                }
        }
    }
}

TEST_F(SUITE(ChannelCopies), RunInFewThreads) {
    adapter.kernel.KeepSubmissions();
    device.ResourceCopy(CreateApart(kFourNeighbours, DXGI_FORMAT_R8G8B8A8_UNORM), picture_);
    device.Finish();
    const std::vector<uint32_t> batch = adapter.kernel.TakeSubmissions().back().dwords;
    const auto pixelStage = std::ranges::find(batch, 0x7820000A);
    // Fails too when the command is missing, and ensures that dword 6 can be read.
    ASSERT_GT(batch.end() - pixelStage, 6);
    EXPECT_EQ(pixelStage[6] >> 23, ByFamily(15u, 6u));
}

// Texels 4 to 7 come from 2 to 5.
TEST_F(SUITE(ChannelCopies), LeaveElementsAloneThatTheyOnlyTouch) {
    const auto apart = CreateApart(kFourNeighbours, DXGI_FORMAT_R8G8B8A8_UNORM);
    // Columns 1 to 8 go to 3 to 10. Element 0 would get only its texel 3, and element 2 only 8 to
    // 10, so both stay zero; element 1 of row 1 is complete, and starts at byte 3 * 4 + 4 = 16.
    const D3D10_DDI_BOX box{1, 0, 0, 9, 1, 1};
    device.ResourceCopyRegion(apart, 0, 3, 1, 0, picture_, 0, &box, 0);
    device.Finish();
    ByteVector expected(3 * kHeight * 4);
    for (uint32_t i = 0; i < 4; ++i) expected[16 + i] = contents_[(2 + i) * 4];
    EXPECT_EQ(device.Contents<uint8_t>(apart), expected);
}

}  // namespace
}  // namespace CORE
