#include "platform/played/file.h"

#include "platform/played/clock.h"
#include "tests/platform/processes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sys/stat.h>

#include <future>
#include <thread>

namespace {

using namespace platform;
using namespace std::chrono_literals;
using testing::ElementsAre;

constexpr uint64_t kWholeFile = ~uint64_t{0};

class Files : public testing::Test {
protected:
    // Opens the file in another process and returns the error.
    uint32_t OpenElsewhere(Access access, Share share) {
        const auto gives = [&](uint32_t error) {
            return InAnotherProcess([&] { return File().Open(path, access, share) == error; });
        };
        return gives(0) ? 0 : gives(kErrorSharingViolation) ? kErrorSharingViolation : kErrorGeneralFailure;
    }

    TestDrive drive;
    const std::u16string path = u"C:\\Größe\\file";
    const bool folderMade = CreateFolder(u"C:\\Größe") == 0;
};

TEST_F(Files, ShareModesHoldBetweenProcesses) {
    struct Row {
        Access firstAccess;
        Share firstShare;
        Access access;
        Share share;
        uint32_t error;
    };
    constexpr auto kRead = Access::Read, kWrite = Access::ReadWrite;
    const Row rows[] = {
        {kWrite, Share::ReadWrite, kWrite, Share::ReadWrite, 0},
        {kWrite, Share::ReadWrite, kRead, Share::None, kErrorSharingViolation},
        {kWrite, Share::Read, kRead, Share::ReadWrite, 0},
        {kWrite, Share::Read, kRead, Share::Read, kErrorSharingViolation},
        {kWrite, Share::Read, kWrite, Share::ReadWrite, kErrorSharingViolation},
        {kRead, Share::Read, kRead, Share::Read, 0},
        {kRead, Share::None, kRead, Share::ReadWrite, kErrorSharingViolation},
    };
    ASSERT_EQ(File().Open(path, kWrite, Share::None), 0u);
    for (const Row& row : rows) {
        SCOPED_TRACE(&row - rows);
        // In another process, and beside each other in one.
        EXPECT_TRUE(InAnotherProcess([&] {
            File first, second;
            return first.Open(path, row.firstAccess, row.firstShare) == 0 &&
                   second.Open(path, row.access, row.share) == row.error;
        }));
        File first;
        ASSERT_EQ(first.Open(path, row.firstAccess, row.firstShare), 0u);
        EXPECT_EQ(OpenElsewhere(row.access, row.share), row.error);
    }
}

TEST_F(Files, AnExclusiveRegionHasOneTaker) {
    File file, other;
    ASSERT_EQ(file.Open(path, Access::ReadWrite, Share::ReadWrite), 0u);
    ASSERT_EQ(other.Open(path, Access::ReadWrite, Share::ReadWrite), 0u);
    ASSERT_EQ(file.Lock(0, kWholeFile, LockMode::Exclusive, 0ms), 0u);
    EXPECT_EQ(file.Lock(5, 1, LockMode::Shared, 0ms), kErrorLockViolation);
    EXPECT_EQ(other.Lock(5, 1, LockMode::Shared, 0ms), kErrorLockViolation);
    EXPECT_EQ(file.Unlock(0, 10), kErrorNotLocked);
    EXPECT_EQ(file.Unlock(0, kWholeFile), 0u);

    // Where shared regions overlap, letting one go leaves the other.
    ASSERT_EQ(file.Lock(0, 10, LockMode::Shared, 0ms), 0u);
    ASSERT_EQ(file.Lock(5, 10, LockMode::Shared, 0ms), 0u);
    EXPECT_EQ(file.Unlock(0, 10), 0u);
    EXPECT_EQ(other.Lock(0, 5, LockMode::Exclusive, 0ms), 0u);
    EXPECT_EQ(other.Lock(5, 5, LockMode::Exclusive, 0ms), kErrorLockViolation);
    EXPECT_EQ(other.Lock(5, 5, LockMode::Shared, 0ms), 0u);
}

TEST_F(Files, ALockEndsWithItsProcess) {
    int locked[2], seen[2];
    ASSERT_EQ(pipe(locked), 0);
    ASSERT_EQ(pipe(seen), 0);
    char byte = '!';
    host::ChildProcess child([&] {
        File file;
        if (file.Open(path, Access::ReadWrite, Share::ReadWrite) != 0) return false;
        if (file.Lock(0, kWholeFile, LockMode::Exclusive, 0ms) != 0 || write(locked[1], &byte, 1) != 1) return false;
        return read(seen[0], &byte, 1) == 1 && kill(getpid(), SIGKILL) == 0;
    });
    ASSERT_EQ(read(locked[0], &byte, 1), 1);
    File file;
    ASSERT_EQ(file.Open(path, Access::ReadWrite, Share::ReadWrite), 0u);
    EXPECT_EQ(file.Lock(0, 1, LockMode::Exclusive, 0ms), kErrorLockViolation);
    ASSERT_EQ(write(seen[1], &byte, 1), 1);
    EXPECT_EQ(file.Lock(0, 1, LockMode::Exclusive, 10000ms), 0u);
    for (const int end : {locked[0], locked[1], seen[0], seen[1]}) close(end);
}

TEST_F(Files, PatienceIsMeasuredOnThePlatformsClock) {
    File file;
    ASSERT_EQ(file.Open(path, Access::ReadWrite, Share::ReadWrite), 0u);
    ASSERT_EQ(file.Lock(0, 1, LockMode::Exclusive, 0ms), 0u);
    FreezeClock();
    auto taker = std::async(std::launch::async, [&] { return file.Lock(0, 1, LockMode::Exclusive, 1h); });
    while (taker.wait_for(1ms) != std::future_status::ready) AdvanceClock(1h);
    EXPECT_EQ(taker.get(), kErrorLockViolation);
    ReleaseClock();
}

TEST_F(Files, OnlyTheOwnerHasAccess) {
    ASSERT_EQ(CreateFolder(u"c:\\one/two"), 0u);
    ASSERT_EQ(File().Open(u"C:\\one\\..\\one\\two\\three", Access::ReadWrite, Share::None), 0u);
    EXPECT_THAT(FilesIn(u"C:\\one\\two"), ElementsAre(u"three"));
    struct stat status;
    for (const auto& [name, mode] : {std::pair(u"C:\\one", 0700), std::pair(u"C:\\one\\two\\three", 0600)}) {
        ASSERT_EQ(stat(NativePath(name).c_str(), &status), 0);
        EXPECT_EQ(status.st_mode & 0777, static_cast<mode_t>(mode));
    }
}

TEST_F(Files, WhatCantBeDoneNamesItsError) {
    File file;
    EXPECT_EQ(file.Open(path, Access::Read, Share::ReadWrite), kErrorFileNotFound);
    EXPECT_EQ(file.Open(u"C:\\none\\file", Access::ReadWrite, Share::ReadWrite), kErrorPathNotFound);
    EXPECT_EQ(file.Open(u"D:\\file", Access::ReadWrite, Share::ReadWrite), kErrorPathNotFound);
    EXPECT_EQ(file.Open(u"C:\\Größe", Access::ReadWrite, Share::ReadWrite), kErrorAccessDenied);
    EXPECT_EQ(file.SetSize(0), kErrorInvalidHandle);

    ASSERT_EQ(File().Open(path, Access::ReadWrite, Share::ReadWrite), 0u);
    ASSERT_EQ(file.Open(path, Access::Read, Share::ReadWrite), 0u);
    size_t written;
    EXPECT_EQ(file.Write(0, std::as_bytes(std::span("text")), written), kErrorAccessDenied);
    EXPECT_EQ(file.Lock(0, 1, LockMode::Exclusive, 0ms), 0u);
    EXPECT_EQ(RemoveFile(path), kErrorSharingViolation);
    file.Close();
    EXPECT_EQ(RemoveFile(path), 0u);
    EXPECT_EQ(RemoveFile(path), kErrorFileNotFound);
}

TEST_F(Files, TimesAreKeptToTheTick) {
    File file;
    ASSERT_EQ(file.Open(path, Access::ReadWrite, Share::ReadWrite), 0u);
    constexpr uint64_t kCentury = 36525ull * 24 * 60 * 60 * 10'000'000;
    for (const uint64_t time : {SystemFileTime() + 1, SystemFileTime() + kCentury}) {
        uint64_t found = 0;
        ASSERT_EQ(file.SetLastWriteTime(time), 0u);
        ASSERT_EQ(file.LastWriteTime(found), 0u);
        EXPECT_EQ(found, time);
    }
    EXPECT_EQ(File().Open(path, Access::ReadWrite, Share::ReadWrite), 0u);
}

}  // namespace
