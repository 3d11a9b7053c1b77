// The unit of work of a shader core: the same register of sixteen lanes. Arithmetic runs on all of them, so that the
// compiler can use vector instructions; a mask says whose results count.
#pragma once

#include <array>
#include <bit>
#include <cstdint>

namespace host {

inline constexpr uint32_t kLanes = 16;

using LaneMask = uint32_t;  // bit n: lane n
inline constexpr LaneMask kAllLanes = (1u << kLanes) - 1;

constexpr LaneMask FirstLanes(uint32_t count) {
    return count >= kLanes ? kAllLanes : (1u << count) - 1;
}

// Calls visit(n) for each bit of a mask: of lanes, samples or buffers.
template <class Visit>
void ForEachBit(uint32_t mask, Visit&& visit) {
    for (; mask; mask &= mask - 1) visit(static_cast<uint32_t>(std::countr_zero(mask)));
}

// One component.
struct alignas(16) Lanes {
    std::array<uint32_t, kLanes> value;

    uint32_t& operator[](uint32_t lane) { return value[lane]; }
    uint32_t operator[](uint32_t lane) const { return value[lane]; }
    float Number(uint32_t lane) const { return std::bit_cast<float>(value[lane]); }
    void Set(uint32_t lane, float number) { value[lane] = std::bit_cast<uint32_t>(number); }
    void Fill(uint32_t all) { value.fill(all); }
};

// Not zero unless it is made so: most of them are filled right away.
struct LaneRegister {
    std::array<Lanes, 4> components;

    Lanes& operator[](uint32_t component) { return components[component]; }
    const Lanes& operator[](uint32_t component) const { return components[component]; }

    std::array<uint32_t, 4> Of(uint32_t lane) const {
        return {components[0][lane], components[1][lane], components[2][lane], components[3][lane]};
    }
    void Set(uint32_t lane, const std::array<uint32_t, 4>& values) {
        for (uint32_t i = 0; i < 4; ++i) components[i][lane] = values[i];
    }
};

}  // namespace host
