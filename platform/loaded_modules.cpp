#include "platform/played/loaded_modules.h"

#include "platform/library_copies.h"
#include "platform/process.h"
#include "platform/same_name.h"

#include <dlfcn.h>
#include <link.h>

#include <algorithm>
#include <string>

namespace platform {

std::filesystem::path ModulePathOf(const void* address) {
    Dl_info info{};
    if (!dladdr(address, &info) || !info.dli_fname) return {};
    return std::filesystem::absolute(FileOfLibrary(info.dli_fname));
}

std::vector<std::filesystem::path> LoadedModules() {
    std::vector<std::filesystem::path> modules{ExecutablePath()};
    dl_iterate_phdr(
        [](dl_phdr_info* info, size_t, void* list) {
            if (info->dlpi_name && *info->dlpi_name)
                static_cast<std::vector<std::filesystem::path>*>(list)->emplace_back(info->dlpi_name);
            return 0;
        },
        &modules);
    for (std::filesystem::path& module : modules) module = FileOfLibrary(module);
    return modules;
}

bool IsModuleLoaded(std::string_view fileName) {
    return std::ranges::any_of(LoadedModules(), [&](const std::filesystem::path& module) {
        return IsSameName(module.filename().native(), fileName);
    });
}

}  // namespace platform
