// Tells when the registry changes.
#pragma once

#include "platform/registry.h"

#include <functional>
#include <thread>

namespace platform {

// Calls back on a thread of its own after a key that is there, or anything below it, has changed. Changes that come
// close together may be one call, but none is missed: the last call comes after them all.
class RegistryWatch {
public:
    RegistryWatch(Hive hive, std::string_view path, std::function<void()> onChange);
    // Waits for the call that is going on.
    ~RegistryWatch();
    RegistryWatch(const RegistryWatch&) = delete;

private:
    bool isOver_ = false;
    std::thread thread_;
};

}  // namespace platform
