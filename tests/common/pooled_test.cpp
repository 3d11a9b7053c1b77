/*
 * Tests a small store of memory blocks, first for what it takes and gives back, then with four
 * threads that share it.
 */
#include "driver/common/pooled.h"

#include <gtest/gtest.h>

#include <set>
#include <thread>
#include <vector>

namespace {

TEST(KeptBlocks, ComeBackAndOthersGo) {
    KeptBlocks kept;
    EXPECT_EQ(kept.Take(), nullptr);
    std::set<void*> blocks;
    while (blocks.size() < KeptBlocks::kMost) blocks.insert(::operator new(16));
    // Null means that the block was taken in; a full store hands the block back instead.
    for (void* const block : blocks) EXPECT_EQ(kept.Keep(block), nullptr);
    int other;
    EXPECT_EQ(kept.Keep(&other), &other) << "there is no room";
    for (size_t i = 0; i < KeptBlocks::kMost / 2; ++i) {
        void* const block = kept.Take();
        // Erasing succeeds just once for each block, so a block that came out twice would fail
        // here.
        EXPECT_EQ(blocks.erase(block), 1);
        ::operator delete(block);
    }
}

// What is lost or freed twice, the address checks find.
TEST(KeptBlocks, BelongToOneThreadAtATime) {
    KeptBlocks kept;
    const auto work = [&kept](uint32_t number) {
        for (int i = 0; i < 2000; ++i) {
            void* block = kept.Take();
            if (!block) block = ::operator new(sizeof number);
            // Volatile makes the later comparison read the memory again, so another thread's mark
            // would be seen.
            auto& mark = *static_cast<volatile uint32_t*>(block);
            mark = number;
            if (i % 64 == 0) std::this_thread::yield();
            ASSERT_EQ(mark, number);
            ::operator delete(kept.Keep(block));
        }
    };
    // Declared after the store, so the threads are joined before it is destroyed.
    std::vector<std::jthread> threads;
    for (uint32_t number = 0; number < 4; ++number) threads.emplace_back(work, number);
}

}  // namespace
