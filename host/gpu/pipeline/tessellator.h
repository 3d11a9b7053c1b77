// The fixed-function tessellator: cuts the domain of a patch into points, lines or triangles.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace host {

enum class PatchDomain : uint8_t { Quad, Triangle, Isoline };
enum class Partitioning : uint8_t { Integer, FractionalOdd, FractionalEven };
enum class PatchOutput : uint8_t { Points, Lines, Clockwise, CounterClockwise };

struct TessellationFactors {
    // Quad: u = 0, v = 0, u = 1, v = 1. Triangle: u = 0, v = 0, w = 0. Isolines: how many, and in how many pieces.
    std::array<float, 4> edges{};
    std::array<float, 2> inside{};
};

struct Tessellation {
    std::vector<std::array<float, 3>> points;  // u, v, and for triangles w
    std::vector<uint32_t> indices;             // one, two or three a primitive
};

// Nothing when a factor says so.
Tessellation Tessellate(PatchDomain domain, Partitioning partitioning, PatchOutput output, float mostPieces,
                        const TessellationFactors& factors);

}  // namespace host
