#include "platform/played/registry.h"
#include "platform/registry_watch.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <mutex>

namespace {

using namespace platform;
using testing::ElementsAre;

class Registry : public testing::Test {
protected:
    ~Registry() override { ClearRegistry(); }
};

TEST_F(Registry, KeepsNamesAsWrittenAndFindsThemInAnyCase) {
    SetRegistryValue(Hive::CurrentUser, R"(Software\Base)", "aB/9=", "Ünd");
    SetRegistryValue(Hive::CurrentUser, R"(SOFTWARE\base\xYz\Below)", "Number", std::array{7u});
    SetRegistryValue(Hive::CurrentUser, R"(Software\Base)", "WORDS", std::array{1u, 2u});
    SetRegistryValue(Hive::CurrentUser, R"(Software\Base)", "words", std::array{3u, 4u, 5u});

    EXPECT_FALSE(RegistryKey::Open(Hive::LocalMachine, R"(Software\Base)"));
    const auto base = RegistryKey::Open(Hive::CurrentUser, R"(sOFTWARE\BASE\)");
    ASSERT_TRUE(base);
    EXPECT_THAT(base->Subkeys(9), ElementsAre("xYz"));
    ASSERT_TRUE(base->Open("XyZ"));
    EXPECT_FALSE(base->Open("xY"));
    EXPECT_THAT(base->Open("XyZ")->Subkeys(9), ElementsAre("Below"));

    const auto values = base->Values(9);
    ASSERT_EQ(values.size(), 2u);
    EXPECT_EQ(values[0].name, "aB/9=");
    EXPECT_EQ(values[0].Text(), "Ünd");
    EXPECT_EQ(values[1].data.size(), 12u);
    EXPECT_FALSE(values[1].Text());
    EXPECT_EQ(base->Values(1).size(), 1u);
    EXPECT_EQ(base->Open(R"(xyz\below)")->Values(9)[0].type, ValueType::Number);
}

// The call for the first change is still going on when the others come.
TEST_F(Registry, TellsWatchersOfEveryChange) {
    constexpr uint32_t kLast = 50;
    SetRegistryValue(Hive::LocalMachine, "Watched", "Number", std::array{0u});
    const auto key = RegistryKey::Open(Hive::LocalMachine, "Watched");
    std::mutex mutex;
    std::condition_variable change;
    uint32_t seen = 0, calls = 0;
    {
        const RegistryWatch watch(Hive::LocalMachine, "Watched", [&] {
            const std::scoped_lock lock(mutex);
            const auto below = key->Open("Below");
            if (below) below->Read("Number", std::as_writable_bytes(std::span(&seen, 1)));
            ++calls;
            change.notify_all();
        });
        SetRegistryValue(Hive::LocalMachine, "Beside", "Number", std::array{1u});
        for (uint32_t i = 1; i <= kLast; ++i)
            SetRegistryValue(Hive::LocalMachine, R"(Watched\Below)", "Number", std::array{i});
        std::unique_lock lock(mutex);
        change.wait(lock, [&] { return seen == kLast; });
        EXPECT_LE(calls, kLast);
    }
    calls = 0;
    SetRegistryValue(Hive::LocalMachine, "Watched", "Number", std::array{1u});
    EXPECT_EQ(calls, 0u);
}

}  // namespace
