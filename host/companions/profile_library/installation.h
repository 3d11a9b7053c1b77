// Installs the profile library as its own installer does: signed, and registered with encrypted entries.
#pragma once

#include "host/companions/profile_library/profile_control.h"
#include "platform/played/cryptography.h"
#include "platform/played/file.h"
#include "platform/played/registry.h"
#include "platform/played/trust.h"
#include "platform/process.h"

#include <filesystem>
#include <string>

namespace host {

// Install expects this file beside the running executable.
inline constexpr char kProfileLibraryFile[] = "qmdapl32.dll";

struct ProfileInstallation {
    std::string application;  // its executable, in lower case and without extension
    std::string path = R"(C:\Profiles\library.dll)";
    std::string status = "1";
    std::string publisher = "US, CA, Kalvo, Profiles";
    std::string base = R"(SOFTWARE\KALVO\TOVX\DAIL)";  // for integrated adapters
};

// --- the machine's settings ----------------------------------------------------------------------------------------

inline constexpr char kProfileSettings[] = R"(SOFTWARE\KALVO\Display\ProfileLibrary)";
inline constexpr platform::CipherKey kProfileKey{std::byte{7}, std::byte{77}};

inline void TrustProfileLibraries(const std::string& publisher) {
    using platform::Hive;
    platform::SetRegistryValue(Hive::LocalMachine, kProfileSettings,
                               {"Key", platform::ValueType::Binary, {kProfileKey.begin(), kProfileKey.end()}});
    // The publisher always goes into the value "1", so a second call replaces the first one's
    // publisher.
    platform::SetRegistryValue(Hive::LocalMachine, std::string(kProfileSettings) + R"(\Publishers)", "1", publisher);
}

// --- the library ---------------------------------------------------------------------------------------------------

inline std::string EncryptedForProfiles(const std::string& text) {
    // The counter changes the nonce from one call to the next, so the same text encrypts
    // differently each time. An entry therefore can't be found again by encrypting its name once
    // more.
    static uint8_t count = 0;
    const auto sealed = platform::Encrypt(kProfileKey, {std::byte{++count}}, text);
    // Whoever decrypts needs this order: nonce, tag, then the text.
    std::vector<std::byte> bytes(sealed.nonce.begin(), sealed.nonce.end());
    bytes.insert(bytes.end(), sealed.tag.begin(), sealed.tag.end());
    bytes.insert(bytes.end(), sealed.text.begin(), sealed.text.end());
    return platform::ToBase64(bytes);
}

// Copies the library into the drive that is set, and returns what the copy has for applications.
inline ProfileControl& Install(const ProfileInstallation& what) {
    // Each char is widened by itself, which suits ASCII paths only.
    const std::u16string path(what.path.begin(), what.path.end());
    const std::filesystem::path native = platform::NativePath(path);
    std::filesystem::create_directories(native.parent_path());
    // The link /proc/self/exe leads to the running executable, whose file name is swapped for the
    // library's. Without options, copy_file throws when the target exists, so a path can be
    // installed only once per drive.
    std::filesystem::copy_file(std::filesystem::read_symlink("/proc/self/exe").replace_filename(kProfileLibraryFile),
                               native);
    platform::File file;
    file.Open(path, platform::Access::Read, platform::Share::ReadWrite);
    const auto contents = file.ReadAll(std::filesystem::file_size(native)).value();
    // Signs the bytes as read back from the copy, the same ones that are loaded below.
    platform::Sign(contents, what.publisher);

    // The application "game" gives the text "gamedx1132bit", which is encrypted to name the key.
    const std::string key = what.base + "\\" + EncryptedForProfiles(what.application + "dx1132bit");
    const auto set = [&](const char* name, const std::string& text) {
        // The view refers to a temporary string that lives until the end of this full expression,
        // thus through the call.
        platform::SetRegistryValue(platform::Hive::CurrentUser, key, EncryptedForProfiles(name),
                                   std::string_view(EncryptedForProfiles(text)));
    };
    set("AilDllStatus", what.status);
    set("AilDllFullPath", what.path);

    platform::Module library = platform::Module::Load(path, contents);
    ProfileControl& control = ControlOfProfiles(library);
    // The control is a static of the library, so the returned reference is valid only while the
    // library stays loaded.
    std::move(library).Stay();
    return control;
}

}  // namespace host
