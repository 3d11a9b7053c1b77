// Functions of the operating system that not every edition has, and the question whether one is there.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace platform {

// Whether the running system implements an API-set contract.
bool IsApiSetPresent(std::string_view contract);

// A function of the system by its name; null for one that is not played here.
void* FindSystemFunction(std::string_view name);

inline constexpr uint32_t kOnlyActivePaths = 4;

// From a picture's source to the display that it is shown on.
struct DisplayPath {
    std::array<uint32_t, 7> source;
    uint32_t target;
    std::array<uint32_t, 10> rest;
};
static_assert(sizeof(DisplayPath) == 72);
struct DisplayMode {
    std::array<uint32_t, 16> words;
};

// The display paths and modes. Both return 0 or an error number.
int32_t GetDisplayConfigBufferSizes(uint32_t flags, uint32_t* pathCount, uint32_t* modeCount);
int32_t QueryDisplayConfig(uint32_t flags, uint32_t* pathCount, DisplayPath* paths, uint32_t* modeCount,
                           DisplayMode* modes, uint32_t* topology);

}  // namespace platform
