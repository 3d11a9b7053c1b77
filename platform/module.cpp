#include "platform/module.h"

#include "platform/process.h"

#include <dlfcn.h>
#include <link.h>
#include <strings.h>

#include <algorithm>
#include <string>
#include <utility>

namespace platform {
namespace {

// "_Name@8" is the decorated form of Name; exports here keep the plain one.
std::string Undecorated(std::string_view name) {
    const size_t at = name.rfind('@');
    if (name.starts_with('_') && at != std::string_view::npos) name = name.substr(1, at - 1);
    return std::string(name);
}

}  // namespace

Module::~Module() {
    if (handle_) dlclose(handle_);
}

Module::Module(Module&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}

Module& Module::operator=(Module&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
}

Module Module::Load(const std::filesystem::path& path) {
    Module module;
    if (path.is_absolute()) module.handle_ = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    return module;
}

void* Module::Find(std::string_view decoratedName) const {
    return handle_ ? dlsym(handle_, Undecorated(decoratedName).c_str()) : nullptr;
}

std::filesystem::path ModulePathOf(const void* address) {
    Dl_info info{};
    if (!dladdr(address, &info) || !info.dli_fname) return {};
    return std::filesystem::absolute(info.dli_fname);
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
    return modules;
}

bool IsModuleLoaded(std::string_view fileName) {
    const std::string wanted(fileName);
    return std::ranges::any_of(LoadedModules(), [&](const std::filesystem::path& module) {
        return strcasecmp(module.filename().c_str(), wanted.c_str()) == 0;
    });
}

}  // namespace platform
