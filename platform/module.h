// Loaded libraries: by full path, with their entries found by name.
#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

namespace platform {

// Owns one load of a library; the last owner unloads it.
class Module {
public:
    Module() = default;
    ~Module();
    Module(Module&& other) noexcept;
    Module& operator=(Module&& other) noexcept;

    // Loads the library at a full path. An empty module says that it could not.
    static Module Load(const std::filesystem::path& path);

    explicit operator bool() const { return handle_ != nullptr; }

    // Finds an entry by its name on the runtime's platform: "_InitializePml@8" leads to InitializePml.
    void* Find(std::string_view decoratedName) const;

    template <class Function>
    Function Find(std::string_view decoratedName) const {
        return reinterpret_cast<Function>(Find(decoratedName));
    }

private:
    void* handle_ = nullptr;
};

// The file of the loaded module that holds this address: how a library finds its own directory.
std::filesystem::path ModulePathOf(const void* address);

// Whether the process has a module of this file name loaded, its own executable included; letter case is ignored.
bool IsModuleLoaded(std::string_view fileName);

// Every module that the process has loaded, the executable first.
std::vector<std::filesystem::path> LoadedModules();

}  // namespace platform
