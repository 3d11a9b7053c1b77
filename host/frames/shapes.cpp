/*
 * Computes triangle meshes: a globe from a grid of latitudes and longitudes, and rocks from an
 * icosahedron whose corners are scaled by seeded numbers. Both place the vertices first and then
 * join them by index into clockwise triangles. Indices have 16 bits, which limits how fine a globe
 * can be.
 */
#include "host/frames/shapes.h"

#include <numbers>

Mesh<GlobeVertex> MakeGlobe(uint32_t pieces) {
    const uint32_t around = 2 * pieces;
    Mesh<GlobeVertex> mesh;
    for (uint32_t row = 0; row <= pieces; ++row) {
        // The last column lies where the first does but has u = 1 instead of 0, so the map does
        // not run backwards across the seam.
        for (uint32_t column = 0; column <= around; ++column) {
            const float u = static_cast<float>(column) / static_cast<float>(around);
            const float v = static_cast<float>(row) / static_cast<float>(pieces);
            const float longitude = 2 * std::numbers::pi_v<float> * u, latitude = std::numbers::pi_v<float> * v;
            mesh.vertices.push_back({{std::sin(latitude) * std::cos(longitude), std::cos(latitude),
                                      -std::sin(latitude) * std::sin(longitude)},
                                     u,
                                     v});
        }
    }
    // 16 bits number at most 65536 vertices: 180 pieces make 181 * 361 = 65341, while 181 pieces
    // would wrap around.
    const auto index = [&](uint32_t row, uint32_t column) {
        return static_cast<uint16_t>(row * (around + 1) + column);
    };
    for (uint32_t row = 0; row < pieces; ++row) {
        for (uint32_t column = 0; column < around; ++column) {
            for (const uint16_t corner : {index(row, column), index(row, column + 1), index(row + 1, column),
                                          index(row, column + 1), index(row + 1, column + 1), index(row + 1, column)})
                mesh.indices.push_back(corner);
        }
    }
    return mesh;
}

// An icosahedron whose corners have been pushed in and out: they are those of three golden rectangles, and neighbours
// lie 2 apart.
Mesh<Vector> MakeRock(uint32_t seed) {
    constexpr float kGolden = std::numbers::phi_v<float>, kRadius = 1.902f;
    Mesh<Vector> mesh;
    for (const float one : {-1.0f, 1.0f}) {
        for (const float other : {-kGolden, kGolden})
            mesh.vertices.insert(mesh.vertices.end(), {{0, one, other}, {one, other, 0}, {other, 0, one}});
    }
    const auto& corners = mesh.vertices;
    const auto areNeighbours = [&](uint16_t a, uint16_t b) {
        const Vector between = corners[a] - corners[b];
        // Neighbours have a squared distance of 4, the next nearest corners about 10.5; 4.1 leaves
        // room for rounding.
        return Dot(between, between) < 4.1f;
    };
    const auto count = static_cast<uint16_t>(corners.size());
    for (uint16_t a = 0; a < count; ++a) {
        for (uint16_t b = a + 1; b < count; ++b) {
            for (uint16_t c = b + 1; c < count; ++c) {
                if (!areNeighbours(a, b) || !areNeighbours(b, c) || !areNeighbours(c, a)) continue;
                const Vector normal = Cross(corners[b] - corners[a], corners[c] - corners[a]);
                // A right-handed normal that points inwards means that a, b, c run clockwise seen
                // from outside; otherwise b and c swap.
                const bool isClockwise = Dot(normal, corners[a]) < 0;
                mesh.indices.insert(mesh.indices.end(), {a, isClockwise ? b : c, isClockwise ? c : b});
            }
        }
    }
    Chance chance(seed);
    // Has to follow the search for triangles, which relies on the regular distances.
    for (Vector& corner : mesh.vertices) corner = corner * (chance.Between(0.65f, 1.25f) / kRadius);
    return mesh;
}
