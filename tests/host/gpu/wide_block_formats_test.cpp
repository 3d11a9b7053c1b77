// Blocks that were put together by hand, where no picture of the driver's tests reaches.
#include "host/gpu/surfaces/wide_block_formats.h"

#include <gtest/gtest.h>

namespace host {
namespace {

constexpr uint16_t kSignedBc6h = 0x1A1;

class BlockWriter {
public:
    BlockWriter& Add(int32_t value, uint32_t bits) {
        for (uint32_t i = 0; i < bits; ++i, ++at_)
            block[at_ / 32] |= (static_cast<uint32_t>(value) >> i & 1) << at_ % 32;
        return *this;
    }
    Texel block{};

private:
    uint32_t at_ = 0;
};

// Ends of 11 bits, the second as what it adds to the first: that may lead out of the range at one side, and in again at
// the other.
TEST(WideBlocks, SignedEndsAddUp) {
    BlockWriter writer;
    writer.Add(7, 5);
    for (const int32_t end : {-100, 100, 1000}) writer.Add(end, 10);
    for (const auto& [end, delta] : {std::pair{-100, 20}, {100, -200}, {1000, 100}})
        writer.Add(delta, 9).Add(end >> 10, 1);
    for (uint32_t texel = 0; texel < 16; ++texel) writer.Add(texel == 15 ? 15 : 0, texel == 0 ? 3 : 4);

    BlockTexels texels{};
    ASSERT_TRUE(DecodeWideBlock(kSignedBc6h, writer.block, texels));
    // The half floats for -100, 100 and 1000; then for -80, -100 and 1100, which is -948 in 11 bits.
    EXPECT_EQ(texels[0], (std::array{-0x1.0acp-12f, 0x1.0acp-12f, 0x1.49cp15f, 0.0f}));
    EXPECT_EQ(texels[15], (std::array{-0x1.6fcp-13f, -0x1.0acp-12f, -0x1.b6cp13f, 0.0f}));
}

}  // namespace
}  // namespace host
