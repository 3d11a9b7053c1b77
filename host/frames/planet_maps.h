// Maps of a planet that nobody has been to: land, sea, clouds and towns, made of noise. They wrap around the globe
// without a seam.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

using Texel = std::array<uint8_t, 4>;

struct Map {
    uint32_t width = 0, height = 0;
    std::vector<Texel> texels;

    // Half as large, for the next mip.
    Map Smaller() const;
};

struct PlanetMaps {
    Map surface;  // colour; alpha: water
    Map life;     // red: clouds, green: lights of towns
};

PlanetMaps DrawPlanetMaps(uint32_t width);
