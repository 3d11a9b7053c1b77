// Which profile libraries are loaded, and what they are asked.
#include "driver/layers/profile/library/library_profile.h"

#include "kernel_driver/adapter_fields.h"
#include "tests/driver/layers/profile/library/installed_profiles.h"

#include <fstream>

namespace {

using host::ProfileInstallation;
using platform::Hive;
using testing::Each;
using testing::ElementsAre;

std::unique_ptr<LibraryProfile> Find(uint32_t product = 18) {
    AdapterInfo info = host::DefaultAdapterInfo(Family::Kin9);
    info.Set(adapter_info::kProductFamily, product);
    return FindLibraryProfile(info);
}

TEST(ProfileLibrary, IsLoadedOnlyAsItWasInstalledForThisProgram) {
    struct Row {
        const char* what;
        bool isLoaded;
        void (*change)(ProfileInstallation&);
        void (*changeLater)() = [] {};
    };
    constexpr auto nothing = [](ProfileInstallation&) {};
    static constexpr auto overwrite = [](const char* path, std::streamoff at) {
        std::fstream file(platform::NativePath(std::u16string(path, path + std::strlen(path))));
        file.seekp(at).put('?');
    };
    const Row rows[] = {
        {"as it should be", true, nothing},
        {"status 3", true, [](auto& it) { it.status = "3"; }},
        {"status 4", false, [](auto& it) { it.status = "4"; }},
        {"status 01", false, [](auto& it) { it.status = "01"; }},
        {"another program", false, [](auto& it) { it.application = "game2"; }},
        {"letter case of the program", false, [](auto& it) { it.application = "Game"; }},
        {"another kind of GPU", false, [](auto& it) { it.base = R"(SOFTWARE\KALVO\MOVX\DAIL)"; }},
        {"letter case of the drive", false, [](auto& it) { it.path = R"(c:\library.dll)"; }},
        {"the accepted publisher itself", true, [](auto& it) { it.publisher = "US, CA, Kalvo"; }},
        {"a longer part of its name", false, [](auto& it) { it.publisher = "US, CA, Kalvoo, Profiles"; }},
        {"its name further on", false, [](auto& it) { it.publisher = "EU, US, CA, Kalvo"; }},
        {"a changed byte", false, nothing, [] { overwrite(R"(C:\Profiles\library.dll)", 5000); }},
        {"no file", false, nothing, [] { platform::RemoveFile(u"C:\\Profiles\\library.dll"); }},
        {"loose signatures", false, nothing,
         [] {
             platform::SetRegistryValue(Hive::LocalMachine, R"(Software\Microsoft\Cryptography\Wintrust\Config)",
                                        "EnableCertPaddingCheck", "0");
         }},
        {"a number in place of that text", true, nothing,
         [] {
             platform::SetRegistryValue(Hive::LocalMachine, R"(Software\Microsoft\Cryptography\Wintrust\Config)",
                                        "EnableCertPaddingCheck", std::array{0u});
         }},
        {"a key of the user's", false, nothing,
         [] {
             const auto settings = platform::RegistryKey::Open(Hive::LocalMachine, host::kProfileSettings);
             const auto key = settings->Find("Key");
             platform::SetRegistryValue(Hive::CurrentUser, host::kProfileSettings, *key);
             platform::SetRegistryValue(Hive::LocalMachine, host::kProfileSettings, {.name = "Key"});
         }},
        {"a damaged entry", false, nothing,
         [] {
             const auto base = platform::RegistryKey::Open(Hive::CurrentUser, ProfileInstallation().base);
             const std::string name = base->Subkeys(1)[0];
             for (auto value : base->Open(name)->Values(2)) {
                 value.data[30] = value.data[30] == std::byte{'A'} ? std::byte{'B'} : std::byte{'A'};
                 platform::SetRegistryValue(Hive::CurrentUser, ProfileInstallation().base + "\\" + name, value);
             }
         }},
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(row.what);
        const ProfileMachine machine;
        ProfileInstallation installation = ForGame();
        row.change(installation);
        const host::ProfileControl& library = host::Install(installation);
        row.changeLater();
        EXPECT_EQ(Find() != nullptr, row.isLoaded);
        EXPECT_EQ(library.calls.empty(), !row.isLoaded);
    }
}

TEST(ProfileLibrary, ServesItsKindOfGpu) {
    const ProfileMachine machine;
    ProfileInstallation installation = ForGame();
    installation.base = R"(SOFTWARE\KALVO\MOVX\DAIL)";
    host::Install(installation).deviceBytes = 17;
    EXPECT_FALSE(Find(18));
    ASSERT_TRUE(Find(1270));
    EXPECT_EQ(Find(1270)->deviceBytes, 32u);
}

TEST(ProfileLibrary, AgreesOnAVersion) {
    struct Row {
        std::vector<uint32_t> answers;  // versions that the library names; 0 accepts, 99 fails
        uint32_t agreed;                // 0: none
        size_t calls;
    };
    const Row rows[] = {{{0}, 1, 1}, {{2, 0}, 2, 2}, {{99}, 0, 1}, {{3, 0}, 0, 1}, {{1, 0}, 0, 1}, {{2, 1, 0}, 0, 2}};
    for (const Row& row : rows) {
        SCOPED_TRACE(testing::PrintToString(row.answers));
        const ProfileMachine machine;
        host::ProfileControl& library = host::Install(ForGame());
        library.instead["RedODE10DLLGetAvailableProfile"] = [&](ProfileRequest& request) -> uint32_t {
            static_cast<ProfileOffer*>(request.payload)->hasParameters = 1;
            const uint32_t answer = row.answers[library.calls.size() - 1];
            if (answer == 0 || answer == 99) return answer;
            request.version = answer;
            return kProfileOtherVersion;
        };
        const auto profile = Find();
        EXPECT_EQ(profile ? profile->version : 0, row.agreed);
        EXPECT_EQ(std::ranges::count(library.calls, "RedODE10DLLGetAvailableProfile"), row.calls);
        EXPECT_EQ(profile && profile->HasParameters(), row.agreed == 1);
        EXPECT_EQ(library.executable, "game");
    }
}

TEST(ProfileLibrary, GivesItsParametersThreeAtATime) {
    const ProfileMachine machine;
    host::ProfileControl& library = host::Install(ForGame());
    const auto profile = Find();
    ASSERT_TRUE(profile);
    const auto fetch = [&](uint32_t count) {
        library.calls.clear();
        auto& records = library.parameters[ProfileCategory::Shaders];
        records.clear();
        for (uint64_t i = 0; i < count; ++i) records.push_back({i, i << 40});
        const ProfileParameters fetched = FetchParameters(*profile, ProfileCategory::Shaders);
        EXPECT_TRUE(fetched.areComplete);
        EXPECT_EQ(fetched.records.size(), count);
        for (size_t i = 0; i < fetched.records.size(); ++i) EXPECT_EQ(fetched.records[i].value, uint64_t{i} << 40);
        return library.calls.size();
    };
    EXPECT_EQ(fetch(0), 1u);
    EXPECT_EQ(fetch(3), 2u);
    EXPECT_EQ(fetch(8), 3u);

    // What came before a failure stays. More records than there is room for are one.
    for (const uint32_t failure : {4u, 0x80000002u}) {
        library.calls.clear();
        library.instead["RedOde10DLLGetParams"] = [&](ProfileRequest&) {
            return library.calls.size() < 3 ? 3 : failure;
        };
        const ProfileParameters fetched = FetchParameters(*profile, ProfileCategory::Shaders);
        EXPECT_FALSE(fetched.areComplete);
        EXPECT_EQ(fetched.records.size(), 6u);
    }
    library.instead["RedOde10DLLGetParams"] = [](ProfileRequest&) { return 3; };
    EXPECT_FALSE(FetchParameters(*profile, ProfileCategory::Shaders).areComplete);
}

}  // namespace
