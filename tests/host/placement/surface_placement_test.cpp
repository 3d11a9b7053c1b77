/*
 * Checks where the bytes of a surface are placed in memory. A brute-force map of all bytes shows
 * that subresources neither overlap nor leave the surface, a second test compares runs with single
 * bytes, and a third pins down the rounding of mips made of blocks.
 */
#include "host/placement/surface_placement.h"

#include <gtest/gtest.h>

#include <vector>

namespace host {
namespace {

// Marks every byte of every subresource: none may be marked twice, and none may lie beyond EndOf.
void ExpectNoOverlap(const SurfaceShape& shape, uint32_t mips, uint32_t slices) {
    // The end of the last subresource is taken as the size of the whole, so mips and slices must
    // be at least 1.
    std::vector<bool> taken(EndOf(shape, mips - 1, slices - 1, shape.sampleCount - 1));
    for (uint32_t slice = 0; slice < slices; ++slice)
        for (uint32_t sample = 0; sample < shape.sampleCount; ++sample)
            for (uint32_t mip = 0; mip < mips; ++mip)
                for (uint32_t y = 0; y < MipHeight(shape, mip); ++y) {
                    const PlacedRow row = Place(shape, mip, slice, sample).Row(y);
                    for (uint32_t x = 0; x < MipWidth(shape, mip) * shape.elementBytes; ++x) {
                        // Comes before the lookup, since the vector doesn't check its index.
                        ASSERT_LT(row.At(x), taken.size());
                        ASSERT_FALSE(taken[row.At(x)]) << "mip " << mip << " slice " << slice << " y " << y;
                        taken[row.At(x)] = true;
                    }
                }
}

TEST(SurfacePlacement, EveryByteHasItsOwnPlaceInEveryTileMode) {
    for (TileMode mode : {TileMode::Linear, TileMode::TileW, TileMode::TileX, TileMode::TileY}) {
        // Sizes that are no powers of two leave partly filled tiles. Seven mips bring the width
        // from 100 down to 1.
        SurfaceShape shape{.tileMode = mode, .elementBytes = 4, .width = 100, .height = 37, .rowPitch = 512};
        shape.sampleCount = 2;
        // RowsOfMips reads the shape, so the fields above must be set first.
        shape.sliceRows = static_cast<uint32_t>(RowsOfMips(shape, 7));
        SCOPED_TRACE(static_cast<uint32_t>(mode));
        ExpectNoOverlap(shape, 7, 3);
    }
}

TEST(SurfacePlacement, RunsCoverARowInOrder) {
    const SurfaceShape shape{.tileMode = TileMode::TileY, .width = 400, .height = 64, .rowPitch = 512, .left = 8};
    const PlacedRow row = Place(shape, 0, 0).Row(33);
    uint32_t next = 0;
    // Both ends of a run are compared with At, and the sum of lengths shows that no byte was
    // skipped.
    row.ForEachRun(5, 300, [&](uint64_t offset, uint32_t done, uint32_t length) {
        EXPECT_EQ(done, next);
        EXPECT_EQ(offset, row.At(5 + done));
        EXPECT_EQ(offset + length - 1, row.At(5 + done + length - 1));
        next += length;
    });
    EXPECT_EQ(next, 300u);
}

TEST(SurfacePlacement, MipsOfBlocksAreCountedInTexels) {
    const SurfaceShape shape{.elementBytes = 8, .blockWidth = 4, .blockHeight = 4, .width = 5, .height = 5};
    // Five blocks are 20 texels, so mip 1 has 10, which need 3 blocks. Halving the blocks would
    // give 2.
    EXPECT_EQ(MipWidth(shape, 1), 3u);  // 10 texels
    EXPECT_EQ(MipHeight(shape, 4), 1u);
}

}  // namespace
}  // namespace host
