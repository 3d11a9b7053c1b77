// Meshes as vertex and index buffers hold them. Front faces are clockwise.
#pragma once

#include "host/frames/vectors.h"

#include <cstdint>
#include <vector>

struct GlobeVertex {
    Vector position;
    float u, v;  // on the map
};

template <class Vertex>
struct Mesh {
    std::vector<Vertex> vertices;
    std::vector<uint16_t> indices;
};

// Of radius 1, with as many pieces from pole to pole, and twice as many around.
Mesh<GlobeVertex> MakeGlobe(uint32_t pieces);

// A lump of about radius 1. Each seed makes another one.
Mesh<Vector> MakeRock(uint32_t seed);

// Numbers that look like chance and are the same in every run.
class Chance {
public:
    explicit Chance(uint32_t seed) : state_(seed * 2654435761u + 1) {}

    float Between(float from, float to) {
        state_ = state_ * 1664525u + 1013904223u;
        return from + (to - from) * static_cast<float>(state_ >> 8) / 16777216.0f;
    }

private:
    uint32_t state_;
};
