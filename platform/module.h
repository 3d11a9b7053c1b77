// Loaded libraries: by full path, with their entries found by name.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace platform {

// Owns one load of a library; the last owner unloads it.
class Module {
public:
    Module() = default;
    ~Module();
    Module(Module&& other) noexcept;
    Module& operator=(Module&& other) noexcept;

    // Loads the library at a full path. An empty module says that it could not.
    static Module Load(const std::string& path);

    // Loads what was read of the library's file, and checked: whatever is written there later makes no difference.
    static Module Load(const std::u16string& path, std::span<const std::byte> contents);

    // Gives up the ownership: the library stays until the process ends.
    void Stay() && { handle_ = nullptr; }

    explicit operator bool() const { return handle_ != nullptr; }

    // Differs between any two builds of a library; 0 when nothing is known.
    uint64_t Build() const;

    // Finds an entry by its name on the runtime's platform: "_InitializePml@8" leads to InitializePml.
    void* Find(std::string_view decoratedName) const;

    template <class Function>
    Function Find(std::string_view decoratedName) const {
        return reinterpret_cast<Function>(Find(decoratedName));
    }

private:
    void* handle_ = nullptr;
};

}  // namespace platform
