// Edges are smoothed as the same arithmetic does it here, and come closer to what many samples would have made of them.
#include "tests/driver/postfx/picture.h"
#include "tests/driver/postfx/shown_pictures.h"
#include "tests/random_seed.h"

#include <bit>
#include <random>

namespace {

// --- the model -----------------------------------------------------------------------------------------------------

float BrightnessOf(const Color& color) {
    // The weights add up to 1, so white has a brightness of 1. The root lifts dark colours: a
    // channel of 0.25 counts like 0.5.
    return std::sqrt(color[0]) * 0.299f + std::sqrt(color[1]) * 0.587f + std::sqrt(color[2]) * 0.114f;
}

// By the number of the side: right, below, left, above.
constexpr std::array kStepX = {1, 0, -1, 0}, kStepY = {0, 1, 0, -1};

// Works out on the CPU what the picture should become. The constructor marks the edges of each
// pixel, then starts at corners and adds weighted mixtures of neighbours to blended_; Result
// divides these sums by their weights. Sides are numbered so that side ^ 2 is the opposite one.
// The picture is held by reference and has to outlive the object.
class EdgeSmoother {
public:
    explicit EdgeSmoother(const Picture& picture) : picture_(picture), edges_(picture.colors.size()) {
        // The edges of the whole picture come first, as following a line from a corner reads those
        // of pixels further on.
        for (int y = 0; y < picture.height; ++y)
            for (int x = 0; x < picture.width; ++x)
                for (int side = 0; side < 4; ++side)
                    edges_[y * picture.width + x] |= static_cast<int>(IsEdge(x, y, side)) << side;
        blended_.resize(edges_.size());
        // 5 stands for right and left, 10 for below and above, so a corner has at least one edge
        // of each kind. Pixels with a straight edge alone start nothing.
        for (int y = 0; y < picture.height; ++y)
            for (int x = 0; x < picture.width; ++x)
                if (EdgesAt(x, y) & 5 && EdgesAt(x, y) & 10) LookAtCorner(x, y);
    }

    // Whether it blends a pixel with others.
    bool Changes(size_t pixel) const { return blended_[pixel].weight != 0; }

    Picture Result() const {
        Picture result = picture_;
        for (size_t i = 0; i < blended_.size(); ++i)
            if (blended_[i].weight != 0)
                for (size_t channel = 0; channel < 3; ++channel)
                    result.colors[i][channel] = blended_[i].sum[channel] / blended_[i].weight;
        return result;
    }

private:
    struct Blended {
        Color sum{};
        float weight = 0;
    };

    float Difference(int x, int y, int side) const {
        return std::abs(BrightnessOf(picture_.At(x, y)) -
                        BrightnessOf(picture_.At(x + kStepX[side], y + kStepY[side])));
    }
    bool IsEdge(int x, int y, int side) const {
        const int nextX = x + kStepX[side], nextY = y + kStepY[side];
        // Takes the step behind this pixel and the one beyond its neighbour, so that a faint edge
        // beside a strong one doesn't count. A step of 0.2 beside one of 0.8 leaves 0.08 and is an
        // edge; beside 0.9 it leaves 0.065 and is none.
        const float strongest = std::max(Difference(x, y, side ^ 2), Difference(nextX, nextY, side));
        return Difference(x, y, side) - 0.15f * strongest > 0.07f;
    }
    int EdgesAt(int x, int y) const {
        const bool isInside = x >= 0 && y >= 0 && x < picture_.width && y < picture_.height;
        // Outside the picture there are no edges, which ends a line at the border.
        return isInside ? edges_[y * picture_.width + x] : 0;
    }

    void LookAtCorner(int x, int y) {
        const int edges = EdgesAt(x, y);
        bool isStep = false;
        // Right and below are enough: the step between two pixels is then met once, from the left
        // or upper one.
        for (int across = 0; across < 2; ++across) {
            const int nextX = x + kStepX[across], nextY = y + kStepY[across];
            // The line jumps by a pixel here if it runs along one side of this pixel and the
            // opposite side of the next. For the second part 0.0525 is enough, three quarters of
            // the least that IsEdge asks for. Both halves are then followed away from the jump.
            for (const int side : {across ^ 1, across ^ 3}) {
                if (!(edges >> across & 1 && edges >> side & 1 && Difference(nextX, nextY, side ^ 2) > 0.0525f))
                    continue;
                isStep = true;
                Follow(x, y, side, across ^ 2);
                Follow(nextX, nextY, side ^ 2, across);
                break;
            }
        }
        // Without a step, three edges give a length of 1 and four a length of 2, while a plain
        // corner of two gives 0 and adds nothing. Either length blends just this pixel, once for
        // each of its edges, by 0.14 or 0.26.
        const int length = std::popcount(static_cast<unsigned>(edges)) - 2;
        for (int side = 0; side < 4 && !isStep && length > 0; ++side)
            if (edges >> side & 1) BlendLine(x, y, side, side, length, 0.8f);
    }
    // Another line comes along between the pixel and the one before, on both sides of this one.
    bool IsCrossed(int x, int y, int side, int direction) const {
        return EdgesAt(x, y) & EdgesAt(x + kStepX[side], y + kStepY[side]) & 1 << (direction ^ 2);
    }
    void Follow(int x, int y, int side, int direction) {
        int length = 0, atX = x, atY = y;
        // The first pixel counts without a test, so the length is at least 1; it ends at 86.
        do {
            ++length;
            atX += kStepX[direction];
            atY += kStepY[direction];
        } while (length < 86 && EdgesAt(atX, atY) >> side & 1 && !IsCrossed(atX, atY, side, direction));
        BlendLine(x, y, side, direction, length, 1.8f);
    }
    void BlendLine(int x, int y, int side, int direction, int length, float weight) {
        // About half of the length is blended, fading away from the corner. A length of 10 has a
        // reach of 5.22 and takes five pixels, by 0.40 at first and 0.06 at last. There are never
        // more of them than the length, so they stay on the pixels that Follow has walked.
        const float reach = static_cast<float>(length) * 0.5f + 0.22f;
        for (float distance = 0.5f; distance < reach; ++distance) {
            const Color color = Mix(picture_.At(x, y), picture_.At(x + kStepX[side], y + kStepY[side]),
                                    0.445f - 0.445f * distance / reach);
            Blended& blended = blended_[y * picture_.width + x];
            for (size_t channel = 0; channel < 3; ++channel) blended.sum[channel] += weight * color[channel];
            blended.weight += weight;
            x += kStepX[direction];
            y += kStepY[direction];
        }
    }

    const Picture& picture_;
    // Bit n is set if there is an edge on side n.
    std::vector<int> edges_;
    std::vector<Blended> blended_;
};

// --- scenes --------------------------------------------------------------------------------------------------------

struct Triangle {
    std::array<float, 3> x, y;
    Color color;

    bool Covers(float atX, float atY) const {
        // Counts the sides that have the point on their left. Inside, that is none or three,
        // depending on which way round the corners go.
        int left = 0;
        for (size_t i = 0; i < 3; ++i) {
            const size_t next = (i + 1) % 3;
            left += (x[next] - x[i]) * (atY - y[i]) > (y[next] - y[i]) * (atX - x[i]);
        }
        return left == 0 || left == 3;
    }
};

// With `side` x `side` samples a pixel.
Picture Draw(const std::vector<Triangle>& triangles, int width, int height, int side) {
    Picture picture{width, height, std::vector<Color>(width * height)};
    for (int i = 0; i < width * height * side * side; ++i) {
        const int pixel = i / (side * side), sample = i % (side * side);
        const auto place = [&](int ofPixel, int ofSample) {
            // Samples lie in the middle of their cells: with 4 to a side at 0.125, 0.375, 0.625
            // and 0.875, with 1 at 0.5.
            return static_cast<float>(ofPixel) + (static_cast<float>(ofSample) + 0.5f) / side;
        };
        const float x = place(pixel % width, sample % side), y = place(pixel / width, sample / side);
        Color color = {0.1f, 0.1f, 0.2f};
        for (const Triangle& triangle : triangles)
            if (triangle.Covers(x, y)) color = triangle.color;
        for (size_t channel = 0; channel < 3; ++channel)
            picture.colors[pixel][channel] += color[channel] / static_cast<float>(side * side);
    }
    return picture;
}

std::vector<Triangle> SomeTriangles(std::mt19937& random, int width, int height, int count) {
    // Also a little beyond the border.
    const auto along = [&](int size) {
        // In steps of a sixteenth of a pixel; for a size of 160 from -20 to just below 180.
        return static_cast<float>(random() % (20 * size)) / 16 - static_cast<float>(size) / 8;
    };
    std::vector<Triangle> triangles(count);
    for (Triangle& triangle : triangles) {
        for (float& x : triangle.x) x = along(width);
        for (float& y : triangle.y) y = along(height);
        for (float& channel : triangle.color) channel = static_cast<float>(random() % 6) / 5;
    }
    return triangles;
}

// --- formats -------------------------------------------------------------------------------------------------------

// A float of 16 bits, for numbers that have one.
uint64_t HalfOf(float value) {
    // The exponent's bias changes from 127 to 15, hence 112, and the lower 13 bits of the fraction
    // are dropped: 1.0 becomes 0x3C00. Zero has no exponent to convert and is treated apart. The
    // sign is lost, so the number must not be negative.
    const auto bits = std::bit_cast<uint32_t>(value);
    return value == 0 ? 0 : (bits >> 13 & 0x3FF) | ((bits >> 23 & 0xFF) - 112) << 10;
}
float FromHalf(uint64_t half) {
    return half == 0 ? 0
                     : std::bit_cast<float>(static_cast<uint32_t>((half & 0x3FF) << 13 | ((half >> 10) + 112) << 23));
}

struct Format {
    DXGI_FORMAT format;
    uint32_t texelBytes;
    uint32_t channelBits;
    std::array<uint32_t, 3> places;  // of red, green and blue
    uint64_t alpha;                  // in its place
    float brightest = 1;
    double tolerance = 1.5;  // in steps of 1/255 of the brightest

    bool IsFloat() const { return channelBits == 16; }
    bool IsSrgb() const { return format == DXGI_FORMAT_R8G8B8A8_UNORM_SRGB; }

    // Stores the number as it is even for sRGB, where ColorOf makes it linear. The expected
    // picture is computed from what ColorOf returns, so both sides start from the same colours.
    uint64_t TexelOf(const Color& color) const {
        uint64_t texel = alpha;
        const auto most = static_cast<float>((1u << channelBits) - 1);
        for (size_t i = 0; i < color.size(); ++i)
            texel |= (IsFloat() ? HalfOf(color[i] * brightest) : static_cast<uint64_t>(std::lround(color[i] * most)))
                     << places[i];
        return texel;
    }
    Color ColorOf(uint64_t texel) const {
        Color color;
        const uint64_t most = (uint64_t{1} << channelBits) - 1;
        for (size_t i = 0; i < color.size(); ++i) {
            const uint64_t value = texel >> places[i] & most;
            color[i] = IsFloat() ? FromHalf(value) : static_cast<float>(value) / static_cast<float>(most);
            if (IsSrgb()) color[i] = ToLinear(color[i]);
        }
        return color;
    }
};
constexpr Format kFormats[] = {
    {DXGI_FORMAT_R8G8B8A8_UNORM, 4, 8, {0, 8, 16}, 0x40000000},
    {DXGI_FORMAT_R8G8B8A8_UNORM_SRGB, 4, 8, {0, 8, 16}, 0x40000000, 1, 3},
    {DXGI_FORMAT_B8G8R8A8_UNORM, 4, 8, {16, 8, 0}, 0x40000000},
    {DXGI_FORMAT_R10G10B10A2_UNORM, 4, 10, {0, 10, 20}, 0x40000000},  // shaders write it as a number
    {DXGI_FORMAT_R16G16B16A16_FLOAT, 8, 16, {0, 16, 32}, 0x3800000000000000, 8, 3},
};

// -------------------------------------------------------------------------------------------------------------------

class AntiAliasing : public testing::TestWithParam<Family> {
protected:
    // Declared before the adapter and the device, so the setting is there when they are made.
    const host::ControlPanel panel{{.antiAliasing = 1}};
    host::Adapter adapter{GetParam()};
    host::Device device{adapter};

    std::vector<uint64_t> Shown(host::SwapChain& swapChain, const std::vector<uint64_t>& texels, int width,
                                uint32_t texelBytes) {
        std::vector<std::byte> packed(texels.size() * texelBytes);
        for (size_t i = 0; i < texels.size(); ++i) std::memcpy(&packed[i * texelBytes], &texels[i], texelBytes);
        device.Update(swapChain.BackBuffer(), packed.data(), width * texelBytes);
        EXPECT_EQ(swapChain.Present(), S_OK);
        device.Finish();
        packed = device.Contents<std::byte>(swapChain.FrontBuffer());
        // Starts as zeros, so for texels of 4 bytes the upper half stays 0 and the values can be
        // compared with those drawn.
        std::vector<uint64_t> shown(texels.size());
        for (size_t i = 0; i < texels.size(); ++i) std::memcpy(&shown[i], &packed[i * texelBytes], texelBytes);
        return shown;
    }
};
ON_BOTH_FAMILIES(AntiAliasing);

TEST_P(AntiAliasing, SmoothsEdgesAndNothingElse) {
    constexpr int kWidth = 117, kHeight = 75;
    const uint32_t seed = RandomSeed();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    Picture scene = Draw(SomeTriangles(random, kWidth, kHeight, 6), kWidth, kHeight, 1);
    for (int y = 0; y < kHeight / 5; ++y)  // a dithered part, where everything is an edge
        for (int x = y % 2; x < kWidth / 5; x += 2) scene.colors[y * kWidth + x] = {1, 1, 1};
    for (const Format& format : kFormats) {
        SCOPED_TRACE(format.format);
        const auto picture = [&](const std::vector<uint64_t>& texels) {
            Picture seen{kWidth, kHeight};
            for (const uint64_t texel : texels) seen.colors.push_back(format.ColorOf(texel));
            return seen;
        };
        std::vector<uint64_t> drawn;
        for (const Color& color : scene.colors) drawn.push_back(format.TexelOf(color));
        // The model gets the colours after the format has rounded them, as these are what the
        // driver reads.
        const Picture before = picture(drawn);
        const EdgeSmoother model(before);
        host::SwapChain swapChain(device, kWidth, kHeight, format.format);
        for (int frame = 0; frame < 2; ++frame) {
            const std::vector<uint64_t> shown = Shown(swapChain, drawn, kWidth, format.texelBytes);
            const Picture after = picture(shown);
            // For floats this allows 3 * 8 = 24 steps of 1/255, since their colours go up to 8.
            EXPECT_LE(FarthestChannel(after, model.Result()), format.tolerance * format.brightest);
            for (size_t i = 0; i < shown.size(); ++i) {
                ASSERT_EQ(shown[i] & format.alpha, format.alpha) << i;
                if (!model.Changes(i)) {
                    ASSERT_EQ(shown[i], drawn[i]) << i;
                }
            }
        }
    }
}

TEST_P(AntiAliasing, ComesCloserToManySamples) {
    constexpr int kWidth = 160, kHeight = 90;
    // A fixed seed, as the factor below is a bound for this one scene and needn't hold for others.
    std::mt19937 random(1);
    const auto triangles = SomeTriangles(random, kWidth, kHeight, 12);
    const Format& format = kFormats[0];
    std::vector<uint32_t> drawn;
    for (const Color& color : Draw(triangles, kWidth, kHeight, 1).colors)
        drawn.push_back(static_cast<uint32_t>(format.TexelOf(color)));
    host::SwapChain swapChain(device, kWidth, kHeight);
    const std::vector<uint32_t> shown = Show(device, swapChain, drawn, kWidth * 4);
    const Picture ideal = Draw(triangles, kWidth, kHeight, 4);
    // Both pictures are measured against one of 16 samples a pixel, and smoothing has to take away
    // more than 30 percent of the distance.
    EXPECT_LT(Distance(PictureFrom(kWidth, kHeight, shown), ideal),
              0.7 * Distance(PictureFrom(kWidth, kHeight, drawn), ideal));
}

}  // namespace
