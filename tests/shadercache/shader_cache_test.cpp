/*
 * Drives the cache through its handles as a game would, and compares the answers with the bytes
 * and sizes of the files it leaves. Most checks rest on two rules: storing answers true only for a
 * shader that wasn't there, and uses and evictions are remembered first and written to the file
 * later, at the latest when the cache closes. Other processes and reopened caches therefore show
 * what really reached the file. Limits are set to a known number of entries, so that the tests can
 * tell which shader has to give way.
 */
#include "driver/shadercache/shader_cache.h"

#include "driver/shadercache/cache_format.h"
#include "driver/shadercache/file_backed_cache.h"
#include "platform/played/clock.h"
#include "tests/shadercache/cache_fixture.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <future>
#include <random>

namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;

// What a small shader takes in the file.
constexpr size_t kSmallEntry = sizeof(ShaderCache::ShaderHeader) + sizeof(ShaderCache::CompressedRecord) + 1023;

TEST_F(CacheTest, OtherProcessesAndLaterRunsFindWhatWasStored) {
    for (const bool queueCommands : {false, true}) {
        Settings settings = kDeviceSettings;
        settings.queueCommands = queueCommands;
        // Both rounds use the same folder, so the second needs numbers that the first didn't
        // store.
        const uint32_t first = queueCommands ? 10 : 0;
        EXPECT_TRUE(InAnotherProcess([&] {
            const auto cache = Open(settings);
            return Store(cache, first) && Store(cache, first + 1) && !Store(cache, first) && Finds(cache, first);
        }));
        const auto cache = Open(settings);
        EXPECT_TRUE(Finds(cache, first) && Finds(cache, first + 1));
        EXPECT_FALSE(Finds(cache, first + 2));
    }
}

TEST_F(CacheTest, NobodyWaitsLongForAFileThatOthersKeep) {
    using namespace std::chrono_literals;
    const auto cache = Open();
    platform::File other;
    ASSERT_EQ(other.Open(kFolder + (u'\\' + platform::FilesIn(kFolder).at(0)), platform::Access::ReadWrite,
                         platform::Share::ReadWrite),
              0u);
    // A shared lock on the first byte is enough to keep Store from writing.
    ASSERT_EQ(other.Lock(0, 1, platform::LockMode::Shared, 0ms), 0u);
    platform::FreezeClock();
    auto stored = std::async(std::launch::async, [&] { return Store(cache, 1); });
    // The played clock stands still, so the time limit of the store can't run out; it must still
    // be waiting after 20 real milliseconds.
    EXPECT_EQ(stored.wait_for(20ms), std::future_status::timeout);
    while (stored.wait_for(1ms) != std::future_status::ready) platform::AdvanceClock(100ms);
    // The clock is frozen again in effect, as nobody advances it now. A store that waited would
    // never return.
    EXPECT_FALSE(Store(cache, 2)) << "and the next one doesn't wait at all";
    platform::ReleaseClock();
    EXPECT_FALSE(stored.get());
    other.Close();
    // Shader 1 was not kept as stored when its first attempt timed out, so it is new here.
    EXPECT_TRUE(Store(cache, 1));
}

TEST_F(CacheTest, DevicesShareTheCacheOfTheirClient) {
    ShaderCacheHandle first = Open(), second = Open(), profiler = Open(kDeviceSettings, ApiClient::Profiler);
    ASSERT_TRUE(Store(first, 1));
    first.Release();
    // The cache has to outlive the handle that stored the shader, as long as another one uses it.
    EXPECT_TRUE(Finds(second, 1));
    EXPECT_FALSE(Finds(profiler, 1));
    // The profiler's cache has a file of its own, which is why it misses the shader.
    EXPECT_THAT(platform::FilesIn(kFolder), SizeIs(2));
}

TEST_F(CacheTest, AnotherFolderServesWhileThePathIsNotTooLong) {
    constexpr size_t kLongestPath = 260, kFileName = 64;
    std::u16string folder = u"C:\\" + std::u16string(100, u'a') + u"\\";
    // The folder has 195 characters: with a separator and 64 for the file name that makes 260, the
    // last length that fits. The second round adds one character and must fail without creating a
    // file.
    folder.resize(kLongestPath - kFileName - 1, u'b');
    for (const bool fits : {true, false}) {
        ShaderCacheHandle cache;
        cache.Open(kDevice, ApiClient::D3D11, u"game", kDeviceSettings, folder);
        EXPECT_EQ(Store(cache, 1), fits);
        EXPECT_THAT(platform::FilesIn(folder), SizeIs(fits ? 1 : 0));
        folder += u'b';
    }
    // A path that is too long doesn't make the cache fall back to its usual folder.
    EXPECT_FALSE(platform::FolderExists(kFolder));
}

TEST_F(CacheTest, WithoutACacheEverythingAnswersFalseAtOnce) {
    platform::SetLocalSystem(true);
    const auto ofNoUser = Open();
    platform::SetLocalSystem(false);
    platform::SetEnvironmentVariable(u"LocalAppData", u"C:\\none");
    const auto ofNoFolder = Open();
    EXPECT_THAT(platform::FilesIn(kFolder), SizeIs(0));

    // The three reasons for having no cache are a system account, a missing folder for application
    // data, and a handle that was never opened.
    for (const ShaderCacheHandle& cache : {ofNoUser, ofNoFolder, ShaderCacheHandle()}) {
        EXPECT_FALSE(cache.IsCacheUsable() || Finds(cache, 1) || Store(cache, 1));
        // Even without a cache the futures must hold a result, or get() would not return.
        EXPECT_FALSE(cache.MarkForEviction(KeyOf(1)).get() || cache.QueueForUpdate(KeyOf(1)).get());
    }
}

TEST_F(CacheTest, TheFileHasItsFormat) {
    using namespace std::string_literals;
    auto cache = Open();
    ASSERT_TRUE(Store(cache, 1));
    const std::string file = ReadFile();
    // 4 bytes of signature, 7 of the device and 15 of the build stamp make the 26 bytes of the
    // file header. The suffix s keeps the zeros within the literal, which would otherwise end it.
    EXPECT_EQ(file.substr(0, 26), "KVSC\x34\x12\x01\0\0\x02\0"s + std::string(ShaderCache::kBuildStamp.data(), 15));
    ASSERT_EQ(file.size(), 26 + kSmallEntry);

    const auto header = *ShaderCache::ReadRecord<ShaderCache::ShaderHeader>(std::as_bytes(std::span(file).subspan(26)));
    EXPECT_EQ(file.substr(26, 40), std::string(reinterpret_cast<const char*>(&header.key), 40));
    EXPECT_EQ(ShaderCache::Key(header.key), KeyOf(1));
    // The record's size counts its own head of 12 bytes and the whole reserved room, not just the
    // compressed bytes.
    EXPECT_EQ(uint32_t{header.recordSize}, 12u + 1023);
    EXPECT_EQ(uint64_t{header.checkHash}, ShaderCache::BlobCheckHash(Shader(1).Bytes()));
    // The room behind the compressed data is filled with zeros up to the end of the entry.
    EXPECT_TRUE(std::ranges::all_of(file.substr(26 + 62 + 12 + header.compressedSize), [](char c) { return c == 0; }));

    // An eviction changes one byte, and only once the cache is written back.
    cache.MarkForEviction(KeyOf(1));
    EXPECT_EQ(ReadFile(), file);
    cache.Release();
    std::string evicted = file;
    // Byte 53 of the shader header marks the entry as evicted; its data stays in place until
    // something else needs the room.
    evicted[26 + 53] = 1;
    EXPECT_EQ(ReadFile(), evicted);
}

TEST_F(CacheTest, ARepairedCompilerLibraryCompilesAnew) {
    ASSERT_TRUE(Store(Open(), 1));
    EXPECT_TRUE(Finds(Open(), 1));
    Settings repaired = kDeviceSettings;
    repaired.compilerBuild = 0x0123456789ABCDEF;
    EXPECT_FALSE(Finds(Open(repaired), 1));
    // The entry of the other build doesn't stand in the way: the shader counts as new for this
    // one.
    EXPECT_TRUE(Store(Open(repaired), 1) && Finds(Open(repaired), 1));
}

TEST_F(CacheTest, TheCheckHashLeavesOutTheLastBytes) {
    const auto hash = [](std::string_view text) { return ShaderCache::BlobCheckHash(std::as_bytes(std::span(text))); };
    // These values are fixed because the hash is stored in the files: another result would no
    // longer match shaders that were written before.
    EXPECT_EQ(hash("abc"), 0x71374491B5C0FBCF);
    EXPECT_EQ(hash("abcdefg"), 0x79E8F94289C07BAB);
    // The three bytes behind "abcd" make no difference to the hash.
    EXPECT_EQ(hash("abcd"), hash("abcdefg"));
}

TEST_F(CacheTest, AFullFileGivesUpWhatWasUsedLongestAgo) {
    Settings settings = kDeviceSettings;
    // Room for six entries: 26 + 6 * 1097 = 6608 bytes, and one to spare. A seventh has to take
    // the place of another.
    settings.maximumCacheSize = 26 + 6 * kSmallEntry + 1;
    {
        const auto cache = Open(settings);
        for (uint32_t number = 0; number < 6; ++number) ASSERT_TRUE(Store(cache, number));
        // The uses are written when this cache closes. They make 0, 1 and 2 younger than 3, 4 and
        // 5, which then give way to 6, 7 and 8.
        for (const uint32_t used : {0, 1, 2}) cache.QueueForUpdate(KeyOf(used));
    }
    auto cache = Open(settings);
    for (uint32_t number = 6; number < 9; ++number) EXPECT_TRUE(Store(cache, number));
    for (uint32_t number = 0; number < 9; ++number) EXPECT_EQ(Finds(cache, number), number < 3 || number > 5) << number;
    EXPECT_TRUE(cache.IsCacheUsable());

    // No region is large enough for this one, and the file can't grow.
    EXPECT_FALSE(cache.StoreShader(KeyOf(9), Shader(9, 5000)).get());
    EXPECT_EQ(ReadFile().size(), 26 + 6 * kSmallEntry);

    cache.Release();
    settings.eviction = Settings::Eviction::None;
    cache = Open(settings);
    EXPECT_TRUE(Finds(cache, 8) && cache.IsCacheUsable());
    EXPECT_FALSE(Store(cache, 10));
    // With eviction switched off, the first store that finds no room ends the use of the cache,
    // although it could still be read a moment before.
    EXPECT_FALSE(cache.IsCacheUsable());
}

TEST_F(CacheTest, AFullFileKeepsWhatEachRunNeedsThoughNoneEndsInOrder) {
    Settings settings = kDeviceSettings;
    // Exactly the four shaders that each run needs and the two that it uses once fit in.
    settings.maximumCacheSize = 26 + 6 * kSmallEntry + 1;
    for (uint32_t run = 0; run < 8; ++run) {
        host::ChildProcess game([&] {
            const auto cache = Open(settings);
            for (uint32_t needed = 0; needed < 4; ++needed) {
                // Only the first run may store what it needs. A later one that misses a shader
                // returns false, isn't killed, and so fails the check below.
                if (!Finds(cache, needed) && (run > 0 || !Store(cache, needed))) return false;
                // No run closes its cache, so this use must get into the file along with a later
                // store. Otherwise the needed shaders would look as old as in the first run and be
                // evicted.
                cache.QueueForUpdate(KeyOf(needed));
            }
            for (const uint32_t once : {0, 1}) Store(cache, 100 + 2 * run + once);
            // Ends the process without any destructor, so nothing is written back at the end.
            return kill(getpid(), SIGKILL) == 0;
        });
        EXPECT_NE(game.KilledBy(), 0) << "run " << run;
    }
}

TEST_F(CacheTest, AShaderThatIsStoredAnewReplacesItsEvictedSelf) {
    const auto findsNew = [](const ShaderCacheHandle& cache) {
        ShaderCache::Buffer found;
        return cache.FindShader(KeyOf(2), found) && found == Shader(7);
    };
    {
        const auto cache = Open();
        ASSERT_TRUE(Store(cache, 1) && Store(cache, 2));
        cache.MarkForEviction(KeyOf(2));
        cache.MarkForEviction(KeyOf(1));
        // Two places are free, and one of them still has the evicted entry with the same key.
        // Whichever is taken, a search must find the new content and not the old.
        ASSERT_TRUE(cache.StoreShader(KeyOf(2), Shader(7)).get());
        EXPECT_TRUE(InAnotherProcess([&] { return findsNew(Open()); }));
    }
    // Closing the first cache writes what it still remembers; the eviction from before must not
    // strike the new entry.
    EXPECT_TRUE(findsNew(Open()));
}

TEST_F(CacheTest, ProcessesSeeWhatOthersChange) {
    // Seven shaders move between two processes, one of which stores, evicts and uses them at random.
    const auto cache = Open();
    // A fixed seed gives the same steps in every run, so a failing step can be repeated.
    std::mt19937 random(1);
    std::array<bool, 7> isThere{};
    for (int step = 0; step < 60; ++step) {
        const uint32_t number = random() % isThere.size(), action = random() % 3;
        const bool here = random() % 2 != 0;
        const auto act = [&](const ShaderCacheHandle& by) {
            // Storing must succeed exactly when the shader is absent. If it is there, Store gives
            // false, which differs from true, and the step is in order.
            if (action == 0) return Store(by, number) != isThere[number];
            if (action == 1) by.MarkForEviction(KeyOf(number));
            if (action == 2) by.QueueForUpdate(KeyOf(number));
            // Writes the eviction or the use to the file now, so that the other process can see it
            // in the next step.
            return by.MarkForUpdate().get();
        };
        ASSERT_TRUE(here ? act(cache) : InAnotherProcess([&] { return act(Open()); })) << "step " << step;
        // A use changes nothing about which shaders are there.
        if (action != 2) isThere[number] = action == 0;
        // The number is new in each step, so this is a real store.
        Store(cache, 100 + step);  // looks at what others have written
        for (uint32_t i = 0; i < isThere.size(); ++i) ASSERT_EQ(Finds(cache, i), isThere[i]) << "step " << step;
    }
}

TEST_F(CacheTest, TheLargestRegionsAreReusedOnlyWhereTheShaderFits) {
    for (const auto eviction : {Settings::Eviction::LeastRecentlyUsed, Settings::Eviction::Random}) {
        auto cache = Open({.eviction = eviction});
        const auto store = [&](uint32_t number, uint32_t size) {
            return cache.StoreShader(KeyOf(number), Shader(number, size)).get();
        };
        ASSERT_TRUE(store(1, 300'000) && store(2, 400'000));
        const size_t size = ReadFile().size();
        cache.MarkForEviction(KeyOf(1));
        // The free region was made for 300,000 bytes, so this one has to go to the end of the
        // file.
        EXPECT_TRUE(store(3, 350'000));
        EXPECT_GT(ReadFile().size(), size);
        cache.MarkForEviction(KeyOf(2));
        const size_t grown = ReadFile().size();
        // Now two regions are free. The one of shader 1 is too small, so the shader must go where
        // 2 stood and the file keeps its size.
        EXPECT_TRUE(store(4, 380'000));
        EXPECT_EQ(ReadFile().size(), grown);
        // Released first, so that the file is closed when it is removed and the other kind of
        // eviction begins with an empty folder.
        cache.Release();
        std::filesystem::remove(FilePath());
    }
}

TEST_F(CacheTest, RawStoresBringAShaderOfTheSameSizeUpToDate) {
    const Settings settings{.eviction = Settings::Eviction::LeastRecentlyUsed, .store = Settings::Store::Raw};
    {
        const auto cache = Open(settings);
        ASSERT_TRUE(Store(cache, 1));
        // Raw entries have a record head of 8 bytes instead of 12, and the 600 bytes of the shader
        // follow without padding.
        EXPECT_EQ(ReadFile().size(), 26u + 62 + 8 + 600);
        // Another size is refused and leaves the old content in place, since an entry can be
        // overwritten only by one just as long.
        EXPECT_FALSE(cache.StoreShader(KeyOf(1), Shader(2, 500)).get());
        EXPECT_TRUE(Finds(cache, 1));
        cache.QueueForUpdate(KeyOf(1));
        ASSERT_TRUE(cache.MarkForUpdate().get());
        // The content is replaced although the answer is false: true is kept for shaders that were
        // not there.
        EXPECT_FALSE(cache.StoreShader(KeyOf(1), Shader(2)).get());
        EXPECT_EQ(ReadFile()[26 + offsetof(ShaderCache::ShaderHeader, lastUse)], 1) << "the time of its use stays";
    }
    ShaderCache::Buffer found;
    EXPECT_TRUE(Open(settings).FindShader(KeyOf(1), found));
    EXPECT_EQ(found, Shader(2));
}

TEST_F(CacheTest, ACacheInMemoryHasTheSameLimit) {
    const auto cache = Open({.maximumCacheSize = 1000, .store = Settings::Store::MemoryOnly});
    // The second shader is still accepted although two of 600 bytes exceed the limit of 1000; only
    // the third is refused.
    EXPECT_TRUE(Store(cache, 1) && Store(cache, 2) && Finds(cache, 2));
    EXPECT_FALSE(Store(cache, 3) || Finds(cache, 3));
    // The file is created, but gets nothing beyond its header.
    EXPECT_EQ(ReadFile().size(), sizeof(ShaderCache::CacheFileHeader));
}

TEST_F(CacheTest, AFolderThatGrewTooLargeLosesItsOldestFiles) {
    ASSERT_EQ(platform::CreateFolder(kFolder), 0u);
    const auto add = [](const std::u16string& name, time_t lastAccess, platform::File& file) {
        const std::u16string path = kFolder + (u'\\' + name);
        ASSERT_EQ(file.Open(path, platform::Access::ReadWrite, platform::Share::ReadWrite), 0u);
        ASSERT_EQ(file.SetSize(300 << 20), 0u);
        const timespec times[] = {{lastAccess, 0}, {lastAccess, 0}};
        ASSERT_EQ(utimensat(AT_FDCWD, platform::NativePath(path).c_str(), times, 0), 0);
    };
    // Stays open during the whole test, while the files of the loop are closed after each round.
    platform::File inUse;
    add(u"in use", 1, inUse);
    // The times give the order of age. "in use" and ".hidden" are the oldest but must be passed
    // over, so "older" is the first that can go.
    for (const auto& [name, lastAccess] : {std::pair(u"new", 4), {u"older", 2}, {u"old", 3}, {u".hidden", 1}}) {
        platform::File file;
        add(name, lastAccess, file);
    }
    EXPECT_TRUE(Open().IsCacheUsable());
    const auto left = platform::FilesIn(kFolder);
    // Five files were there, one was removed, and the cache that was opened added its own.
    EXPECT_THAT(left, SizeIs(5));
    EXPECT_THAT(left, Not(Contains(u"older")));
}

TEST_F(CacheTest, CountersSayHowWellTheCacheServes) {
    Settings settings = kDeviceSettings;
    settings.statistics = true;
    ShaderCache::ShaderCacheFileBacked cache(kDevice, settings);
    ASSERT_TRUE(cache.Open(kFolder, u"file"));
    // Before the first search both ratios are 0, so nothing is divided by a count of zero.
    EXPECT_EQ(cache.Statistics().HitRatio() + cache.Statistics().MissRatio(), 0);
    ASSERT_TRUE(cache.Store(KeyOf(1), Shader(1, 1 << 20)) && cache.Store(KeyOf(2), Shader(2, 1 << 20)));
    ShaderCache::Buffer found;
    // Three hits and one miss, for number 3, give the ratios of 0.75 and 0.25 below.
    for (const uint32_t number : {1, 2, 3, 2}) cache.Find(KeyOf(number), found);
    cache.MarkForEviction(KeyOf(2));

    const ShaderCache::CacheCounters counters = cache.Statistics();
    EXPECT_EQ(counters.HitRatio(), 0.75f);
    EXPECT_EQ(counters.MissRatio(), 0.25f);
    EXPECT_EQ(counters.uncompressedSize, 2u << 20);
    EXPECT_LE(counters.stores.minimum, counters.stores.Average());
    EXPECT_LE(counters.stores.Average(), counters.stores.maximum);
    // Each is larger than half a chunk, so the second one began a new one.
    EXPECT_EQ(counters.allocatedSize, (1u << 20) + counters.chunkOffset);
    EXPECT_EQ(counters.entriesInChunk[0] + counters.entriesInChunk[1], 2u);
    // Shader 2 lies in the second chunk, so its eviction is counted there.
    EXPECT_EQ(counters.evictionsInChunk[1], 1u);
}

TEST_F(CacheTest, StatisticsAreWrittenWhereThereIsAFolderForThem) {
    const std::u16string folder = u"C:\\Kalvo\\tovx\\ShaderCacheStats";
    Settings settings = kDeviceSettings;
    settings.statistics = true;
    const auto use = [&](uint32_t number) {
        // The statistics are written when this cache closes, so they can be read only after the
        // function has returned.
        const auto cache = Open(settings);
        return Store(cache, number) && Finds(cache, number) && !Finds(cache, 99);
    };
    EXPECT_TRUE(use(1));
    EXPECT_THAT(platform::FilesIn(folder), SizeIs(0));

    // Only the parent is created here; the folder for the statistics itself is then made by the
    // cache.
    ASSERT_EQ(platform::CreateFolder(u"C:\\Kalvo\\tovx"), 0u);
    for (const auto& [store, fragmentation] :
         {std::pair(Settings::Store::Compressed, "\nInternalFragmentationBucketSizes,1023,\n"),
          {Settings::Store::Raw, "\nInternalFragmentationBucketSizes,600,\nInternalFragmentation,0,\n"}}) {
        settings.store = store;
        // The number depends on the kind of store, so that Store meets a new shader in both
        // rounds.
        EXPECT_TRUE(use(2 + static_cast<uint32_t>(store)));
        ASSERT_THAT(platform::FilesIn(folder), SizeIs(1));
        const std::string path = platform::NativePath(folder + u'\\' + platform::FilesIn(folder)[0]);
        std::ifstream file(path);
        const std::string text{std::istreambuf_iterator<char>(file), {}};
        EXPECT_EQ(std::ranges::count(text, '\n'), 26);
        EXPECT_THAT(text, HasSubstr("\nNumSCacheHits,1\nNumSCacheMisses,1\nStoreImplRequestCount,1\n"));
        EXPECT_THAT(text, HasSubstr(fragmentation));
        // Removed so that the next round finds exactly one file again, its own.
        std::filesystem::remove(path);
    }
}

}  // namespace
