/*
 * Checks the locks of a guard from the side of a second handle to the same file, as another user
 * of the file would meet them. One guard holds either regions or the whole file, gives back only
 * what it took, and releases the rest when it is destroyed.
 */
#include "driver/shadercache/file_lock.h"

#include "tests/platform/processes.h"

#include <gtest/gtest.h>

#include <optional>

namespace {

using namespace std::chrono_literals;
using Utils::FileLockGuard;
using enum Utils::FileLockMode;

class FileLocks : public testing::Test {
protected:
    FileLocks() {
        for (platform::File* opener : {&file, &other}) {
            EXPECT_EQ(opener->Open(u"C:\\file", platform::Access::ReadWrite, platform::Share::ReadWrite), 0u);
        }
    }
    // The temporary guard gives its lock back at the end of the expression, so asking changes
    // nothing. It asks for an exclusive lock, which a shared one also prevents.
    bool IsFree(uint64_t offset) const { return FileLockGuard(other).TryLockRegion(offset, 1, Exclusive); }

    TestDrive drive;
    platform::File file, other;
    // Declared last, so it is destroyed while the file that it refers to still exists.
    std::optional<FileLockGuard> guard{file};
};

TEST_F(FileLocks, AGuardHoldsTheWholeFileOrRegions) {
    ASSERT_TRUE(guard->TryLockRegion(10, 5, Exclusive) && guard->TryLockRegion(20, 5, Shared));
    // While regions are held the whole file is refused, and a region is released only with the
    // length it was locked with: 4 instead of 5 fails.
    EXPECT_FALSE(guard->LockWholeFile(0ms, Shared) || guard->UnlockWholeFile() || guard->UnlockRegion(10, 4));
    EXPECT_THROW(FileLockGuard(other, 12, 1, Shared), Utils::FileLockGuardException);
    EXPECT_TRUE(guard->UnlockRegion(10, 5) && IsFree(10) && !IsFree(20));
    EXPECT_TRUE(guard->UnlockRegion(20, 5));

    ASSERT_TRUE(guard->LockWholeFile(0ms, Shared));
    EXPECT_FALSE(guard->TryLockRegion(10, 5, Shared) || guard->UnlockRegion(10, 5) || IsFree(10));
    EXPECT_TRUE(guard->UnlockWholeFile() && IsFree(10));
}

TEST_F(FileLocks, WhatAGuardTookOnAnyThreadGoesWithIt) {
    auto holder = std::make_optional<FileLockGuard>(other, 30, 1, Exclusive);
    auto region = guard->LockRegionAsync(30, 1, 1h, Exclusive);
    // Shows that the request is really waiting before the holder lets go.
    EXPECT_EQ(region.wait_for(10ms), std::future_status::timeout);
    holder.reset();
    EXPECT_TRUE(region.get() && !IsFree(30));
    // The old guard is destroyed here, and with it goes the lock that another thread took for it.
    guard.emplace(file);
    EXPECT_TRUE(IsFree(30));
    EXPECT_TRUE(guard->LockWholeFileAsync(0ms, Exclusive).get() && !IsFree(30));
    guard.reset();
    EXPECT_TRUE(IsFree(30));
}

}  // namespace
