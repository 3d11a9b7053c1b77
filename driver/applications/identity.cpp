/*
 * Tells which process the driver runs in and whether an effect is worth applying there.
 * ApplicationName gives its name, while the other functions go by loaded modules; a process's
 * executable is one of these, so program names are found the same way.
 */
#include "driver/applications/identity.h"

#include "platform/loaded_modules.h"
#include "platform/process.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <string_view>

std::string ApplicationName(Extension extension) {
    // A user model id wins over the file name and is returned whole, whatever extension says. The
    // path only serves to convert it from UTF-16.
    if (const std::u16string id = platform::ApplicationUserModelId(); !id.empty())
        return std::filesystem::path(id).string();
    const std::filesystem::path executable = platform::ExecutablePath();
    // For game.exe this gives "game.exe" with Kept and "game" otherwise.
    return extension == Extension::Kept ? executable.filename() : executable.stem();
}

bool IsCompositor() {
    // Both are required, so a program that is merely named dwm.exe doesn't pass.
    return platform::IsModuleLoaded("dwm.exe") && platform::IsModuleLoaded("dwmcore.dll");
}

// --- hosts of no game ----------------------------------------------------------------------------------------------

namespace {

// A process is such a host when both modules are loaded. One alone is enough where the second has no name.
struct HostRow {
    std::string_view module;
    std::string_view with = {};
    bool isSharpened = false;
};
constexpr HostRow kHosts[] = {
    {"explorer.exe", "Windows.ImmersiveShell.ServiceProvider.dll"},
    {"SearchUI.exe"},
    {.module = "SearchHost.exe", .isSharpened = true},
    {"ShellExperienceHost.exe"},
    {"StartMenuExperienceHost.exe"},
    {.module = "SearchApp.exe", .isSharpened = true},
    {"SystemSettings.exe"},
    {"CredentialUIBroker.exe"},
    {"PickerHost.exe"},
    {"MicrosoftEdgeCP.exe"},
    {"iexplore.exe"},
    {"firefox.exe"},
    {"chrome.exe"},
    {"PhotosApp.exe"},
    {"Microsoft.Photos.exe"},
    {"Excel.exe", "MSO.dll"},
    {"FileManager.exe", "MSO.dll"},
    {"groove.exe", "MSO.dll"},
    {"infopath.exe", "MSO.dll"},
    {"Lync.exe", "MSO.dll"},
    {"msaccess.exe", "MSO.dll"},
    {"mspub.exe", "MSO.dll"},
    {"onenote.exe", "MSO.dll"},
    {"onenoteim.exe", "MSO.dll"},
    {"onenotem.exe", "MSO.dll"},
    {"Outlook.exe", "MSO.dll"},
    {"powerpnt.exe", "MSO.dll"},
    {"visio.exe", "MSO.dll"},
    {"Winword.exe", "MSO.dll"},
};

}  // namespace

bool IsWorthEffect(Feature effect) {
    return !IsCompositor() && std::ranges::none_of(kHosts, [&](const HostRow& host) {
        // A sharpened host is passed over for Sharpening only: SearchHost.exe gets that effect and
        // no other. explorer.exe counts as a host only together with its second module, chrome.exe
        // by itself.
        return !(effect == Feature::Sharpening && host.isSharpened) && platform::IsModuleLoaded(host.module) &&
               (host.with.empty() || platform::IsModuleLoaded(host.with));
    });
}
