/*
 * Computes the maps from noise alone, with no random state, so the same width gives the same
 * planet each time. DrawPlanetMaps turns each texel into a point on the unit sphere, and PlaceAt
 * derives height, climate, ice, clouds and towns from noise at that point. Because the noise is
 * sampled in space and not on the flat map, the left and right edges fit together. Map::Smaller
 * then makes the mips, one from the other.
 */
#include "host/frames/planet_maps.h"

#include "host/frames/vectors.h"

#include <algorithm>
#include <numbers>
#include <span>

namespace {

// --- noise ---------------------------------------------------------------------------------------------------------

// A value from -1 to 1 for each point of a grid.
float GridValue(int x, int y, int z) {
    // Unsigned products wrap around in a defined way, so negative coordinates work too.
    uint32_t hash = static_cast<uint32_t>(x) * 0x8DA6B343u ^ static_cast<uint32_t>(y) * 0xD8163841u ^
                    static_cast<uint32_t>(z) * 0xCB1AB31Fu;
    hash = (hash ^ hash >> 15) * 0x2C1B3C6Du;
    hash = (hash ^ hash >> 12) * 0x297A2D39u;
    // The upper 24 bits fit a float exactly. Divided by 2^23 they lie from 0 to just below 2, and
    // less 1 from -1 to just below 1.
    return static_cast<float>(hash >> 8) / 8388608.0f - 1;
}

// Rises from 0 to 1 with no slope at either end; values outside the range are held at the ends.
// From 0.1 to 0.5, the value 0.3 gives t = 0.5 and the result 0.5. The two bounds must differ, as
// their difference is a divisor.
float SmoothStep(float from, float to, float value) {
    const float t = std::clamp((value - from) / (to - from), 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

// Blends the values at the eight corners of the grid cell around the point. The shares add up to
// 1, so the result stays within -1 to 1.
float Noise(Vector at) {
    const std::array position = {at.x, at.y, at.z};
    std::array<int, 3> corner;
    std::array<float, 3> weight;
    for (int axis = 0; axis < 3; ++axis) {
        // Rounding down, not towards zero, puts negative positions into the right cell: -0.3 lies
        // in cell -1, at 0.7 of its width.
        const float floor = std::floor(position[axis]);
        corner[axis] = static_cast<int>(floor);
        weight[axis] = SmoothStep(0, 1, position[axis] - floor);
    }
    float sum = 0;
    for (int i = 0; i < 8; ++i) {
        // The bits of i choose the corner: 5 is one step along x and z and none along y.
        const std::array<int, 3> step = {i & 1, i >> 1 & 1, i >> 2};
        float share = 1;
        for (int axis = 0; axis < 3; ++axis) share *= step[axis] ? weight[axis] : 1 - weight[axis];
        sum += share * GridValue(corner[0] + step[0], corner[1] + step[1], corner[2] + step[2]);
    }
    return sum;
}

// Noise with finer and finer noise on top.
float Fractal(Vector at, int octaves) {
    // The sum isn't scaled back, so it can leave -1 to 1: three octaves reach at most 1 + 0.52 +
    // 0.27 = 1.79.
    float sum = 0, amplitude = 1;
    for (int i = 0; i < octaves; ++i, amplitude *= 0.52f) {
        sum += amplitude * Noise(at);
        // Without the shift, the origin would be a grid point in each octave.
        at = at * 2.03f + Vector{17.1f, 5.3f, 11.7f};
    }
    return sum;
}

// --- colours -------------------------------------------------------------------------------------------------------

struct Shade {
    // Must rise within a table, because ColorAt finds its place by a binary search.
    float at;
    Vector color;
};

// Between the two shades that lie around the value.
Vector ColorAt(std::span<const Shade> shades, float value) {
    // The first shade at or above the value. Values beyond the table get the colour of its end,
    // and after these two returns above[-1] exists. In kSea, -0.45 lies halfway between -0.7 and
    // -0.2 and gives {10.5, 35, 85}.
    const auto above = std::ranges::lower_bound(shades, value, {}, &Shade::at);
    if (above == shades.begin()) return shades.front().color;
    if (above == shades.end()) return shades.back().color;
    const Shade& below = above[-1];
    return below.color + (above->color - below.color) * ((value - below.at) / (above->at - below.at));
}

constexpr Shade kSea[] = {{-0.7f, {8, 24, 66}}, {-0.2f, {13, 46, 104}}, {-0.03f, {24, 92, 142}}, {0, {62, 146, 160}}};
constexpr Shade kWetLand[] = {{0.0f, {148, 146, 96}},
                              {0.03f, {66, 110, 44}},
                              {0.3f, {38, 80, 34}},
                              {0.6f, {104, 98, 76}},
                              {0.95f, {235, 238, 242}}};
constexpr Shade kDryLand[] = {
    {0.0f, {214, 194, 142}}, {0.2f, {196, 158, 98}}, {0.5f, {150, 112, 74}}, {1.1f, {198, 188, 178}}};
constexpr Vector kIce = {236, 243, 250};

uint8_t ToByte(float value) {
    return static_cast<uint8_t>(std::lround(std::clamp(value, 0.0f, 255.0f)));
}

// --- the planet ----------------------------------------------------------------------------------------------------

struct Place {
    Texel surface, life;
};

Place PlaceAt(Vector at) {
    // Three noises, each taken at another offset so that they differ, push around the points where
    // height and clouds are sampled. This bends coasts and cloud bands.
    const Vector bend = {Fractal(at * 1.3f + Vector{9, 0, 0}, 3), Fractal(at * 1.3f + Vector{0, 9, 0}, 3),
                         Fractal(at * 1.3f + Vector{0, 0, 9}, 3)};
    // Sea level is 0; taking off 0.08 leaves more of the planet under water.
    const float height = Fractal(at * 1.6f + bend * 0.35f, 7) - 0.08f;
    // The middle term depends on the distance from the equator: it is lowest at |y| = 0.3, which
    // makes dry belts there, while y = 0 gains 0.48 and the poles 1.12.
    const float wetness = Fractal(at * 2.3f + Vector{31, 7, 3}, 4) + 1.6f * std::abs(std::abs(at.y) - 0.3f) - 0.3f;
    // Ice begins near |y| = 0.87 and is complete from 0.95; the noise makes its edge ragged.
    const float polar = SmoothStep(0.87f, 0.95f, std::abs(at.y) + 0.09f * Fractal(at * 5, 4));

    const bool isWater = height < 0;
    const Vector land = ColorAt(kDryLand, height) +
                        (ColorAt(kWetLand, height) - ColorAt(kDryLand, height)) * SmoothStep(-0.25f, 0.25f, wetness);
    const Vector bare = isWater ? ColorAt(kSea, height) : land;
    const Vector color = bare + (kIce - bare) * polar;

    const float clouds = Fractal(Vector{at.x, at.y * 1.7f, at.z} * 4.2f + bend * 1.1f + Vector{3, 50, 1}, 6);
    // The fine noise sets single towns, fewer the higher the land, and the coarse one leaves whole
    // regions dark. Towns on water are removed below.
    const float towns = SmoothStep(0.45f, 0.9f, Fractal(at * 30, 3) + 0.2f - 1.2f * std::max(height, 0.0f)) *
                        SmoothStep(0.1f, 0.5f, Fractal(at * 4 + Vector{5, 5, 5}, 2) + 0.45f);
    // Ice takes away the water in alpha as well as the lights of the towns.
    return {{ToByte(color.x), ToByte(color.y), ToByte(color.z), ToByte(isWater ? 255 * (1 - polar) : 0)},
            {ToByte(235 * SmoothStep(0.0f, 1.1f, clouds)), ToByte(isWater ? 0 : 255 * towns * (1 - polar)), 0, 255}};
}

}  // namespace

// Each texel is the mean of a 2 x 2 block, channel by channel. Sides are halved rounding down but
// stay at least 1, and at a side of 1 the same texel is read twice. The 2 added before the
// division by 4 rounds to nearest.
Map Map::Smaller() const {
    Map half{std::max(width / 2, 1u), std::max(height / 2, 1u), {}};
    half.texels.resize(half.width * half.height);
    for (uint32_t y = 0; y < half.height; ++y) {
        for (uint32_t x = 0; x < half.width; ++x) {
            const auto at = [&](uint32_t dx, uint32_t dy) {
                return texels[std::min(2 * y + dy, height - 1) * width + std::min(2 * x + dx, width - 1)];
            };
            for (size_t channel = 0; channel < Texel().size(); ++channel)
                half.texels[y * half.width + x][channel] = static_cast<uint8_t>(
                    (at(0, 0)[channel] + at(1, 0)[channel] + at(0, 1)[channel] + at(1, 1)[channel] + 2) / 4);
        }
    }
    return half;
}

PlanetMaps DrawPlanetMaps(uint32_t width) {
    // Longitude covers a full turn and latitude half of one, so the map is twice as wide as high.
    const uint32_t height = width / 2;
    PlanetMaps maps{{width, height, {}}, {width, height, {}}};
    for (uint32_t y = 0; y < height; ++y) {
        // Counted from the pole at y = 1. The half takes the middle of a texel, so no row falls
        // exactly on a pole.
        const float latitude = std::numbers::pi_v<float> * (static_cast<float>(y) + 0.5f) / static_cast<float>(height);
        for (uint32_t x = 0; x < width; ++x) {
            const float longitude =
                2 * std::numbers::pi_v<float> * (static_cast<float>(x) + 0.5f) / static_cast<float>(width);
            const Place place = PlaceAt({std::sin(latitude) * std::cos(longitude), std::cos(latitude),
                                         -std::sin(latitude) * std::sin(longitude)});
            // Texels are appended row by row, the order in which Smaller looks them up.
            maps.surface.texels.push_back(place.surface);
            maps.life.texels.push_back(place.life);
        }
    }
    return maps;
}
