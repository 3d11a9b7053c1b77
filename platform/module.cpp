#include "platform/module.h"

#include "platform/file.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <map>
#include <mutex>
#include <utility>

namespace platform {
namespace {

// "_Name@8" is the decorated form of Name; exports here keep the plain one.
std::string Undecorated(std::string_view name) {
    const size_t at = name.rfind('@');
    if (name.starts_with('_') && at != std::string_view::npos) name = name.substr(1, at - 1);
    return std::string(name);
}

// A path that leads to the open file as long as the process runs. The linker knows a library by every name that it was
// loaded by; a name that led to another file later would get the old library.
std::string LastingPath(const File& file) {
    static std::mutex mutex;
    static std::map<std::pair<dev_t, ino_t>, std::string> paths;
    const std::scoped_lock lock(mutex);
    struct stat status;
    if (stat(file.NativePathOfOpened().c_str(), &status) != 0) return {};
    std::string& path = paths[{status.st_dev, status.st_ino}];
    if (path.empty()) {
        // This descriptor is never closed. It stands for the file without opening it to anybody.
        const int descriptor = open(file.NativePathOfOpened().c_str(), O_PATH | O_CLOEXEC);
        if (descriptor >= 0) path = "/proc/self/fd/" + std::to_string(descriptor);
    }
    return path;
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

Module Module::Load(const File& file) {
    return Load(LastingPath(file));
}

void* Module::Find(std::string_view decoratedName) const {
    return handle_ ? dlsym(handle_, Undecorated(decoratedName).c_str()) : nullptr;
}

}  // namespace platform
