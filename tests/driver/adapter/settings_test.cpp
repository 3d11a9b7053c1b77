/*
 * Writes values into a played registry and checks which of them ReadSettings3D picks for an
 * adapter. The fixture gives the process an executable name, under which the application's own
 * values are stored, and takes the name and the registry back afterwards.
 */
#include "driver/adapter/settings.h"

#include "host/kernel/default_adapter.h"
#include "kernel_driver/adapter_fields.h"
#include "platform/played/process.h"
#include "platform/played/registry.h"

#include <gtest/gtest.h>

namespace {

constexpr char kSharedKey[] = R"(Software\Kalvo\Display\tovxcui\3D)";
constexpr char kAdapterKey[] =
    R"(SYSTEM\CurrentControlSet\Control\Class\{4d36e968-e325-11ce-bfc1-08002be10318}\0000\0.2.0\tovxcui\3D)";

class Settings : public testing::Test {
protected:
    Settings() { platform::SetExecutablePath(R"(/games/Quake.exe)"); }
    ~Settings() override {
        platform::SetExecutablePath({});
        platform::ClearRegistry();
    }

    static void Put(const char* key, const char* name, std::vector<uint32_t> words) {
        platform::SetRegistryValue(platform::Hive::LocalMachine, key, name, words);
    }

    AdapterInfo info = host::DefaultAdapterInfo(Family::Kin9);
};

TEST_F(Settings, OfTheAdapterComeBeforeSharedOnes) {
    Put(kSharedKey, "globalN", {1, 2, 3});
    Put(kSharedKey, "Quake.exe", {10, 11, 12, 13, 14, 15});
    // An adapter key without values changes nothing yet: the shared ones still count. The fifth
    // word, 14, is not taken over and reads as 0.
    platform::CreateRegistryKey(platform::Hive::LocalMachine, kAdapterKey);
    Settings3D settings = ReadSettings3D(info);
    EXPECT_EQ(settings.global2, 3);
    EXPECT_EQ(settings.application, (ApplicationSettings{10, 11, 12, 13, 0, 15, 0, 0}));

    // One value under the adapter's key is enough to shut out the whole shared key.
    Put(kAdapterKey, "global", {0, 5, 6});
    settings = ReadSettings3D(info);
    EXPECT_EQ(settings.noProfileLayer, 5);
    EXPECT_EQ(settings.global2, 0) << "the older value has something else there";
    EXPECT_EQ(settings.application, ApplicationSettings());
}

// The path field may be full, with the platform's numbers right behind it.
TEST_F(Settings, StopAtTheEndOfTheDriverKeyPath) {
    // 7 characters and 505 more make 512, which fills the field without a terminating zero.
    const std::string path = R"(SYSTEM\)" + std::string(505, 'x');
    info.SetDriverKeyPath(path);
    Put((path + R"(\0.2.0\tovxcui\3D)").c_str(), "globalN", {0, 1, 0});
    EXPECT_EQ(ReadSettings3D(info).noProfileLayer, 1);
}

}  // namespace
