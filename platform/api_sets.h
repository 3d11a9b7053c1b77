// Functions of the operating system that not every edition has, and the question whether one is there.
#pragma once

#include <cstdint>
#include <string_view>

namespace platform {

// Whether the running system implements an API-set contract. All do until a test removes one.
bool IsApiSetPresent(std::string_view contract);
void SetApiSetPresent(std::string_view contract, bool present);

// A function of the system by its name; null for one that is not played here.
void* FindSystemFunction(std::string_view name);

inline constexpr uint32_t kOnlyActivePaths = 4;

// The numbers of display paths and modes; tests set them. Returns 0 or an error number.
int32_t GetDisplayConfigBufferSizes(uint32_t flags, uint32_t* pathCount, uint32_t* modeCount);
void SetDisplayConfiguration(uint32_t pathCount, uint32_t modeCount);

}  // namespace platform
