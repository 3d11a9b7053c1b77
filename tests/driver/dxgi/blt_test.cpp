// Copies that DXGI asks for on the way to the screen.
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/resource_contents.h"

#include <numeric>
#include <vector>

namespace {

using testing::Each;

// Blits small textures of known texels through the driver's DXGI Blt and Blt1 entries and compares
// what arrives in the destination. A test fills its source with initial data, an update or a
// clear, blits it into a target and reads that target back. Along the way the blits turn, stretch,
// convert, clip, move single planes and resolve samples. Blits that name something that isn't
// there have to answer E_INVALIDARG.
class Blits : public DeviceTest {};
ON_BOTH_FAMILIES(Blits);

TEST_P(Blits, TurnStretchConvertAndCut) {
    device.bearsAllErrors = true;
    constexpr uint32_t a = 0xFF000001, b = 0xFF000002, c = 0xFF000003, d = 0xFF000004;
    const std::vector<uint32_t> texels = {a, b, c, d};
    // A row is two texels of 4 bytes, so the pitch is 8, and both rows together take 16 bytes.
    const D3D10_DDIARG_SUBRESOURCE_UP contents{texels.data(), 8, 16};
    const auto source = device.Create(host::Texture{.width = 2, .height = 2, .bind = kSampled}, {&contents, 1});
    // The source shows a b above c d, and the lists are read row by row. ROTATE90 turns the
    // picture counterclockwise: the right column b d becomes the top row, and a c the bottom one.
    const std::pair<DXGI_DDI_MODE_ROTATION, std::vector<uint32_t>> turned[] = {
        {DXGI_DDI_MODE_ROTATION_IDENTITY, {a, b, c, d}},
        {DXGI_DDI_MODE_ROTATION_ROTATE90, {b, d, a, c}},
        {DXGI_DDI_MODE_ROTATION_ROTATE180, {d, c, b, a}},
        {DXGI_DDI_MODE_ROTATION_ROTATE270, {c, a, d, b}},
    };
    for (const auto& [rotation, expected] : turned) {
        // A new target for each rotation, so that texels left by the one before can't satisfy the
        // comparison.
        const auto target = device.Create(host::Texture{.width = 2, .height = 2, .bind = kTarget});
        EXPECT_EQ(
            device.dxgi.Blt(
                {.hDstResource = target, .DstRight = 2, .DstBottom = 2, .hSrcResource = source, .Rotate = rotation}),
            S_OK);
        device.Finish();
        EXPECT_EQ(device.Contents(target), expected) << "rotation " << rotation;
    }

    // The lower right texel alone, four times as large, in a format with red and blue exchanged.
    const auto large =
        device.Create(host::Texture{.width = 4, .height = 4, .format = DXGI_FORMAT_B8G8R8A8_UNORM, .bind = kTarget});
    DXGI_DDI_ARG_BLT1 part{.hDstResource = large, .DstRight = 4, .DstBottom = 4, .hSrcResource = source};
    // From 1, 1 up to 2, 2, with the right and bottom edges left out, lies just d.
    part.SrcLeft = part.SrcTop = 1;
    part.SrcRight = part.SrcBottom = 2;
    EXPECT_EQ(device.dxgi.Blt1(part), S_OK);
    device.Finish();
    // The 4 in d is its red, in the lowest byte of the source. The target keeps red in bits 16 to
    // 23, so 0xFF000004 arrives as 0xFF040000.
    EXPECT_THAT(device.Contents(large), Each(0xFF040000));

    // The source is 2 wide, so a source rectangle that ends at 3 is refused. Destinations are
    // treated differently: DrawWhatFits lets them reach over the edge.
    part.SrcRight = 3;
    EXPECT_EQ(device.dxgi.Blt1(part), E_INVALIDARG);
    EXPECT_EQ(device.dxgi.Blt({.hDstResource = large}), E_INVALIDARG);
    device.TakeErrors();
    const auto buffer = device.Create(host::Buffer{.size = 64, .bind = kVertices});
    // A buffer is no picture, and a texture with one subresource has no number 1. The largest UINT
    // would wrap around to 0 if one were added to it, so it tests the bounds check itself.
    for (const auto& [resource, subresource] : {std::pair{buffer, 0u}, {source, 1u}, {source, 0xFFFFFFFFu}})
        EXPECT_EQ(device.dxgi.Blt({.hDstResource = large, .hSrcResource = resource, .SrcSubresource = subresource}),
                  E_INVALIDARG);
}

TEST_P(Blits, DrawWhatFits) {
    constexpr uint32_t a = 0xFF000001, b = 0xFF000002, c = 0xFF000003, d = 0xFF000004;
    const std::vector<uint32_t> texels = {a, b, c, d};
    const D3D10_DDIARG_SUBRESOURCE_UP contents{texels.data(), 8, 16};
    const auto source = device.Create(host::Texture{.width = 2, .height = 2, .bind = kSampled}, {&contents, 1});
    // At this size one source texel covers 524288 pixels each way, so the 2 by 2 target sees
    // nothing but a.
    constexpr UINT kFar = 1 << 20;
    // The rectangle may reach over the target's edge, and the rest is cut off without moving or
    // shrinking the picture. With 0, 0, 4, 2 and ROTATE270 the turned picture c a above d b
    // becomes twice as wide, c c a a above d d b b, and its left half c c d d remains. A rectangle
    // wholly outside still succeeds and changes nothing.
    const struct {
        UINT left, top, right, bottom;
        DXGI_DDI_MODE_ROTATION rotation;
        std::vector<uint32_t> expected;
    } kCases[] = {
        {1, 0, 3, 2, DXGI_DDI_MODE_ROTATION_IDENTITY, {0, a, 0, c}},
        {0, 1, 2, 3, DXGI_DDI_MODE_ROTATION_ROTATE90, {0, 0, b, d}},
        {1, 1, 3, 3, DXGI_DDI_MODE_ROTATION_ROTATE180, {0, 0, 0, d}},
        {0, 0, 4, 2, DXGI_DDI_MODE_ROTATION_ROTATE270, {c, c, d, d}},
        {0, 0, kFar, kFar, DXGI_DDI_MODE_ROTATION_IDENTITY, {a, a, a, a}},
        {2, 0, 4, 2, DXGI_DDI_MODE_ROTATION_IDENTITY, {0, 0, 0, 0}},
    };
    for (const auto& [left, top, right, bottom, rotation, expected] : kCases) {
        const auto target = device.Create(host::Texture{.width = 2, .height = 2, .bind = kTarget});
        // The source texels all have an alpha of 0xFF, so a 0 in the result marks a texel that the
        // blit left alone.
        device.ClearRenderTargetView(device.Create(host::RenderTargetView{target}), std::array<FLOAT, 4>{}.data());
        EXPECT_EQ(device.dxgi.Blt({.hDstResource = target,
                                   .DstLeft = left,
                                   .DstTop = top,
                                   .DstRight = right,
                                   .DstBottom = bottom,
                                   .hSrcResource = source,
                                   .Rotate = rotation}),
                  S_OK);
        device.Finish();
        EXPECT_EQ(device.Contents(target), expected) << left << ' ' << top << ' ' << right << ' ' << bottom;
    }
}

// The second one has half the size, and a number behind all subresources.
TEST_P(Blits, MoveEachPlane) {
    constexpr UINT kWidth = 16, kHeight = 8;
    // NV12 has 8 rows of brightness and below them 4 rows of color at half the height, 12 rows of
    // 16 bytes in all.
    const Rows rows{kWidth, kHeight + kHeight / 2};
    ByteVector planes(rows.Size());
    // The 192 bytes count from 1 to 192 without a repetition, so a byte in the wrong place shows.
    std::iota(planes.begin(), planes.end(), uint8_t{1});
    const host::Texture kind{
        .width = kWidth, .height = kHeight, .format = DXGI_FORMAT_NV12, .bind = kTarget | kSampled};
    const auto source = device.Create(kind), target = device.Create(kind);
    device.Update(source, planes.data(), kWidth);
    // The rectangle counts in texels of the plane: plane 1 is 8 by 4, but its texels have two
    // bytes, so a row still has 16.
    for (const UINT plane : {0, 1})
        EXPECT_EQ(device.dxgi.Blt({.hDstResource = target,
                                   .DstSubresource = plane,
                                   .DstRight = kWidth >> plane,
                                   .DstBottom = kHeight >> plane,
                                   .hSrcResource = source,
                                   .SrcSubresource = plane}),
                  S_OK);
    EXPECT_EQ(ReadMapped(device, target, rows), planes);
    EXPECT_EQ(device.dxgi.Blt(
                  {.hDstResource = target, .DstSubresource = 2, .DstRight = 1, .DstBottom = 1, .hSrcResource = source}),
              E_INVALIDARG);
}

TEST_P(Blits, ResolveSamplesOnTheWay) {
    const auto source = device.Create(host::Texture{.width = 4, .height = 4, .bind = kTarget, .samples = 4});
    device.ClearRenderTargetView(device.Create(host::RenderTargetView{source}), kGreen.data());
    // The larger target needs stretching as well as resolving, the other one has the size of the
    // source. All samples are green, so any mixture of them has to be green too.
    for (const auto& [size, flags] : {std::pair{8u, kBltStretch | kBltPresent}, {4u, kBltPresent}}) {
        const auto target = device.Create(host::Texture{.width = size, .height = size, .bind = kTarget});
        EXPECT_EQ(device.dxgi.Blt({.hDstResource = target,
                                   .DstRight = size,
                                   .DstBottom = size,
                                   .hSrcResource = source,
                                   .Flags = flags,
                                   .Rotate = DXGI_DDI_MODE_ROTATION_IDENTITY}),
                  S_OK);
        device.Finish();
        EXPECT_THAT(device.Contents(target), Each(kGreenTexel)) << size;
    }
}

}  // namespace
