/*
 * Runs both copy functions over many sizes and destination offsets and compares the whole
 * destination, so that a stray write on either side shows as well as a wrong byte.
 */
#include "driver/common/copy.h"

#include "tests/bytes.h"

#include <gtest/gtest.h>

#include <cstddef>
#include <numeric>
#include <vector>

namespace {

TEST(Copies, WriteExactlyTheirBytesWhereverTheyLie) {
    constexpr uint32_t kPastTheCaches = 0x80000;
    std::vector<uint32_t> sizes(150);
    std::iota(sizes.begin(), sizes.end(), 0);
    // After 0 to 149 come 1000, 524288 and 524321 bytes.
    sizes.insert(sizes.end(), {1000, kPastTheCaches, kPastTheCaches + 33});
    for (const auto copy : {FastMemCopy, StreamingCopy}) {
        for (const uint32_t size : sizes) {
            const ByteVector from = Pattern(size, 1);
            // Large sizes try only the offsets 0, 5, 10 and 15.
            for (uint32_t before = 0; before < 16; before += size < 1000 ? 1 : 5) {
                constexpr uint8_t kUntouched = 0xEE;
                ByteVector expected(before + size + 16, kUntouched), to = expected;
                std::copy(from.begin(), from.end(), expected.begin() + before);
                copy(to.data() + before, from.data(), size);
                ASSERT_EQ(to, expected) << size << " bytes at " << before;
            }
        }
    }
}

}  // namespace
