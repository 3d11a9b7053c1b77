// Cache files that something damaged.
#include "driver/shadercache/cache_folder.h"
#include "driver/shadercache/file_backed_cache.h"
#include "tests/shadercache/cache_fixture.h"

#include <gtest/gtest.h>

#include <map>

namespace {

using namespace ShaderCache;

constexpr uint32_t kShaders = 5;
constexpr uint32_t kFreed = 2;
constexpr size_t kHeads = sizeof(ShaderHeader) + sizeof(CompressedRecord);
// An entry is 62 bytes of header, 12 of record and 1023 for the compressed data, so entry n begins
// at 26 + n * 1097.
constexpr size_t kEntry = kHeads + 1023;

class DamagedFile : public CacheTest {
protected:
    // The eviction reaches the file only when the cache closes at the end of this body, so each
    // test begins with five entries in the file, the third of them marked as free.
    DamagedFile() {
        const auto cache = Open();
        for (uint32_t number = 0; number < kShaders; ++number) EXPECT_TRUE(Store(cache, number));
        cache.MarkForEviction(KeyOf(kFreed));
    }

    // All before the damage is there, nothing wrong is found, and the file is in order again.
    static void ExpectSurvived(const std::string& damaged, size_t damageAt) {
        SCOPED_TRACE("damage at " + std::to_string(damageAt));
        // Counts the entries that end before the damage. Damage at byte 1128 gives (1128 - 26) /
        // 1097 = 1, so shader 0 must survive. Damage in the file header may cost everything.
        const size_t intact = damageAt < sizeof(CacheFileHeader) ? 0 : (damageAt - sizeof(CacheFileHeader)) / kEntry;
        WriteFile(damaged);
        // The first round meets the damage, the second what the first one left. Shader 50 is new
        // only once: if the second round could store it again, the repair would not have lasted.
        for (const bool again : {false, true}) {
            const auto cache = Open();
            for (uint32_t number = 0; number < kShaders; ++number) {
                Buffer found;
                const bool hit = cache.FindShader(KeyOf(number), found);
                // A hit must bring the right bytes wherever the damage is. A miss is allowed only
                // from the damaged entry on, or for the evicted shader.
                EXPECT_TRUE(hit ? found == Shader(number) : number >= intact || number == kFreed) << number;
            }
            EXPECT_EQ(Store(cache, 50), !again);
            EXPECT_TRUE(Finds(cache, 50));
        }
    }
};

TEST_F(DamagedFile, KeepsEveryEntryBeforeTheDamage) {
    const std::string whole = ReadFile();
    ASSERT_EQ(whole.size(), sizeof(CacheFileHeader) + kShaders * kEntry);
    const auto changeByte = [&](size_t at) {
        std::string damaged = whole;
        // Inverting all bits makes sure that the byte differs from what it was.
        damaged[at] = static_cast<char>(~damaged[at]);
        ExpectSurvived(damaged, at);
    };
    const auto cutOff = [&](size_t at) { ExpectSurvived(whole.substr(0, at), at); };

    for (size_t at = 0; at < sizeof(CacheFileHeader); ++at) changeByte(at);
    for (const size_t at : {0u, 10u, 25u}) cutOff(at);
    for (size_t entry = sizeof(CacheFileHeader); entry < whole.size(); entry += kEntry) {
        // Goes through every byte of both heads and the first byte of the compressed data.
        for (size_t at = 0; at < kHeads + 1; ++at) changeByte(entry + at);
        // The first cut falls exactly between two entries, the last one leaves out a single byte
        // of padding or data.
        for (const size_t at : {size_t{0}, size_t{1}, sizeof(ShaderHeader), kHeads, kHeads + 1, kEntry - 1}) {
            cutOff(entry + at);
        }
    }
}

TEST_F(DamagedFile, AWrongTimeOfUseSetsNoClockBack) {
    {
        const auto cache = Open();
        cache.QueueForUpdate(KeyOf(0));
        cache.QueueForUpdate(KeyOf(1));
    }
    std::string damaged = ReadFile();
    // Gives the last entry the highest time that four bytes can hold. Counting on from it would
    // wrap to 0 and make each new shader look like the oldest.
    damaged.replace(sizeof(CacheFileHeader) + 4 * kEntry + offsetof(ShaderHeader, lastUse), 4, 4, '\xFF');
    WriteFile(damaged);
    Settings settings = kDeviceSettings;
    // One byte more than the file has now, so no entry can be appended: the three new shaders have
    // to share the free place and what is evicted for them.
    settings.maximumCacheSize = static_cast<uint32_t>(damaged.size()) + 1;
    const auto cache = Open(settings);
    for (const uint32_t number : {10, 11, 12}) EXPECT_TRUE(Store(cache, number));
    for (const uint32_t number : {10, 11, 12}) EXPECT_TRUE(Finds(cache, number)) << "newer than those that were there";
}

// By somebody who cares neither for its lock nor for its time.
TEST_F(DamagedFile, TakesNewEntriesAgainThoughItWasCutUnseen) {
    {
        const auto cache = Open();
        const auto time = std::filesystem::last_write_time(FilePath());
        // The open cache still knows five entries when only the first is left. With the old time
        // put back, the time of writing doesn't give the cut away.
        std::filesystem::resize_file(FilePath(), sizeof(CacheFileHeader) + kEntry);
        std::filesystem::last_write_time(FilePath(), time);
        EXPECT_TRUE(Store(cache, 50));
    }
    const auto cache = Open();
    EXPECT_TRUE(Finds(cache, 0) && Finds(cache, 50));
}

TEST_F(DamagedFile, BeyondTheLimitIsLeftAlone) {
    std::filesystem::resize_file(FilePath(), 300 << 20);
    const auto cache = Open();
    // An unusable cache must answer without touching the file, whose size is compared afterwards.
    EXPECT_FALSE(cache.IsCacheUsable() || Finds(cache, 0) || Store(cache, 50));
    EXPECT_EQ(std::filesystem::file_size(FilePath()), 300u << 20);
}

TEST_F(DamagedFile, IsOnlyReadByTools) {
    const std::u16string path = kFolder + (u'\\' + platform::FilesIn(kFolder).at(0));
    const std::string whole = ReadFile();
    // The device is not the one that the file was written for; a reader takes the file all the
    // same.
    ShaderCacheFileBacked reader({0x4321, 7, {}}, {});
    reader.LoadCacheFile(path);
    // When NextEntry has returned false at the end, the next call begins again with the first
    // entry, so both rounds count four. The evicted one is passed over.
    for (int round = 0; round < 2; ++round) {
        Key key;
        Buffer shader;
        uint32_t found = 0;
        for (; reader.NextEntry(key, shader); ++found) EXPECT_GT(shader.GetSize(), 0u);
        EXPECT_EQ(found, kShaders - 1);
    }
    // Sizes to cut the file to: nothing at all, within the file header, right behind the first
    // shader header, and 8 bytes into the compressed data.
    const std::map<size_t, std::string> messages = {
        {0, "Failed deserializing."},
        {10, "Cache file header corrupted!"},
        {26 + 62, "Shader header or shader blob corrupted!"},
        {26 + 62 + 20, "Compressed buffer corrupted!"},
    };
    for (const auto& [size, message] : messages) {
        WriteFile(whole.substr(0, size));
        try {
            reader.LoadCacheFile(path);
            ADD_FAILURE() << message;
        } catch (const ShaderCacheFileBackedException& error) {
            EXPECT_EQ(error.what(), message);
        }
        // Unlike a cache that is opened for use, the reader leaves a damaged file as it is.
        EXPECT_EQ(ReadFile().size(), size);
    }
}

}  // namespace
