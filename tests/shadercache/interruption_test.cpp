// Puts its own pwrite64, pread64 and futimens in place of the system's, so that a test can choose
// the very change or read at which a process dies, the disk fills up or reading fails. A test sets
// this with Meet or readsLeft, lets a cache work, and then opens the file again to see what is
// left. Tests that walk through all such points raise the number until the work gets by without
// meeting the fault. The counters belong to the whole process, so a test must reset them before it
// checks anything with undisturbed access. The macro has to precede all includes, since it sets
// the layout of timespec that the 64-bit time call below expects.
#define _TIME_BITS 64  // as the platform's library has it  NOLINT(bugprone-reserved-identifier)
// What a process leaves behind that ends in the middle of its work on a cache file, and what several do to each other.
#include "driver/shadercache/file_backed_cache.h"
#include "tests/shadercache/cache_fixture.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <functional>
#include <future>

namespace {

// What befalls this process at one of its changes to files.
enum class Fate { None, KilledBefore, KilledHalfway, DiskFull };
Fate fate = Fate::None;
// Counts only while a fate is set; the change that brings it to 0 is the one that is struck.
int changesLeft = 0;
int readsLeft = 0;  // the last of them fails; 0: all succeed

// Counting begins with the next change, which is number 1. Fate::None switches the fault off,
// whatever the number.
void Meet(Fate nextFate, int atChange) {
    fate = nextFate;
    changesLeft = atChange;
}

}  // namespace

// A program's own functions come before the system's, also for the libraries that it uses.
extern "C" ssize_t pwrite64(int file, const void* data, size_t size, off64_t offset) {
    const auto write = [&](size_t count) {
        // The system call takes the offset as two halves of 32 bits, the lower one first.
        return syscall(SYS_pwrite64, file, data, count, static_cast<uint32_t>(offset),
                       static_cast<uint32_t>(offset >> 32));
    };
    if (fate == Fate::None || --changesLeft > 0) return write(size);
    if (fate == Fate::DiskFull) {
        // The disk takes half of this write and reports the shorter count; every later one fails
        // with ENOSPC. With Meet(Fate::DiskFull, 2) the first write is whole, the second is halved
        // and the third fails.
        if (changesLeft == 0) return write(size / 2);
        errno = ENOSPC;
        return -1;
    }
    if (fate == Fate::KilledHalfway) write(size / 2);
    // SIGKILL ends the process here, so the value is never used.
    return kill(getpid(), SIGKILL);
}

extern "C" ssize_t pread64(int file, void* data, size_t size, off64_t offset) {
    // Only one read fails: the counter is then 0, which lets all later ones through.
    if (readsLeft != 0 && --readsLeft == 0) return errno = EIO, -1;
    return syscall(SYS_pread64, file, data, size, static_cast<uint32_t>(offset), static_cast<uint32_t>(offset >> 32));
}

extern "C" int futimens(int file, const timespec times[2]) noexcept {
    // Setting the time counts as a change for a process that is to be killed, but a full disk
    // neither counts nor refuses it. There is no half of it, so both ways of being killed strike
    // before it.
    if (fate != Fate::None && fate != Fate::DiskFull && --changesLeft <= 0) kill(getpid(), SIGKILL);
    // Without a path the call applies to the open file itself.
    return static_cast<int>(syscall(SYS_utimensat_time64, file, nullptr, times, 0));
}

namespace {

class SharedCache : public CacheTest {
protected:
    // Shaders 0 to 4, of which 3 gave its place free.
    SharedCache() {
        const auto cache = Open();
        for (uint32_t number = 0; number < 5; ++number) EXPECT_TRUE(Store(cache, number));
        cache.MarkForEviction(KeyOf(3));
    }

    static void ExpectUnharmed(const ShaderCacheHandle& cache) {
        for (const uint32_t number : {0, 1, 2, 4}) EXPECT_TRUE(Finds(cache, number)) << number;
    }

    // The next one finds everything, and what it stores stays.
    static void ExpectUsable(bool unharmed) {
        {
            const auto cache = Open();
            if (unharmed) ExpectUnharmed(cache);
            EXPECT_TRUE(Store(cache, 20));
        }
        const auto cache = Open();
        if (unharmed) ExpectUnharmed(cache);
        EXPECT_TRUE(Finds(cache, 20));
    }
};

TEST_F(SharedCache, AProcessKilledAtAnyWriteHarmsNobody) {
    // Fills the free place, appends an entry, and writes back what was used and evicted.
    const auto work = [] {
        const auto cache = Open();
        const bool stored = Store(cache, 10) && Store(cache, 11);
        cache.QueueForUpdate(KeyOf(1));
        cache.MarkForEviction(KeyOf(10));
        return stored;
    };
    // Begins once with the filled file and once with an empty one, where the header has to be
    // written too and there are no old shaders to lose.
    for (const std::string& before : {ReadFile(), std::string()}) {
        for (const Fate end : {Fate::KilledBefore, Fate::KilledHalfway}) {
            bool killed = true;
            int change = 0;
            while (killed) {
                SCOPED_TRACE(++change);
                WriteFile(before);
                host::ChildProcess child([&] {
                    // Set in the child only, so the checks of the parent run undisturbed.
                    Meet(end, change);
                    return work();
                });
                // The first child that lives through its work has made fewer changes than the
                // number it was given, so all points have been tried and the loop ends.
                killed = child.KilledBy() != 0;
                EXPECT_TRUE(killed || child.Wait());
                ExpectUsable(!before.empty());
            }
            // At least eight changes were struck. If the functions above were not the ones in use,
            // the first child would survive and this would be 1.
            EXPECT_GT(change, 8);
        }
    }
}

TEST_F(SharedCache, AFullDiskCostsOnlyWhatDidntFit) {
    const std::string before = ReadFile();
    bool stored = false;
    // Shader 10 can take the free place while 11 needs room at the end. The disk fills one change
    // later in each round, until both fit.
    for (int change = 1; !stored; ++change) {
        SCOPED_TRACE(change);
        WriteFile(before);
        {
            const auto cache = Open();
            Meet(Fate::DiskFull, change);
            const bool filled = Store(cache, 10);
            stored = Store(cache, 11);
            // The disk has room again before the cache closes, so shader 12 and the final writing
            // back succeed.
            Meet(Fate::None, 0);
            ExpectUnharmed(cache);
            EXPECT_TRUE(Finds(cache, 10) && Finds(cache, 11)) << "in memory at least";
            EXPECT_TRUE(Store(cache, 12));
            // Once full, the disk stays so until the reset above, so 11 can't have been stored if
            // 10 failed.
            EXPECT_TRUE(filled || !stored);
        }
        // What Store answered must agree with what the file holds.
        EXPECT_EQ(Finds(Open(), 11), stored);
        ExpectUsable(true);
    }
}

TEST_F(SharedCache, AReadThatFailsCostsOneShaderAtMost) {
    const std::string before = ReadFile();
    bool hasFailed = true;
    for (int read = 1; hasFailed; ++read) {
        SCOPED_TRACE(read);
        WriteFile(before);
        readsLeft = read;
        const auto cache = Open();
        // A counter at 0 means that the failure struck while opening. Otherwise opening needed
        // fewer reads and this is the last round; the exchange also clears the rest, so that no
        // later read fails.
        hasFailed = std::exchange(readsLeft, 0) == 0;
        EXPECT_TRUE(Store(cache, 10));
        EXPECT_GE(Finds(cache, 0) + Finds(cache, 1) + Finds(cache, 2) + Finds(cache, 4), 3);
    }
}

TEST_F(SharedCache, AResetThatFailedIsDoneAgain) {
    {
        const auto cache = Open();
        // Empties the file behind the back of the open cache. The next store has to begin it anew,
        // and its first write fails.
        WriteFile("");
        Meet(Fate::DiskFull, 1);
        EXPECT_FALSE(Store(cache, 10));
        Meet(Fate::None, 0);
        // The failed attempt must not count as done, or this entry would land in a file without a
        // proper beginning.
        EXPECT_TRUE(Store(cache, 11));
    }
    EXPECT_TRUE(Finds(Open(), 11));
}

TEST_F(SharedCache, WhatOthersStoredInAnEvictedPlaceStays) {
    using ShaderCache::ShaderCacheFileBacked;
    const std::u16string name = platform::FilesIn(kFolder).at(0);
    const size_t size = ReadFile().size();
    ShaderCacheFileBacked one(kDevice, kDeviceSettings), other(kDevice, kDeviceSettings);
    ASSERT_TRUE(one.Open(kFolder, name) && other.Open(kFolder, name));
    one.MarkForEviction(KeyOf(1));
    other.MarkForEviction(KeyOf(1));
    ASSERT_TRUE(other.Store(KeyOf(1), Shader(1)));
    EXPECT_EQ(ReadFile().size(), size) << "it stands where it stood";
    // Writes back the eviction that this cache still remembers for shader 1. It must not strike
    // the entry that the other one has stored meanwhile.
    one.MarkForUpdate();
    EXPECT_TRUE(Finds(Open(), 1));
}

TEST_F(SharedCache, ARawStoreThatFailedCanBeRepeated) {
    {
        const auto cache = Open({.store = Settings::Store::Raw});
        Meet(Fate::DiskFull, 1);
        EXPECT_FALSE(Store(cache, 10));
        Meet(Fate::None, 0);
        // A shader that is already there makes Store return false, so the failed one must not be
        // remembered as present.
        EXPECT_TRUE(Store(cache, 10));
    }
    EXPECT_TRUE(Finds(Open(), 10));
}

TEST_F(SharedCache, ProcessesAndThreadsThatStoreAndEvictAtOnceLoseNothing) {
    constexpr uint32_t kShaders = 40;
    const auto work = [](const ShaderCacheHandle& cache, uint32_t first) {
        bool stored = true;
        for (uint32_t number = first; number < first + kShaders; ++number) {
            // The earlier result stands last, so that one failure doesn't skip the remaining
            // stores.
            stored = Store(cache, number) && Finds(cache, number) && stored;
            if (number % 3 == 0) cache.MarkForEviction(KeyOf(number));
            if (number % 10 == 0) stored = cache.MarkForUpdate().get() && stored;
        }
        return stored;
    };
    const auto workInTwoThreads = [&](uint32_t first) {
        const auto cache = Open();
        auto second = std::async(std::launch::async, work, std::cref(cache), first + 100);
        // A single & calls both sides, so the result of the second thread is fetched even if the
        // first one failed.
        return work(cache, first) & second.get();
    };
    host::ChildProcess one([&] { return workInTwoThreads(100); });
    host::ChildProcess other([&] { return workInTwoThreads(300); });
    EXPECT_TRUE(one.Wait());
    EXPECT_TRUE(other.Wait());
    const auto cache = Open();
    ExpectUnharmed(cache);
    // The four threads had the ranges from 100, 200, 300 and 400. Of each, the multiples of three
    // were evicted: 102 is gone, 100 and 101 stay.
    for (uint32_t first = 100; first < 500; first += 100) {
        for (uint32_t number = first; number < first + kShaders; ++number) {
            EXPECT_EQ(Finds(cache, number), number % 3 != 0) << number;
        }
    }
}

}  // namespace
