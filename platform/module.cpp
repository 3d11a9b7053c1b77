#include "platform/module.h"

#include "platform/library_copies.h"
#include "platform/played/file.h"

#include <dlfcn.h>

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

Module Module::Load(const std::string& path) {
    Module module;
    if (path.starts_with('/')) module.handle_ = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    return module;
}

Module Module::Load(const std::u16string& path, std::span<const std::byte> contents) {
    return Load(NameOfCopy(NativePath(path), contents));
}

void* Module::Find(std::string_view decoratedName) const {
    return handle_ ? dlsym(handle_, Undecorated(decoratedName).c_str()) : nullptr;
}

}  // namespace platform
