// A process that runs out of heap in the middle of its work on a cache file, which others write as well.
#include "driver/shadercache/cache_folder.h"
#include "driver/shadercache/file_backed_cache.h"
#include "tests/shadercache/cache_fixture.h"

#include <cstdlib>
#include <new>

namespace {

// Makes one chosen heap allocation fail while a cache stores a shader, and checks that the entries
// of that cache and of a second one on the same file survive. The replaced global operator new
// counts down a per-thread counter that the test sets just before the store. Each round restores
// the same file and fails the next allocation, until a store finishes before its turn comes.
thread_local uint32_t allocationsLeft = 0;  // the last of them fails; 0: all succeed

}  // namespace

void* operator new(std::size_t size) {
    // With 3 set, the counts are 2, 1, 0 and the third call fails; at 0 the countdown is off, so
    // later calls succeed.
    void* const memory = allocationsLeft != 0 && --allocationsLeft == 0 ? nullptr : std::malloc(size);
    return memory ? memory : throw std::bad_alloc();
}
// Does not count down, so only throwing allocations are numbered.
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    return std::malloc(size);
}
void operator delete(void* memory) noexcept {
    std::free(memory);
}
void operator delete(void* memory, std::size_t) noexcept {
    std::free(memory);
}

namespace {

using namespace ShaderCache;

constexpr size_t kEntry = sizeof(ShaderHeader) + sizeof(CompressedRecord) + SizeClass(1);

using ShortHeap = CacheTest;

TEST_F(ShortHeap, LosesNothingThatIsInTheFile) {
    {
        const auto cache = Open();
        for (uint32_t number = 0; number < 5; ++number) EXPECT_TRUE(Store(cache, number));
        cache.MarkForEviction(KeyOf(3));
    }
    const std::string before = ReadFile();
    const std::u16string name = platform::FilesIn(kFolder).at(0);
    bool hasFailed = true;
    for (uint32_t nth = 1; hasFailed; ++nth) {
        SCOPED_TRACE("allocation " + std::to_string(nth));
        WriteFile(before);
        ShaderCacheFileBacked cache(kDevice, kDeviceSettings), other(kDevice, kDeviceSettings);
        ASSERT_TRUE(cache.Open(kFolder, name) && other.Open(kFolder, name));
        for (const uint32_t number : {10, 11, 12}) EXPECT_TRUE(other.Store(KeyOf(number), Shader(number)));
        other.MarkForEviction(KeyOf(1));
        other.MarkForUpdate();

        // Built before the countdown starts, so its allocations are not counted.
        const Buffer own = Shader(20);
        allocationsLeft = nth;
        cache.Store(KeyOf(20), own);
        // A remainder means the store needed fewer than nth allocations: none failed, and this
        // round is the last.
        hasFailed = allocationsLeft == 0;
        allocationsLeft = 0;

        EXPECT_TRUE(cache.Store(KeyOf(21), Shader(21)));
        cache.Store(KeyOf(20), own);
        // Five shaders are new (10, 11, 12, 20, 21) but only three may add length; 1 and 3 are
        // marked for eviction.
        EXPECT_LE(ReadFile().size(), before.size() + 3 * kEntry) << "nothing is there twice";
        Buffer found;
        for (const uint32_t number : {0, 2, 4, 10, 11, 12, 21})
            EXPECT_TRUE(cache.Find(KeyOf(number), found) && found == Shader(number)) << number;
        const auto next = Open();
        for (const uint32_t number : {0, 2, 4, 10, 11, 12, 21}) EXPECT_TRUE(Finds(next, number)) << number;
    }
}

}  // namespace
