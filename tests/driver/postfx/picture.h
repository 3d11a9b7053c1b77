// Pictures as effects see them, to do to them here what the GPU does there.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <vector>

using Color = std::array<float, 3>;

struct Picture {
    int width, height;
    std::vector<Color> colors{};  // row by row

    // Beyond the border it goes on as it ends.
    const Color& At(int x, int y) const {
        return colors[std::clamp(y, 0, height - 1) * width + std::clamp(x, 0, width - 1)];
    }
};

inline Color Mix(const Color& from, const Color& to, float share) {
    Color mixed;
    for (size_t i = 0; i < mixed.size(); ++i) mixed[i] = from[i] + (to[i] - from[i]) * share;
    return mixed;
}

inline float ToLinear(float value) {
    return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}
inline float ToSrgb(float value) {
    return value < 0.0031308f ? value * 12.92f : 1.055f * std::pow(value, 1 / 2.4f) - 0.055f;
}

// Texels of R8G8B8A8.
inline Picture PictureFrom(int width, int height, const std::vector<uint32_t>& texels) {
    Picture picture{width, height};
    for (const uint32_t texel : texels) {
        Color color;
        for (size_t i = 0; i < color.size(); ++i) color[i] = static_cast<float>(texel >> 8 * i & 0xFF) / 255;
        picture.colors.push_back(color);
    }
    return picture;
}

// The square root of the mean square, in steps of 1/255.
inline double Distance(const Picture& one, const Picture& other) {
    double sum = 0;
    for (size_t i = 0; i < one.colors.size(); ++i)
        for (size_t channel = 0; channel < 3; ++channel)
            sum += std::pow(255.0 * (one.colors[i][channel] - other.colors[i][channel]), 2);
    return std::sqrt(sum / static_cast<double>(3 * one.colors.size()));
}

inline double FarthestChannel(const Picture& one, const Picture& other) {
    double farthest = 0;
    for (size_t i = 0; i < one.colors.size(); ++i)
        for (size_t channel = 0; channel < 3; ++channel)
            farthest = std::max(farthest, 255.0 * std::abs(one.colors[i][channel] - other.colors[i][channel]));
    return farthest;
}
