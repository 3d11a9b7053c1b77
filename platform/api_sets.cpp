/*
 * Plays the API-set query and the display-configuration functions with fixed answers. A contract
 * counts as present until SetApiSetPresent puts it in a set of absent ones, which a mutex guards
 * for both sides. FindSystemFunction gives out the addresses of the two display functions, which a
 * caller uses in turn: sizes first, then data.
 */
#include "platform/played/api_sets.h"

#include <algorithm>
#include <mutex>
#include <set>
#include <string>

namespace platform {
namespace {

std::mutex absentMutex;
// The transparent comparison lets a lookup take a string_view without building a string.
std::set<std::string, std::less<>> absentContracts;
constexpr uint32_t kDisplayPaths = 1, kDisplayModes = 2;

}  // namespace

bool IsApiSetPresent(std::string_view contract) {
    const std::scoped_lock lock(absentMutex);
    return !absentContracts.contains(contract);
}

void SetApiSetPresent(std::string_view contract, bool present) {
    const std::scoped_lock lock(absentMutex);
    if (present)
        absentContracts.erase(std::string(contract));
    else
        absentContracts.emplace(contract);
}

void* FindSystemFunction(std::string_view name) {
    if (name == "GetDisplayConfigBufferSizes") return reinterpret_cast<void*>(GetDisplayConfigBufferSizes);
    return name == "QueryDisplayConfig" ? reinterpret_cast<void*>(QueryDisplayConfig) : nullptr;
}

int32_t GetDisplayConfigBufferSizes(uint32_t, uint32_t* pathCount, uint32_t* modeCount) {
    constexpr int32_t kInvalidParameter = 87;
    if (!pathCount || !modeCount) return kInvalidParameter;
    *pathCount = kDisplayPaths;
    *modeCount = kDisplayModes;
    return 0;
}

int32_t QueryDisplayConfig(uint32_t, uint32_t* pathCount, DisplayPath* paths, uint32_t* modeCount, DisplayMode* modes,
                           uint32_t* topology) {
    constexpr int32_t kTooSmall = 122;
    const uint32_t pathRoom = *pathCount, modeRoom = *modeCount;
    *pathCount = kDisplayPaths;
    *modeCount = kDisplayModes;
    // The needed counts are already written when this fails, so the caller can make room and ask
    // again: room for 1 path and 1 mode gives 122, with counts 1 and 2.
    if (pathRoom < *pathCount || modeRoom < *modeCount) return kTooSmall;
    for (uint32_t i = 0; i < *pathCount; ++i) paths[i] = {.target = i + 1};
    std::fill_n(modes, *modeCount, DisplayMode());
    *topology = 1;
    return 0;
}

}  // namespace platform
