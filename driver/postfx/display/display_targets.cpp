/*
 * Asks Windows for the active display paths and returns the target number of each, zeros left out;
 * any failure gives an empty list.
 */
#include "driver/postfx/display/display_targets.h"

#include "driver/adapter/os_functions.h"
#include "platform/api_sets.h"

namespace postfx {

std::vector<uint32_t> DisplayTargets() {
    using platform::DisplayMode;
    using platform::DisplayPath;
    // Looked up at run time, as either function may be missing.
    const auto count =
        FindOsFunction<decltype(&platform::GetDisplayConfigBufferSizes)>(OsFunction::GetDisplayConfigBufferSizes);
    const auto query = FindOsFunction<decltype(&platform::QueryDisplayConfig)>(OsFunction::QueryDisplayConfig);
    uint32_t pathCount = 0, modeCount = 0, topology = 0;
    if (!count || !query || count(platform::kOnlyActivePaths, &pathCount, &modeCount) != 0) return {};
    std::vector<DisplayPath> paths(pathCount);
    std::vector<DisplayMode> modes(modeCount);
    if (query(platform::kOnlyActivePaths, &pathCount, paths.data(), &modeCount, modes.data(), &topology) != 0)
        return {};
    // The query writes back how many paths it filled in, which may be fewer than there was room
    // for.
    paths.resize(pathCount);
    std::vector<uint32_t> targets;
    for (const DisplayPath& path : paths)
        if (path.target != 0) targets.push_back(path.target);
    return targets;
}

}  // namespace postfx
