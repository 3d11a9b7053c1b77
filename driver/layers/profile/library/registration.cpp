#include "driver/layers/profile/library/registration.h"

#include "platform/cryptography.h"
#include "platform/file.h"
#include "platform/process.h"
#include "platform/registry.h"
#include "platform/trust.h"

#include <algorithm>
#include <map>
#include <optional>

namespace {

using platform::Hive;
using platform::RegistryKey;

constexpr std::string_view kApplications[] = {R"(SOFTWARE\KALVO\TOVX\DAIL)", R"(SOFTWARE\KALVO\MOVX\DAIL)"};
constexpr std::string_view kMachineSettings = R"(SOFTWARE\KALVO\Display\ProfileLibrary)";
constexpr std::string_view kSignatureRules = R"(Software\Microsoft\Cryptography\Wintrust\Config)";
constexpr size_t kMostApplications = 7500, kMostValues = 50;

// --- encrypted text ------------------------------------------------------------------------------------------------

std::optional<platform::CipherKey> KeyOfMachine() {
    platform::CipherKey key;
    const auto settings = RegistryKey::Open(Hive::LocalMachine, kMachineSettings);
    return settings && settings->Read("Key", key) == key.size() ? std::optional(key) : std::nullopt;
}

// Nonce, tag and text lie behind each other. What is damaged says nothing.
std::string Decrypted(const platform::CipherKey& key, std::string_view text) {
    platform::Sealed sealed;
    constexpr size_t kBeforeText = sizeof sealed.nonce + sizeof sealed.tag;
    const auto bytes = platform::FromBase64(text);
    if (!bytes || bytes->size() <= kBeforeText) return {};
    std::copy_n(bytes->begin(), sealed.nonce.size(), sealed.nonce.begin());
    std::copy_n(bytes->begin() + sealed.nonce.size(), sealed.tag.size(), sealed.tag.begin());
    sealed.text.assign(bytes->begin() + kBeforeText, bytes->end());
    return platform::Decrypt(key, sealed).value_or(std::string());
}

// --- what is registered --------------------------------------------------------------------------------------------

std::optional<RegistryKey> KeyOfApplication(const RegistryKey& applications, const platform::CipherKey& key) {
    const std::string wanted = ExecutableName() + "dx1132bit";
    const auto names = applications.Subkeys(kMostApplications);
    const auto found = std::ranges::find(names, wanted, [&](const std::string& name) { return Decrypted(key, name); });
    return found == names.end() ? std::nullopt : applications.Open(*found);
}

// The path of the library; empty where it is switched off.
std::string RegisteredPath(const RegistryKey& application, const platform::CipherKey& key) {
    std::map<std::string, std::string> values;
    for (const auto& value : application.Values(kMostValues))
        if (const auto text = value.Text()) values.try_emplace(Decrypted(key, value.name), Decrypted(key, *text));
    const std::string& status = values["AilDllStatus"];
    const std::string& path = values["AilDllFullPath"];
    const bool isOn = status == "1" || status == "2" || status == "3";
    return isOn && path.starts_with(R"(C:\)") ? path : std::string();
}

// --- trust ---------------------------------------------------------------------------------------------------------

// Then signatures hold although somebody has added to the file.
bool AreSignaturesLoose() {
    const auto rules = RegistryKey::Open(Hive::LocalMachine, kSignatureRules);
    const auto check = rules ? rules->Find("EnableCertPaddingCheck") : std::nullopt;
    return check && check->Text() == "0";
}

// A name that is accepted may go on with further parts.
bool IsAccepted(std::string_view publisher) {
    const auto accepted = RegistryKey::Open(Hive::LocalMachine, std::string(kMachineSettings) + R"(\Publishers)");
    const auto names = accepted ? accepted->Values(kMostValues) : std::vector<platform::RegistryValue>();
    return std::ranges::any_of(names, [&](const platform::RegistryValue& value) {
        const std::string_view name = value.Text().value_or(std::string_view());
        return !name.empty() && (publisher == name || publisher.starts_with(std::string(name) + ", "));
    });
}

}  // namespace

std::string ExecutableName() {
    std::string name = platform::ExecutablePath().stem();
    for (char& letter : name)
        if (letter >= 'A' && letter <= 'Z') letter += 'a' - 'A';
    return name;
}

platform::Module LoadRegisteredLibrary(GpuKind gpu) {
    constexpr size_t kMostBytes = 128 << 20;
    const auto applications = RegistryKey::Open(Hive::CurrentUser, kApplications[static_cast<size_t>(gpu)]);
    const auto key = applications ? KeyOfMachine() : std::nullopt;
    const auto application = key ? KeyOfApplication(*applications, *key) : std::nullopt;
    const std::string registered = application ? RegisteredPath(*application, *key) : std::string();
    if (registered.empty() || AreSignaturesLoose()) return {};

    const std::u16string path(registered.begin(), registered.end());
    platform::File file;
    file.Open(path, platform::Access::Read, platform::Share::Read);
    const auto contents = file.ReadAll(kMostBytes);
    const auto publisher = contents ? platform::PublisherOf(*contents) : std::nullopt;
    return publisher && IsAccepted(*publisher) ? platform::Module::Load(path, *contents) : platform::Module();
}
