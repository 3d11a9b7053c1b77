/*
 * Asks the layout client about a list of memory usages and collects the answers in a set, which
 * drops duplicates, so a set as large as the list proves that no two usages share an answer.
 */
#include "tests/host/companions/layout_library.h"

#include <set>

namespace {

TEST_F(LayoutLibrary, EveryUsageOfCommandsHasItsOwnCachePolicy) {
    std::set<uint8_t> policies;
    for (uint32_t usage : {28, 34, 35, 36, 37, 39, 41, 42, 48, 55, 72}) {
        const uint8_t policy = client_->CachePolicy(static_cast<MemoryUsage>(usage));
        EXPECT_TRUE(policy != 0 && (policy & 0x81) == 0) << usage;  // 7 bits, the lowest kept for protected memory
        policies.insert(policy);
    }
    EXPECT_EQ(policies.size(), 11u);
}

TEST_F(LayoutLibrary, EveryAccessHasItsOwnAddressSpaceKind) {
    std::set<uint8_t> kinds;
    for (uint32_t usage : {5, 7, 12, 14, 16}) kinds.insert(client_->AddressSpaceKind(static_cast<MemoryUsage>(usage)));
    EXPECT_EQ(kinds.size(), 5u);
    // The set is sorted, so its last element is the largest kind.
    EXPECT_LE(*kinds.rbegin(), 5);
}

}  // namespace
