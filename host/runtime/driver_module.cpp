#include "host/runtime/driver_module.h"

#include <filesystem>
#include <stdexcept>
#include <string>

namespace host {

const platform::Module& DriverModule() {
    // Never unloaded, so that reports at the end of the program can still name the driver's functions.
    static const auto& module = *[] {
        const auto path = std::filesystem::read_symlink("/proc/self/exe").parent_path() / kDriverFile;
        auto loaded = platform::Module::Load(path);
        if (!loaded) throw std::runtime_error("Can't load the driver: " + path.string());
        return new platform::Module(std::move(loaded));
    }();
    return module;
}

PfnOpenAdapter DriverEntry() {
    const auto open = DriverModule().Find<PfnOpenAdapter>("_OpenAdapter10_2@4");
    if (!open) throw std::runtime_error(std::string(kDriverFile) + " has no OpenAdapter10_2");
    return open;
}

}  // namespace host
