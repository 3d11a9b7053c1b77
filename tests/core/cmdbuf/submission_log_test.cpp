/*
 * Checks the two pieces of bookkeeping behind a submission: the byte ring, whose position and wrap
 * count move with each appended record, and the page ranges, which must come out sorted, rounded
 * to whole pages and merged.
 */
#include "driver/core/cmdbuf/submission_log.h"

#include "tests/core/core_test.h"

#include <vector>

namespace CORE {
namespace {

TEST(SUITE(SubmissionLog), GoesRoundWithoutLosingAByte) {
    struct Case {
        uint32_t position;
        size_t length;
        uint32_t newPosition;
        uint16_t wraps;
    };
    constexpr uint32_t kSize = SubmissionLog::kSize;
    // A record that ends exactly at the end counts as a wrap and leaves position 0. From kSize -
    // 3, 8 bytes end at 5. One byte more than the ring holds changes neither number.
    constexpr Case kCases[] = {
        {0, kSize, 0, 1}, {0, kSize + 1, 0, 0}, {kSize - 3, 8, 5, 1}, {kSize - 8, 8, 0, 1}, {100, 8, 108, 0}};
    for (const Case& each : kCases) {
        const auto log = std::make_unique<SubmissionLog>();
        log->position = each.position;
        std::vector<std::byte> record(each.length);
        for (size_t i = 0; i < record.size(); ++i) record[i] = std::byte(i * 7 + 1);
        log->Append(std::span<const std::byte>(record));
        EXPECT_EQ(log->position, each.newPosition);
        EXPECT_EQ(log->wraps, each.wraps);
        for (size_t i = 0; i < record.size() && each.length <= kSize; ++i)
            ASSERT_EQ(log->ring[(each.position + i) % kSize], record[i]);
    }
}

TEST(SUITE(SubmissionLog), JoinsPagesThatTouch) {
    PageRanges pages;
    pages.Add(0x5010, 1);
    pages.Add(0x1FFF, 2);
    pages.Add(0x9000, 0x1000);
    EXPECT_THAT(pages.All(), testing::ElementsAre(PageRanges::Range{0x1000, 0x3000}, PageRanges::Range{0x5000, 0x6000},
                                                  PageRanges::Range{0x9000, 0xA000}));
    // Fills the gap from 0x3000 to 0x5000 exactly, so both neighbours merge with it.
    pages.Add(0x3000, 0x2000);
    pages.Add(0x5000, 0x10);
    EXPECT_THAT(pages.All(),
                testing::ElementsAre(PageRanges::Range{0x1000, 0x6000}, PageRanges::Range{0x9000, 0xA000}));
}

}  // namespace
}  // namespace CORE
