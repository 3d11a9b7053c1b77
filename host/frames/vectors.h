// Geometry for the scene: vectors, and the camera that looks at it. Everything is right-handed, y points up.
#pragma once

#include <array>
#include <cmath>

struct Vector {
    float x = 0, y = 0, z = 0;

    friend constexpr Vector operator+(Vector a, Vector b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
    friend constexpr Vector operator-(Vector a, Vector b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
    friend constexpr Vector operator*(Vector a, float scale) { return {a.x * scale, a.y * scale, a.z * scale}; }
};

constexpr float Dot(Vector a, Vector b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
constexpr Vector Cross(Vector a, Vector b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline Vector Normalized(Vector a) {
    return a * (1 / std::sqrt(Dot(a, a)));
}

// As shaders read it from a constant buffer.
using Row = std::array<float, 4>;
constexpr Row RowOf(Vector a, float w = 0) {
    return {a.x, a.y, a.z, w};
}

struct Camera {
    Vector position, right, up, forward;

    static Camera LookingAt(Vector target, Vector from, float roll = 0) {
        const Vector forward = Normalized(target - from);
        const Vector level = Normalized(Cross(forward, {0, 1, 0}));
        const Vector above = Cross(level, forward);
        const Vector right = level * std::cos(roll) + above * std::sin(roll);
        return {from, right, Cross(right, forward), forward};
    }

    // From the world to clip space, one row for each component. `width` is that of the picture at distance 1.
    std::array<Row, 4> Projection(float width, float aspect, float nearest, float farthest) const {
        const float depth = farthest / (farthest - nearest);
        const auto row = [&](Vector axis, float scale) { return RowOf(axis * scale, -Dot(axis, position) * scale); };
        Row z = row(forward, depth);
        z[3] -= nearest * depth;
        return {row(right, 2 / width), row(up, 2 / width * aspect), z, row(forward, 1)};
    }
};
