/*
 * Finds the folder of the cache files, makes a file's name from what the file belongs to, and
 * brings the folder back under its limit. Pruning opens each file without sharing to learn its
 * size and last access, sorts the files by age and removes them from the oldest on until the total
 * fits.
 */
#include "driver/shadercache/cache_folder.h"

#include "platform/file.h"
#include "platform/process.h"

#include <algorithm>
#include <filesystem>
#include <tuple>
#include <vector>

namespace ShaderCache {
namespace {

// The folder may take 1 GiB; a quarter of it is kept for the file that is about to be opened.
constexpr uint64_t kOtherFilesLimit = 0x30000000;

struct FoundFile {
    uint64_t lastAccess;
    std::u16string path;
    uint64_t size;
};

// Nothing for a file that anybody has open.
std::optional<FoundFile> LookAt(const std::u16string& path) {
    FoundFile found{.lastAccess = 0, .path = path, .size = 0};
    platform::File file;
    if (file.Open(path, platform::Access::Read, platform::Share::None) != 0) return std::nullopt;
    if (file.Size(found.size) != 0 || file.LastAccessTime(found.lastAccess) != 0) return std::nullopt;
    return found;
}

}  // namespace

std::optional<std::u16string> FindCacheFolder() {
    std::u16string local = platform::EnvironmentVariable(u"LocalAppData");
    if (local.empty() || !platform::FolderExists(local)) return std::nullopt;
    while (local.ends_with(u'\\')) local.pop_back();
    // From "C:\Data\Local" this keeps "C:\Data", to which the other folder is added. A trailing
    // backslash would make the cut in the wrong place, so those went first.
    const size_t parent = local.find_last_of(u'\\');
    if (parent == std::u16string::npos) return std::nullopt;
    return local.substr(0, parent) + u"\\LocalLow\\Kalvo\\ShaderCache";
}

std::u16string CacheFileName(const DeviceIdentifier& device, ApiClient client, const std::u16string& application) {
    // Indexed by the value of ApiClient, so the order here must follow that enumeration.
    constexpr const char16_t* kClients[] = {u"D3D11_PROFILER", u"D3D11", u"VULKAN", u"D3D12"};
    const std::string deviceText = device.ToString();
    const std::u16string identity = std::u16string(deviceText.begin(), deviceText.end()) + u"_AppName=" + application +
                                    u"_ApiClient=" + kClients[static_cast<uint32_t>(client)];
    // The hash covers the text's UTF-16 bytes; a change to its wording would give existing files
    // other names.
    const std::string name = Hash256(identity.data(), identity.size() * sizeof(char16_t)).ToString();
    return {name.begin(), name.end()};
}

bool PruneCacheFolder(const std::u16string& folder) {
    std::vector<FoundFile> files;
    uint64_t total = 0;
    for (const std::u16string& name : platform::FilesIn(folder)) {
        if (name.starts_with(u'.')) continue;
        if (auto found = LookAt(folder + u'\\' + name)) {
            // A file that couldn't be looked at is neither counted here nor removed below.
            total += found->size;
            files.push_back(*std::move(found));
        }
    }
    std::ranges::sort(files, [](const FoundFile& a, const FoundFile& b) {
        // The paths are swapped on purpose: among equal times the greater path comes first.
        return std::tie(a.lastAccess, b.path) < std::tie(b.lastAccess, a.path);
    });
    for (const FoundFile& oldest : files) {
        if (total <= kOtherFilesLimit) break;
        // What can't be removed stays in the total, and the next oldest is tried.
        if (platform::RemoveFile(oldest.path) == 0) total -= oldest.size;
    }
    return total <= kOtherFilesLimit;
}

}  // namespace ShaderCache
